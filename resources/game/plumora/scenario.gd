extends RefCounted
## Plays a list of steps and says what came of each check.

var run: Node
var steps: Array
var start_problem := ""
var is_done := false
## The step that is played, and the frame until which it may last.
var step := 0
var until := -1
## Why the last condition was neither true nor false.
var unclear := ""
var is_readable := true
## The names of the pictures that were taken.
var taken := {}


func _init(of: Node, told: Array) -> void:
	run = of
	steps = told


## Goes on as far as it can within this frame.
func advance() -> void:
	while step < steps.size():
		if not is_played(steps[step]):
			return
		step += 1
		until = -1
	is_done = true


func is_played(told: Dictionary) -> bool:
	match told["do"]:
		"press", "key", "click":
			run.hands.play(run, told)
		"shot":
			if not run.is_in_picture():
				return false
			run.shoot(picture_name(told.get("label", "step")))
		"expect":
			tell_check("EXPECT", told, is_true(told.expr))
		"wait":
			return has_lasted(told.seconds)
		"wait_until":
			if not is_true(told.expr):
				if is_readable and not has_lasted(told.timeout):
					return false
				tell_check("TIMEOUT", told, false)
	return true


## Every picture has a file of its own. The run's own pictures are known by their names.
func picture_name(label: String) -> String:
	var shot := label.validate_filename().replace(" ", "_")
	if shot in taken or shot in ["", "step", "end"] or shot.begins_with("aspect_"):
		shot = "step_%d_%s" % [step, shot] if shot != "step" else "step_%d" % step
	taken[shot] = true
	return shot


func has_lasted(seconds: float) -> bool:
	if until < 0:
		until = run.frame + roundi(seconds * run.FPS)
	return run.frame >= until


## The fewest frames until the next picture, or until the last one, at the end.
func soonest_picture() -> int:
	var frames := 0
	for n in range(step, steps.size()):
		match steps[n]["do"]:
			"shot":
				return frames
			"wait":
				frames += until - run.frame if n == step and until >= 0 else roundi(steps[n].seconds * run.FPS)
	return frames


func tell_check(marker: String, told: Dictionary, ok: bool) -> void:
	var check := {"ok": ok, "label": told.get("label", told.expr), "expr": told.expr, "t": run.time()}
	run.harness.mark(marker, check.merged({"unclear": unclear} if unclear else {}))


func tell() -> void:
	var result := {"steps": step, "of": steps.size()}
	if start_problem != "":
		result.start_problem = start_problem
	run.harness.mark("RESULT", result)


func is_true(expr: String) -> bool:
	var expression := Expression.new()
	var problem := problem_with(expr, expression)
	unclear = problem
	is_readable = problem == ""
	if problem:
		return false
	var result: Variant = expression.execute(run.harness.probes.keys().map(value), self, false)
	if expression.has_execute_failed(): # a probe may still come
		unclear = expression.get_error_text()
	return result == true


## Why a condition can't be read; empty when it is there to be worked out.
func problem_with(expr: String, expression := Expression.new()) -> String:
	var names: Array[String] = []
	for key: String in run.harness.probes:
		names.append("p_" + key.replace(".", "_")) # "floor" and "seed" are functions of the engine
	if expression.parse(renamed(expr, names), names) == OK:
		return ""
	return "The condition \"%s\" can't be read: %s" % [expr, expression.get_error_text()]


## The expression with each probe by the name that it has there. Texts and functions stay as they are.
static func renamed(expr: String, names: Array[String]) -> String:
	var words := RegEx.create_from_string("\"[^\"]*\"|'[^']*'|(?<![.\\w])[A-Za-z_]\\w*(?!\\w|\\s*\\()")
	var result := ""
	var end := 0
	for word in words.search_all(expr):
		result += expr.substr(end, word.get_start() - end)
		result += "p_" + word.get_string() if "p_" + word.get_string() in names else word.get_string()
		end = word.get_end()
	return result + expr.substr(end)


## For expressions: whether and how often an event came, and what a probe says.
func seen(type: String) -> bool:
	return type in run.harness.events


func count(type: String) -> int:
	return run.harness.events.get(type, 0)


func value(key: String) -> Variant:
	return run.harness.value(key)
