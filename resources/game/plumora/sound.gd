extends RefCounted
## What the game plays and what it can't, and whether a bus is too loud.

const CLIP_DB := -0.1
## Music that plays at so much of the speed that it began with is heard to drop out.
const SLOWED := 0.95

var keys := {}
var missing: Array[Dictionary] = []
var tracks: Array[Dictionary] = []
var buses := {}
var now := 0.0


func played(kind: String, key: String, more: Dictionary) -> void:
	var before: Dictionary = keys.get(key, {"first": now})
	keys[key] = {"first": before.first, "last": now}
	if kind == "music":
		var player: Node = more.get("player")
		var track := {"key": key, "from": now, "length": more.get("length", 0.0), "loop": loop_of(player), "dips": []}
		tracks.append({"facts": track, "player": weakref(player), "speed": speed_of(player) if player else 1.0, "dip": {}})


func silent(key: String, why: String) -> void:
	missing.append({"key": key, "why": why})


## The length of a track's loop in seconds, 0 without one.
static func loop_of(player: Node) -> float:
	var stream: AudioStream = player.stream if player and "stream" in player else null
	if stream is AudioStreamWAV:
		return (stream.loop_end - stream.loop_begin) / float(stream.mix_rate) if stream.loop_mode else 0.0
	if stream and "loop" in stream and stream.loop:
		return stream.get_length() - stream.loop_offset
	return 0.0


func watch(run: Node) -> void:
	now = run.time()
	for track in tracks:
		var player: Node = track.player.get_ref()
		if not "to" in track.facts and not (player and player.playing):
			track.facts.to = now
		elif not "to" in track.facts:
			watch_speed(track, player)
	for bus in AudioServer.bus_count:
		var peak := -200.0
		for channel in AudioServer.get_bus_channels(bus):
			peak = maxf(peak, AudioServer.get_bus_peak_volume_left_db(bus, channel))
			peak = maxf(peak, AudioServer.get_bus_peak_volume_right_db(bus, channel))
		var bus_name := AudioServer.get_bus_name(bus)
		var before: Dictionary = buses.get(bus_name, {"bus": bus_name, "peak": -200.0, "over": 0})
		buses[bus_name] = {"bus": bus_name, "peak": maxf(peak, before.peak), "over": before.over + int(peak >= CLIP_DB)}


static func speed_of(player: Node) -> float:
	return player.pitch_scale * AudioServer.playback_speed_scale


func watch_speed(track: Dictionary, player: Node) -> void:
	var speed: float = speed_of(player) / track.speed
	if speed > SLOWED or player.stream_paused: # a pause menu may well stop the music
		track.dip = {}
		return
	if track.dip.is_empty():
		track.dip = {"from": now, "pitch": speed, "db": 0.0, "world": Engine.time_scale}
		track.volume = player.volume_db
		track.facts.dips.append(track.dip)
	track.dip.to = now
	track.dip.pitch = minf(track.dip.pitch, speed)
	track.dip.db = minf(track.dip.db, player.volume_db - track.volume)
	track.dip.world = minf(track.dip.world, Engine.time_scale)


func facts() -> Dictionary:
	return {
		"tracks": tracks.map(func(track: Dictionary) -> Dictionary: return track.facts),
		"silent": missing,
		"buses": buses.values(),
		"played": keys,
	}
