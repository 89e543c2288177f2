extends RefCounted
## Presses, clicks and holds as a player's hands do, through the engine's own input.

const OTHER_NAMES := {"esc": "Escape", "return": "Enter", "control": "Ctrl", "pgup": "PageUp", "pgdown": "PageDown"}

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


## Why an input does nothing in this game; empty when it can be made.
static func problem_with(input: Dictionary) -> String:
	if input.get("action") and not InputMap.has_action(input.action):
		return "The game has no input action \"%s\"." % input.action
	if input.get("key") and keycode_of(input.key) == KEY_NONE:
		return "There is no key \"%s\"." % input.key
	return ""


static func keycode_of(key: String) -> Key:
	return OS.find_keycode_from_string(OTHER_NAMES.get(key.to_lower(), key))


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
		return key
	var at: Variant = input.get("click", input.get("at"))
	if at is Array and at.size() == 2:
		var click := InputEventMouseButton.new()
		click.button_index = MOUSE_BUTTON_LEFT
		click.position = run.get_viewport().get_final_transform() * Vector2(at[0], at[1])
		click.global_position = click.position
		return click
	return null
