extends Node
## Stands in for the studio's playtest harness: plays the steps of user://scenario.json and prints what came of them.

var probes := {}
var events := {}


func on_start(_go: Callable) -> void:
	pass


func on_state(apply: Callable) -> void:
	apply.call({"coins": 5.0})


func probe(key: String, getter: Callable) -> void:
	probes[key.replace(".", "_")] = getter


func event(type: String, _data := {}) -> void:
	events[type] = true


func sound_played(kind: String, key: String, _more := {}) -> void:
	event("%s_%s" % [kind, key])


func sound_silent(key: String, _why: String) -> void:
	event("silent_%s" % key)


func seen(type: String) -> bool:
	return type in events


func _ready() -> void:
	if not FileAccess.file_exists("user://scenario.json"):
		return
	process_mode = PROCESS_MODE_ALWAYS
	await get_tree().process_frame
	for step: Dictionary in JSON.parse_string(FileAccess.get_file_as_string("user://scenario.json")):
		match step.do:
			"press":
				press(step.action, step.hold)
			"wait":
				await pass_time(step.seconds)
			"wait_until":
				var frames := int(step.timeout * 60)
				while frames > 0 and value_of(step.expr) != true:
					await get_tree().physics_frame
					frames -= 1
				report(step.expr)
			"expect":
				report(step.expr)
	get_tree().quit()


func report(expr: String) -> void:
	if value_of(expr) == true:
		print("ok: ", expr)
	else:
		var values := probes.keys().map(func(key: String) -> String: return "%s = %s" % [key, probes[key].call()])
		print("failed: %s, with %s and %s" % [expr, ", ".join(values), events.keys()])


func value_of(expr: String) -> Variant:
	var expression := Expression.new()
	expression.parse(expr, probes.keys())
	return expression.execute(probes.values().map(func(getter: Callable) -> Variant: return getter.call()), self, false)


func press(action: String, hold: float) -> void:
	for pressed: bool in [true, false]:
		var input := InputEventAction.new()
		input.action = action
		input.pressed = pressed
		Input.parse_input_event(input)
		await pass_time(hold)


func pass_time(seconds: float) -> void:
	for frame in int(seconds * 60):
		await get_tree().physics_frame
