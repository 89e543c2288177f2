extends RefCounted
## What a player sees on the screen, by name, and what can be done with it.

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


func listen(run: Node) -> void:
	objects = run.parsed(FileAccess.get_file_as_string("res://data/objects.json"), {})
	var dialogue := run.get_node_or_null("/root/Dialogue")
	if dialogue and dialogue.has_signal("line_shown") and dialogue.has_signal("ended"):
		dialogue.line_shown.connect(func(who: String, line: String) -> void:
			talk = {"who": who, "line": line, "waiting": not dialogue.get("choices")})
		dialogue.ended.connect(func() -> void: talk = {})


func at(run: Node) -> Dictionary:
	var view: Rect2 = run.screen.whole_picture(run.get_viewport())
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
	var items: Array[CanvasItem] = run.screen.visible_items(run.get_window(), run.harness)
	var controls: Array[Control] = []
	for item in items:
		if item is Control:
			controls.append(item)
	var told: Array[Dictionary] = []
	for control in controls:
		told.append_array(control_as_thing(run, control, controls, view))
	told.append_array(world(run, items, controls, view))
	var names := {}
	for thing in told:
		names[thing.name] = names.get(thing.name, 0) + 1
		if names[thing.name] > 1:
			thing.name += "#%d" % names[thing.name]
	return told


func control_as_thing(run: Node, control: Control, controls: Array[Control], view: Rect2) -> Array[Dictionary]:
	var kind := kind_of(control)
	var rect: Rect2 = run.screen.on_picture(control) * Rect2(Vector2.ZERO, control.size)
	var shown: Rect2 = run.screen.clipped(control, rect).intersection(view)
	if kind == "" or not shown.has_area() or run.screen.opacity(control) < 0.05:
		return []
	var text := text_of(control)
	if kind == "text" and text == "":
		return []
	var thing := {"name": name_of(control), "kind": kind, "rect": rounded(rect)}
	if control.has_meta("id"):
		thing.id = str(control.get_meta("id"))
	var is_on: bool = control.can_process() and not (control is BaseButton and control.disabled) # a paused one hears nothing
	if kind in ["button", "field", "area"] and is_on:
		aim(run, thing, shown, controls, control)
	return [thing]


static func kind_of(control: Control) -> String:
	if control is BaseButton:
		return "button"
	if control is LineEdit or control is TextEdit or control is Slider or control is ItemList or control is Tree:
		return "field"
	if control is Label or control is RichTextLabel:
		return "text"
	if control.mouse_filter != Control.MOUSE_FILTER_IGNORE:
		if control.gui_input.has_connections() or (control.get_script() and control.has_method("_gui_input")):
			return "area"
	return "picture" if control is TextureRect else ""


static func name_of(control: Control) -> String:
	var text := text_of(control)
	return text.left(60) if text else called(control)


## A node that was made without a name has another at every start, so the game's own id for it comes first.
static func called(node: Node) -> String:
	return str(node.get_meta("id", node.name))


static func text_of(control: Control) -> String:
	if control is RichTextLabel:
		return control.get_parsed_text().strip_edges()
	return control.text.strip_edges() if "text" in control else ""


## Finds a point at which a click reaches the thing, or says that something is in front of it.
func aim(run: Node, thing: Dictionary, shown: Rect2, controls: Array[Control], target: Node) -> void:
	for share: Vector2 in [Vector2(0.5, 0.5), Vector2(0.2, 0.5), Vector2(0.8, 0.5), Vector2(0.5, 0.2), Vector2(0.5, 0.8)]:
		var point := shown.position + shown.size * share
		var hit := control_at(run, point, controls)
		while hit and hit != target and hit.mouse_filter == Control.MOUSE_FILTER_PASS:
			hit = hit.get_parent() as Control
		if hit == target or (not target is Control and not hit):
			thing.at = [roundi(point.x), roundi(point.y)]
			return
	thing.blocked = true


## The control that the engine gives a click to: the last one in the tree, on the highest layer.
static func control_at(run: Node, point: Vector2, controls: Array[Control]) -> Control:
	var found: Control
	var highest := -1 << 30
	for control in controls:
		var layer := control.get_canvas_layer_node()
		var height := layer.layer if layer else 0
		if control.mouse_filter != Control.MOUSE_FILTER_IGNORE and height >= highest:
			var rect: Rect2 = run.screen.on_picture(control) * Rect2(Vector2.ZERO, control.size)
			if run.screen.clipped(control, rect).has_point(point):
				found = control
				highest = height
	return found


## What the game draws of its world, the pictures of one thing as one.
func world(run: Node, items: Array[CanvasItem], controls: Array[Control], view: Rect2) -> Array[Dictionary]:
	var told := {}
	var pieces: Array = run.screen.pieces.list(items, view).filter(func(piece: Dictionary) -> bool: return "probe" in piece)
	var pictured := pieces.map(func(piece: Dictionary) -> Node: return owner_of(run.screen.pieces.numbered[piece.probe]))
	for piece: Dictionary in pieces + unpictured(run, items, pictured, view):
		var node: Node = piece.node if "node" in piece else owner_of(run.screen.pieces.numbered[piece.probe])
		var rect: Rect2 = piece.rect
		if node in told:
			told[node].rect = told[node].rect.merge(rect)
			told[node].numbers.append(piece.probe)
			continue
		var thing := {"name": piece.name, "kind": piece.role, "rect": rect, "node": node}
		if "probe" in piece:
			thing.numbers = [piece.probe]
		if piece.role == "backdrop":
			thing.kind = "picture"
		if not node.name.begins_with("@") or node.has_meta("id"):
			thing.name = called(node)
		if "object" in piece:
			thing.key = piece.object
			if piece.role == "object" and objects.get(piece.object, {}).get("kind") in CHARACTERS:
				thing.kind = "character"
		told[node] = thing
	for thing: Dictionary in told.values():
		var shown: Rect2 = thing.rect.intersection(view)
		if takes_clicks(thing.node):
			aim(run, thing, shown, controls, thing.node)
		if thing.kind != "picture" and shown.get_area() < 0.99 * thing.rect.get_area():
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
		var box := box_of(item)
		if not box.has_area():
			continue
		var node := owner_of(item)
		if not node in is_told:
			is_told[node] = is_known(node) or takes_clicks(node)
		if not is_told[node]:
			continue
		var rect: Rect2 = (run.screen.on_picture(item) * box).abs()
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


static func box_of(item: CanvasItem) -> Rect2:
	if item is CollisionShape2D and item.shape:
		return item.shape.get_rect()
	var corners: PackedVector2Array = item.polygon if item is Polygon2D or item is CollisionPolygon2D else []
	var box := Rect2(corners[0], Vector2.ZERO) if corners else Rect2()
	for corner in corners:
		box = box.expand(corner)
	return box


static func is_known(node: Node) -> bool:
	return node.has_meta("object_key") or node.is_in_group("player") or node.is_in_group("enemies")


## The thing that a picture belongs to: what was placed, who moves, what can be touched, or the picture itself.
static func owner_of(item: Node) -> Node:
	var thing := preload("pieces.gd").thing_of(item) if item else null
	var node := item
	while node and not thing:
		if node is CollisionObject2D or node.is_in_group("player") or node.is_in_group("enemies"):
			thing = node
		node = node.get_parent()
	return thing if thing else item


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
	var problem: String = run.hands.problem_with(input)
	if problem:
		return {"problem": problem}
	var done := input.duplicate(true)
	var seen := things(run, run.screen.whole_picture(run.get_viewport()))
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
		targets[i] = found[0].get("at", [rect[0] + rect[2] / 2, rect[1] + rect[3] / 2])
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
	for item: CanvasItem in run.screen.visible_items(run.get_window(), run.harness):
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
		var named := name_of(item) if item is Control else called(owner_of(item)) # as in the list of things
		if not named in names:
			names.append(named)
	return names
