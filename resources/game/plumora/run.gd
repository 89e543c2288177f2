extends Node
## One run of the game: what it is given to play, the pictures that are taken, and what it says in the end.

const PLACES := preload("places.gd")
## Frames of the game in a second, whatever its own clock does.
const FPS := 60.0
## Outside every screen.
const UNSEEN := Vector2i(-4000, -4000)
const ALIVE_USEC := 5_000_000
## Frames that the camera may take from one room to the next, and until it is seen to move.
const LONGEST_WAY := 60
const SETS_OUT := 20

var harness: Node
var hands := preload("hands.gd").new()
var sound := preload("sound.gd").new()
var level := preload("level.gd").new()
var screen := preload("screen.gd").new()
var camera := preload("camera.gd").new()
var drawing := preload("drawing.gd").new()
var scenario: RefCounted
var frame := 0
var seconds := 0.0
var inputs: Array = []
var shots: Array = []
var hash_every := 0.0
var nodes_at := -1.0
## The game has its state and its start.
var has_begun := false
var is_over := false
## Frames for which the next picture has waited.
var waited := 0

## Frames of the game that took too long, without those in which this script worked.
var frames := {"count": 0, "slow": 0, "worst_ms": 0.0}
var last_tick := 0
## When it was last said that the game goes on: a slow one isn't taken for one that hangs.
var told_at := Time.get_ticks_usec()


func _init(of: Node) -> void:
	harness = of
	process_mode = PROCESS_MODE_ALWAYS # a pause menu doesn't stop the run
	process_priority = -1000 # the game finds its input pressed, and the screen is the one that was drawn


func _ready() -> void:
	var flags: Dictionary = harness.flags
	seconds = float(flags.get("seconds", "0"))
	inputs = parsed(flags.get("inputs"), [])
	for at in flags.get("shots", "").split(",", false):
		shots.append(float(at))
	if OS.get_name() == "Windows": # it has just brought the window onto the screen, wherever that was to open
		get_tree().process_frame.connect(DisplayServer.window_set_position.bind(UNSEEN), CONNECT_ONE_SHOT)
	hash_every = float(flags.get("hash", "0"))
	nodes_at = float(flags.get("hash-nodes", "-1"))
	if flags.get("draw") == "shots":
		RenderingServer.render_loop_enabled = false
	var place: PackedStringArray = flags.get("start", "").split(":")
	var start := {"level": place[0], "entry": place[1] if place.size() > 1 else ""}
	var state: Dictionary = parsed(flags.get("state"), {})
	if "scenario" in flags: # what it says of its start counts more
		var told: Dictionary = parsed(FileAccess.get_file_as_string(flags.scenario), {})
		scenario = preload("scenario.gd").new(self, told.get("steps", []))
		var own: Dictionary = told.get("start", {}) # its scene is the main one already
		if "level" in own:
			start = {"level": own.level, "entry": own.get("entry", "")}
		state.merge(own.get("state", {}), true)
	begin(state, start)
	if "seed" in flags:
		harness.mark("SEED", {"seed": int(flags.seed)})


static func parsed(text: Variant, otherwise: Variant) -> Variant:
	var value: Variant = JSON.parse_string(text) if text else null
	return value if typeof(value) == typeof(otherwise) else otherwise


func time() -> float:
	return frame / FPS


func watch() -> void:
	camera.watch(self, get_tree().get_first_node_in_group("player") as Node2D)
	level.watch(self)
	sound.watch(self)


## Hands the game its state and the place to begin, once its main scene could say how.
func begin(state: Dictionary, start: Dictionary) -> void:
	await get_tree().process_frame
	await get_tree().process_frame
	if harness.state_hook.is_valid() and not state.is_empty():
		harness.state_hook.call(state)
	elif not state.is_empty():
		push_error("The game began without the given values: it takes none (PlumoraHarness.on_state).")
	if start.get("level", "") != "":
		enter(start)
		await get_tree().process_frame # the camera gets there with the next picture
	has_begun = true


func enter(start: Dictionary) -> void:
	var problem := ""
	if not harness.start_hook.is_valid():
		problem = "the game doesn't say how to start in a level (PlumoraHarness.on_start)"
	elif not harness.start_hook.call(start):
		problem = "the game can't start in %s" % start.level
	harness.mark("START", {"ok": problem == ""}.merged({} if problem == "" else {"problem": problem}))
	if scenario:
		scenario.start_problem = problem
	elif problem:
		push_error("It began where it always does: %s." % problem)


## To be called in each frame: what a game does for its players' screens only misleads here.
func forget_screens() -> void:
	Engine.max_fps = 0 # or a run takes as long as the play
	get_tree().physics_interpolation = false # or pictures lag behind what is told of them


func _process(_delta: float) -> void:
	if is_over:
		return
	forget_screens()
	var tick := Time.get_ticks_usec()
	if last_tick > 0 and frame > 30: # the first frames load
		note_frame((tick - last_tick) / 1000.0)
	last_tick = tick
	if tick - told_at > ALIVE_USEC:
		told_at = tick
		harness.mark("ALIVE", {"t": time()})
	watch()
	drawing.serve_waiting()

	for input: Dictionary in inputs.filter(func(input: Dictionary) -> bool: return roundi(input.at * FPS) == frame):
		hands.play(self, input)
	hands.release(frame)
	for at: float in shots.filter(func(at: float) -> bool: return roundi(at * FPS) == frame):
		shoot("t%s" % String.num(at))
	if scenario and has_begun:
		scenario.advance()
	if not shots.is_empty():
		var left := until_picture()
		screen.watch(self, left)
		var since := Time.get_ticks_usec()
		if not RenderingServer.render_loop_enabled and drawing.keep_alive(self, left) and last_tick > 0:
			last_tick += Time.get_ticks_usec() - since # which isn't the game's time
	if hash_every > 0 and frame > 0 and frame % roundi(hash_every * FPS) == 0:
		preload("hashes.gd").mark_all(self)
		last_tick = 0 # this frame is ours
	if roundi(nodes_at * FPS) == frame:
		preload("hashes.gd").mark_nodes(self)

	if (frame >= roundi(seconds * FPS) or (scenario and scenario.is_done)) and (shots.is_empty() or is_in_picture()):
		finish()
	frame += 1


## The fewest frames until the next picture.
func until_picture() -> int:
	var left: int = scenario.soonest_picture() if scenario else 1 << 29
	for at: float in shots + [seconds]:
		if frame < roundi(at * FPS):
			left = mini(left, roundi(at * FPS) - frame)
	return left


## Whether a picture can be taken now. The camera gets to a player who has just come into another room with the next frame, or
## on a longer way. Any other moment is taken as it is: a flash lasts no longer.
func is_in_picture() -> bool:
	var player := get_tree().get_first_node_in_group("player") as Node2D
	var is_late := player != null and waited < LONGEST_WAY and (waited < SETS_OUT or camera.is_coming)
	if is_late and not PLACES.frame_of(player.get_viewport()).has_point(PLACES.on_picture(player).origin):
		waited += 1
		return false
	waited = 0
	return true


func note_frame(ms: float) -> void:
	frames.count += 1
	frames.slow += int(ms > 32)
	frames.worst_ms = maxf(frames.worst_ms, ms)


## A picture of the screen as it was last drawn, and what is on it.
func shoot(shot: String) -> void:
	last_tick = 0 # this frame is ours
	var facts: Dictionary = screen.facts(self, shot)
	var image := screen.picture(self)
	var path: String = harness.flags.get("shot-dir", "user://").path_join(shot + ".png")
	var error := image.save_png(path) if image else ERR_UNAVAILABLE
	if error:
		harness.mark("SHOT", {"name": shot, "t": time(), "path": path, "error": error_string(error)})
		return
	facts.image = image.get_size()
	harness.mark("SCREEN", facts)
	harness.mark("SHOT", {"name": shot, "t": time(), "path": path})
	if harness.flags.get("probe") == "ids" and not shot.begins_with("aspect_"):
		path = path.get_basename() + ".ids.png"
		if screen.pieces.picture_of_ids(self).save_png(path) == OK:
			harness.mark("PROBE", {"name": shot, "path": path})


func finish() -> void:
	is_over = true
	if not shots.is_empty():
		shoot("end")
		await shoot_shapes()
	if scenario and scenario.is_done:
		scenario.tell()
	var facts := {"frames": frames, "sound": sound.facts(), "levels": level.facts}
	if level.rise > 0:
		facts.jump = {"rise": level.rise}
	harness.mark("FACTS", facts)
	harness.mark("END", {"t": time()})
	get_tree().quit()


## The end of the run once more in windows of other shapes. The game stands still meanwhile.
func shoot_shapes() -> void:
	var window := get_window()
	var size := window.size
	forget_screens()
	get_tree().paused = true
	for shape: String in harness.flags.get("aspects", "").split(",", false):
		var sides := shape.split_floats(":")
		window.size = Vector2i(roundi(size.y * sides[0] / sides[1]), size.y)
		for i in 3: # the window changes, then the containers, then what is in them
			await get_tree().process_frame
		for seen_by: Camera2D in window.find_children("*", "Camera2D", true, false):
			if seen_by.is_current(): # it is paused as well, and would keep its place
				seen_by.force_update_scroll()
		shoot("aspect_" + shape.replace(":", "_"))
	window.size = size
