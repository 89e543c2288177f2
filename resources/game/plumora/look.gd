extends RefCounted
## What a player sees on the screen, by name, and what can be done with it.

const PLACES := preload("places.gd")
const NAMING := preload("naming.gd")

## Nothing has moved for so many frames: then the game rests.
const REST := 8
const MOST_THINGS := 60
const SMALLEST_SEEN := 24.0
const CHARACTERS := ["character", "creature"]

## Where things were, and the frame in which each moved last.
var places := {}
var moved := {}
var watched := 0
## What somebody in the game says now.
var talk := {}
var pictures := 0
## The design's objects by their keys.
var objects := {}
## The dialog that has to be answered before anything else takes clicks.
var asked: Window


func listen(run: Node) -> void:
	objects = run.parsed(FileAccess.get_file_as_string("res://data/objects.json"), {})
	var dialogue := run.get_node_or_null("/root/Dialogue")
	if dialogue and dialogue.has_signal("line_shown") and dialogue.has_signal("ended"):
		dialogue.line_shown.connect(func(who: String, line: String) -> void:
			talk = {"who": who, "line": line, "waiting": not dialogue.get("choices")})
		dialogue.ended.connect(func() -> void: talk = {})


func at(run: Node) -> Dictionary:
	var view: Rect2 = PLACES.whole_picture(run.get_viewport())
	var seen := things(run, view)
	var told := {"picture": view.size, "moving": moving(run), "things": seen.slice(0, MOST_THINGS)}
	var image: Image = run.screen.picture(run)
	if image:
		pictures += 1
		var path: String = run.harness.flags.get("shot-dir", "user://").path_join("look_%04d.png" % pictures)
		if image.save_png(path) == OK:
			told.shot = path
		told.behind = hidden(run, seen)
	if seen.size() > MOST_THINGS:
		told.more = seen.size() - MOST_THINGS
	if talk:
		told.talk = talk
	var player := run.get_tree().get_first_node_in_group("player") as Node2D
	if player:
		told.player = {"at": player.global_position.round()}
		if "state" in player and str(player.state) != "":
			told.player.state = str(player.state)
	told.probes = {}
	for key: String in run.harness.probes:
		told.probes[key] = run.harness.value(key)
	return told


## Everything that has a place on the screen: controls, then what stands in the world.
func things(run: Node, view: Rect2) -> Array[Dictionary]:
	var items: Array[CanvasItem] = PLACES.visible_items(run.get_window(), run.harness)
	var controls := items.filter(func(item: CanvasItem) -> bool: return item is Control)
	var stacked: Array[CanvasItem] = run.screen.pieces.in_order(controls, true)
	asked = null
	for inside: Window in run.get_window().get_embedded_subwindows():
		if inside.visible and inside.exclusive:
			asked = inside
	var told: Array[Dictionary] = []
	for control: Control in controls:
		told.append_array(control_as_thing(run, control, stacked, view))
		told.append_array(entries(run, control, stacked, view))
	told.append_array(world(run, items, stacked, view))
	var names := {}
	for is_text: bool in [false, true]: # a field has the name of the words beside it, and a click means the field
		for thing in told.filter(func(thing: Dictionary) -> bool: return is_text == (thing.kind == "text")):
			names[thing.name] = names.get(thing.name, 0) + 1
			if names[thing.name] > 1:
				thing.name += "#%d" % names[thing.name]
	for n in told.size():
		told[n].rank = [rank_of(told[n]), n]
	told.sort_custom(func(a: Dictionary, b: Dictionary) -> bool: return a.rank < b.rank)
	for thing in told:
		thing.erase("rank")
	return told


## What matters comes first, since a long list is cut.
static func rank_of(thing: Dictionary) -> int:
	if thing.kind == "player":
		return 0
	if "at" in thing or "key" in thing or thing.kind in ["enemy", "character", "button", "field"]:
		return 1
	return 2 if thing.kind == "text" else 3


func control_as_thing(run: Node, control: Control, stacked: Array[CanvasItem], view: Rect2) -> Array[Dictionary]:
	var kind := NAMING.kind_of(control)
	var rect: Rect2 = PLACES.on_picture(control) * Rect2(Vector2.ZERO, control.size)
	var shown: Rect2 = PLACES.clipped(control, rect).intersection(view)
	if kind == "" or not shown.has_area() or run.screen.opacity(control) < 0.05:
		return []
	var text: String = preload("texts.gd").text_of(control)
	if kind == "text" and text == "":
		return []
	var thing := {"name": NAMING.name_of(control), "kind": kind, "rect": rounded(rect)}
	if control.has_meta("id"):
		thing.id = str(control.get_meta("id"))
	var is_on: bool = control.can_process() and not (control is BaseButton and control.disabled) # a paused one hears nothing
	if kind in ["button", "field", "area"] and is_on:
		aim(run, thing, shown, stacked, control)
	if kind == "field" and text:
		thing.text = text.left(60)
	return [thing]


func entries(run: Node, control: Control, stacked: Array[CanvasItem], view: Rect2) -> Array[Dictionary]:
	var told: Array[Dictionary] = []
	for row in NAMING.rows_of(control):
		var rect: Rect2 = PLACES.on_picture(control) * row.rect
		var holder: Rect2 = PLACES.on_picture(control) * Rect2(Vector2.ZERO, control.size)
		var shown: Rect2 = PLACES.clipped(control, rect.intersection(holder)).intersection(view)
		if row.name and shown.has_area():
			var thing := {"name": row.name, "kind": "button", "rect": rounded(rect)}
			if not row.is_off:
				aim(run, thing, shown, stacked, control)
			told.append(thing)
	return told


## Finds a point at which a click reaches the thing, or says that something is in front of it.
func aim(run: Node, thing: Dictionary, shown: Rect2, stacked: Array[CanvasItem], target: Node) -> void:
	if asked and not asked.is_ancestor_of(target):
		thing.blocked = true
		return
	for share: Vector2 in [Vector2(0.5, 0.5), Vector2(0.2, 0.5), Vector2(0.8, 0.5), Vector2(0.5, 0.2), Vector2(0.5, 0.8)]:
		var point := shown.position + shown.size * share
		var hit := control_at(run, point, stacked)
		while hit and hit != target and hit.mouse_filter == Control.MOUSE_FILTER_PASS:
			hit = hit.get_parent() as Control
		var is_free := not hit or (hit is SubViewportContainer and hit.is_ancestor_of(target))
		if hit == target or (is_free and not target is Control):
			thing.at = [roundi(point.x), roundi(point.y)]
			return
	thing.blocked = true


## The control that the engine gives a click to.
static func control_at(run: Node, point: Vector2, stacked: Array[CanvasItem]) -> Control:
	for n in range(stacked.size() - 1, -1, -1):
		var control: Control = stacked[n]
		if control.mouse_filter != Control.MOUSE_FILTER_IGNORE:
			var rect: Rect2 = PLACES.on_picture(control) * Rect2(Vector2.ZERO, control.size)
			if PLACES.clipped(control, rect).has_point(point):
				return control
	return null


## What the game draws of its world: the pictures of one thing as one, and what is no object once a picture, since the ground is
## laid of hundreds.
func world(run: Node, items: Array[CanvasItem], stacked: Array[CanvasItem], view: Rect2) -> Array[Dictionary]:
	var pictures: RefCounted = run.screen.pieces
	var told := {}
	var pieces: Array = pictures.list(items, view).filter(func(piece: Dictionary) -> bool: return "probe" in piece)
	var pictured := pieces.map(func(piece: Dictionary) -> Node: return pictures.owner_of(pictures.numbered[piece.probe]))
	for piece: Dictionary in pieces + unpictured(run, items, pictured, view):
		var item: Node = pictures.numbered.get(piece.get("probe"))
		var node: Node = piece.node if "node" in piece else pictures.owner_of(item)
		var is_plain: bool = node == item and piece.get("tex", "") != "" and not is_known(node) and not takes_clicks(node)
		var place: Variant = piece.tex if is_plain else node
		var rect: Rect2 = piece.rect
		if place in told:
			told[place].rect = told[place].rect.merge(rect)
			told[place].numbers.append(piece.probe)
			if is_plain:
				told[place].times = told[place].get("times", 1) + 1
				told[place].name = piece.tex.get_file().get_basename()
			continue
		var thing := {"name": piece.name, "kind": piece.role, "rect": rect, "node": node}
		if "probe" in piece:
			thing.numbers = [piece.probe]
		if piece.role == "backdrop":
			thing.kind = "picture"
		if not node.name.begins_with("@") or node.has_meta("id"):
			thing.name = NAMING.called(node)
		if "object" in piece:
			thing.key = piece.object
			if piece.role == "object" and objects.get(piece.object, {}).get("kind") in CHARACTERS:
				thing.kind = "character"
		told[place] = thing
	for thing: Dictionary in told.values():
		var shown: Rect2 = thing.rect.intersection(view)
		if takes_clicks(thing.node):
			aim(run, thing, shown, stacked, thing.node)
		if thing.kind != "picture" and not "times" in thing and shown.get_area() < 0.99 * thing.rect.get_area():
			thing.shows = shown.get_area() / thing.rect.get_area()
		thing.rect = rounded(thing.rect)
		thing.erase("node")
	return Array(told.values(), TYPE_DICTIONARY, "", null)


## Things without a picture: those that are plain boxes until they are drawn, and places that only take clicks.
static func unpictured(run: Node, items: Array[CanvasItem], pictured: Array, view: Rect2) -> Array[Dictionary]:
	var boxes := {}
	var bodies := {}
	var is_told := {} # by owner: the ground may have a thousand shapes
	for node: Node in pictured:
		is_told[node] = false
	for item in items:
		var box: Rect2 = run.screen.pieces.box_of(item)
		if not box.has_area():
			continue
		var node: Node = run.screen.pieces.owner_of(item)
		if not node in is_told:
			is_told[node] = is_known(node) or takes_clicks(node)
		if not is_told[node]:
			continue
		var rect: Rect2 = (PLACES.on_picture(item) * box).abs()
		var found := boxes if item is Polygon2D else bodies
		found[node] = found[node].merge(rect) if node in found else rect
	var told: Array[Dictionary] = []
	for node: Node in bodies.merged(boxes, true):
		var rect: Rect2 = boxes.get(node, bodies.get(node))
		var piece := {"name": node.get_class(), "role": run.screen.pieces.role_of(node, rect, view), "rect": rect, "node": node}
		if node.has_meta("object_key"):
			piece.object = str(node.get_meta("object_key"))
			piece.name = piece.object
		if rect.intersects(view) or piece.role == "player":
			told.append(piece)
	return told


static func is_known(node: Node) -> bool:
	return node.has_meta("object_key") or node.is_in_group("player") or node.is_in_group("enemies")


static func takes_clicks(node: Node) -> bool:
	if not node:
		return false
	for part: Node in [node, node.get_parent()] + node.find_children("*", "CollisionObject2D", true, false):
		if part is CollisionObject2D and part.input_pickable:
			if part.input_event.has_connections() or (part.get_script() and part.has_method("_input_event")):
				return true
	return false


## Names of things that are on the screen and show nowhere.
func hidden(run: Node, seen: Array[Dictionary]) -> Array[String]:
	var image: Image = run.screen.pieces.picture_of_ids(run)
	image.resize(ceili(image.get_width() / 8.0), ceili(image.get_height() / 8.0), Image.INTERPOLATE_NEAREST)
	var data := image.get_data()
	var numbers := {}
	for i in range(0, data.size(), 3):
		numbers[data[i] | data[i + 1] << 8 | data[i + 2] << 16] = true
	var names: Array[String] = []
	for thing in seen:
		var shows: bool = thing.get("numbers", []).any(func(number: int) -> bool: return number in numbers)
		if "numbers" in thing and not shows and thing.rect[2] >= SMALLEST_SEEN and thing.rect[3] >= SMALLEST_SEEN:
			names.append(thing.name)
		thing.erase("numbers")
	return names


static func rounded(rect: Rect2) -> Array:
	return [roundi(rect.position.x), roundi(rect.position.y), roundi(rect.size.x), roundi(rect.size.y)]


## A move with points in place of names, which it keeps as "on"; or the problem with it.
func aimed(run: Node, input: Dictionary) -> Dictionary:
	for press: Dictionary in run.hands.presses(input):
		var problem: String = run.hands.problem_with(press)
		if problem:
			return {"problem": problem}
	var done := input.duplicate(true)
	var picture := PLACES.whole_picture(run.get_viewport())
	var seen := things(run, picture)
	var names := []
	var targets: Array = done.get("drag", [done.get("click", done.get("move"))])
	for i in targets.size():
		names.append(targets[i] if targets[i] is String else null)
		if not targets[i] is String:
			continue
		var found := seen.filter(func(thing: Dictionary) -> bool: return thing.name == targets[i])
		if found.is_empty(): # "mira" for the only Mira there, whatever the level calls her; a button by its id
			found = seen.filter(func(thing: Dictionary) -> bool: return targets[i] in [thing.get("key"), thing.get("id")])
		if found.size() > 1:
			var named := ", ".join(found.map(func(thing: Dictionary) -> String: return '"%s"' % thing.name))
			return {"problem": '"%s" can mean %s: say which.' % [targets[i], named]}
		if found.is_empty():
			var clickable := seen.filter(func(thing: Dictionary) -> bool: return "at" in thing)
			var others := ", ".join(clickable.map(func(thing: Dictionary) -> String: return '"%s"' % thing.name))
			return {"problem": '"%s" isn\'t on the screen.%s' % [targets[i], " What can be clicked: %s." % others if others else ""]}
		if found[0].get("blocked", false):
			return {"problem": '"%s" can\'t be reached: something in front of it takes the clicks.' % targets[i]}
		var rect: Array = found[0].rect
		var place := Rect2(rect[0], rect[1], rect[2], rect[3])
		var shown := place.intersection(picture) # a click beyond the edge would reach nobody
		var middle := Vector2i((shown if shown.has_area() else place).get_center())
		targets[i] = found[0].get("at", [middle.x, middle.y])
	for key: String in ["click", "move"]:
		if key in done:
			done[key] = targets[0]
	if names.any(func(named: Variant) -> bool: return named != null):
		done.on = names if "drag" in done else names[0]
	return done


## A point of the picture as the game's own viewport counts.
static func to_viewport(run: Node, point: Array) -> Array:
	var inside: Vector2 = run.get_viewport().get_stretch_transform().affine_inverse() * Vector2(point[0], point[1])
	return [inside.x, inside.y]


## To be called in each frame of which the moves count.
func watch_moves(run: Node) -> void:
	if watched != run.frame - 1:
		places.clear()
	watched = run.frame
	for item: CanvasItem in PLACES.visible_items(run.get_window(), run.harness):
		if item is Camera2D or item is Parallax2D:
			continue
		var place := [item.position.snappedf(0.1), snappedf(item.modulate.a, 0.01)]
		if places.get(item, place) != place:
			moved[item] = run.frame
		places[item] = place


func rests_since(run: Node, frame: int) -> bool:
	return run.frame - frame >= REST and moving(run).is_empty()


func moving(run: Node) -> Array[String]:
	var names: Array[String] = []
	for item: Variant in moved.keys():
		if not is_instance_valid(item) or run.frame - moved[item] >= REST:
			moved.erase(item)
			continue
		var named := NAMING.name_of(item) if item is Control else NAMING.called(run.screen.pieces.owner_of(item)) # as in the list of things
		if not named in names:
			names.append(named)
	return names
