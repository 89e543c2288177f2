extends RefCounted
## Presses, clicks and holds as a player's hands do, through the engine's own input.

const OTHER_NAMES := {"esc": "Escape", "return": "Enter", "control": "Ctrl", "pgup": "PageUp", "pgdown": "PageDown"}

## Seconds between two actions that are pressed together: a run comes before its jump.
const APART := 0.1

## What is held, and the frame at which it is let go.
var held: Array[Dictionary] = []
var mouse := Vector2.ZERO


## One of "action", "key" and "click", held for "hold" seconds.
func play(run: Node, input: Dictionary) -> void:
	var problem := problem_with(input)
	if problem:
		push_error(problem)
		return
	var event := event_of(run, input)
	if not event:
		return
	var until: int = run.frame + maxi(1, roundi(input.get("hold", 0.1) * run.FPS))
	for hold in held.filter(func(hold: Dictionary) -> bool: return hold.event.is_match(event)):
		send(hold.event, false) # what is down can't be pressed, and its end mustn't end this one
		held.erase(hold)
		until = maxi(until, hold.until)
	send(event, true)
	held.append({"event": event, "since": run.frame, "until": until})


## Moves the mouse there, with its button held or not.
func point(run: Node, at: Array, is_dragging := false) -> void:
	var motion := InputEventMouseMotion.new()
	motion.position = run.get_viewport().get_final_transform() * Vector2(at[0], at[1])
	motion.global_position = motion.position
	motion.relative = motion.position - mouse
	motion.button_mask = MOUSE_BUTTON_MASK_LEFT if is_dragging else 0
	mouse = motion.position
	Input.parse_input_event(motion)
	Input.flush_buffered_events()


func release(frame: int) -> void:
	for hold in held.filter(func(hold: Dictionary) -> bool: return hold.until <= frame):
		send(hold.event, false)
		held.erase(hold)


func send(event: InputEvent, pressed: bool) -> void:
	event.pressed = pressed
	Input.parse_input_event(event.duplicate())
	Input.flush_buffered_events()


## A press of several actions, "move_right+jump", as presses of their own: one after another, and all let go together.
static func presses(input: Dictionary) -> Array[Dictionary]:
	var action: String = input.get("action", "")
	if not "+" in action or InputMap.has_action(action):
		return [input]
	var names := action.split("+", false)
	var told: Array[Dictionary] = []
	for n in names.size():
		var hold: float = input.get("hold", 0.1) + APART * (names.size() - 1 - n)
		told.append(input.merged({"action": names[n].strip_edges(), "hold": hold}, true))
	return told


## Why an input does nothing in this game; empty when it can be made.
static func problem_with(input: Dictionary) -> String:
	if input.get("action") and not InputMap.has_action(input.action):
		return "The game has no input action \"%s\"." % input.action
	if input.get("key") and keycode_of(input.key) == KEY_NONE:
		return "There is no key \"%s\"." % input.key
	return ""


static func keycode_of(key: String) -> Key:
	var code := OS.find_keycode_from_string(OTHER_NAMES.get(key.to_lower(), key))
	if code == KEY_NONE and key.length() == 1: # "!" and "ö" are on some keyboard
		return key.unicode_at(0) as Key if key.unicode_at(0) < 127 else KEY_UNKNOWN
	return code


## What a key writes into a text field: "a", "A" and "ö" themselves, and F5 or Shift nothing.
static func letter_of(named: String, key: InputEventKey) -> int:
	if key.ctrl_pressed or key.alt_pressed or key.meta_pressed:
		return 0
	if named.length() == 1:
		return named.unicode_at(0)
	if key.keycode < KEY_SPACE or key.keycode > KEY_ASCIITILDE:
		return 0
	var letter := char(key.keycode)
	return (letter if key.shift_pressed else letter.to_lower()).unicode_at(0)


func event_of(run: Node, input: Dictionary) -> InputEvent:
	if input.get("action"):
		var action := InputEventAction.new()
		action.action = input.action
		return action
	if input.get("key"):
		var key := InputEventKey.new()
		var code := keycode_of(input.key) # "Ctrl+S" is one, too
		key.keycode = code & KEY_CODE_MASK
		key.physical_keycode = key.keycode
		key.ctrl_pressed = code & KEY_MASK_CTRL
		key.shift_pressed = code & KEY_MASK_SHIFT
		key.alt_pressed = code & KEY_MASK_ALT
		key.meta_pressed = code & KEY_MASK_META
		key.unicode = letter_of(input.key, key)
		return key
	var at: Variant = input.get("click", input.get("at"))
	if at is Array and at.size() == 2:
		var click := InputEventMouseButton.new()
		click.button_index = MOUSE_BUTTON_LEFT
		click.position = run.get_viewport().get_final_transform() * Vector2(at[0], at[1])
		click.global_position = click.position
		return click
	return null
