extends Node
## How the studio plays the game and hears from it. Started without the studio's flags, it prints nothing and never quits: a
## player's copy has it too, and with it the letters that the game's texts need.

## What the studio asked for: --plumora-NAME=VALUE.
var flags := {}
## What the game lets itself be asked, by name.
var probes := {}
## How often each event came.
var events := {}
var start_hook: Callable
var state_hook: Callable
var run: Node
var fonts := preload("res://plumora/letters.gd").complete()


func _init() -> void:
	for argument in OS.get_cmdline_user_args():
		if argument.begins_with("--plumora-"):
			var parts := argument.trim_prefix("--plumora-").split("=", true, 1)
			flags[parts[0]] = parts[1] if parts.size() > 1 else ""
	if "seed" in flags:
		seed(int(flags.seed)) # here, since the other autoloads may roll as soon as they are ready


func _ready() -> void:
	if not flags.is_empty():
		run = load("res://plumora/%s.gd" % ("live" if "live" in flags else "run")).new(self)
		add_child(run)


## What puts the player into a level: gets {"level": …, "entry": …} and answers whether it did.
func on_start(hook: Callable) -> void:
	start_hook = hook


## What takes values before the play begins, as if they had been saved.
func on_state(hook: Callable) -> void:
	state_hook = hook


func probe(key: String, getter: Callable) -> void:
	probes[key] = getter


func event(type: String, data := {}) -> void:
	events[type] = events.get(type, 0) + 1
	if run:
		mark("EVENT", {"type": type, "data": data, "t": run.time()})


func sound_played(kind: String, key: String, more := {}) -> void:
	if run:
		run.sound.played(kind, key, more)


func sound_silent(key: String, why: String) -> void:
	if run:
		run.sound.silent(key, why)


func value(key: String) -> Variant:
	return probes[key].call() if key in probes and probes[key].is_valid() else null


func mark(marker: String, payload: Dictionary) -> void:
	print("PLUMORA_", marker, " ", JSON.stringify(plain(payload)))


## The same in lists and numbers: JSON would make a text of a point, and null of what isn't a number.
static func plain(value: Variant) -> Variant:
	match typeof(value):
		TYPE_VECTOR2, TYPE_VECTOR2I:
			return [plain(value.x), plain(value.y)]
		TYPE_RECT2, TYPE_RECT2I:
			return plain(value.position) + plain(value.size)
		TYPE_COLOR:
			return "#" + value.to_html(false)
		TYPE_FLOAT:
			return snappedf(value, 0.001) if is_finite(value) else 0.0
		TYPE_ARRAY, TYPE_PACKED_VECTOR2_ARRAY, TYPE_PACKED_STRING_ARRAY, TYPE_PACKED_FLOAT32_ARRAY, TYPE_PACKED_INT32_ARRAY:
			return Array(value).map(func(entry: Variant) -> Variant: return plain(entry))
		TYPE_DICTIONARY:
			var fields := {}
			for key: Variant in value:
				fields[str(key)] = plain(value[key])
			return fields
		TYPE_OBJECT:
			return str(value)
	return value
