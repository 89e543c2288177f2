extends RefCounted
## What is on the screen, in pixels of its picture: controls, drawn pieces and lights.

const PLACES := preload("places.gd")
const TEXTS := preload("texts.gd")
const ASPECTS := ["ignore", "keep", "keep_width", "keep_height", "expand"]
const BRIGHT_ENOUGH := 0.6
## A text or a bar that moved within so many frames is on its way. They are looked at every few.
const LATELY := 30
const WATCHED := 6
## A sheet over the screen that gets so much denser between two looks, or thinner, is a fade.
const FADES := 0.03
## A sheet so dense hides what is under it.
const HIDES := 0.4
## A world in so small a part of the picture is a map: its edge cuts off names as the screen's does in the world.
const MAP_SHARE := 0.25
## What is larger is no card, but a part of the screen.
const MOST_CARD := 0.1
const MOST_LIGHTS := 256 # that this renderer draws at once

var pieces := preload("pieces.gd").new()
## What the last moment's picture showed whole, by its instance's id: in no shape of the window may it be off the screen.
var whole := {}
## Where each text was lately, by its instance's id, and the frame in which it moved last.
var texts := {}
var moved := {}
## How dense each sheet over the whole screen is, by its instance's id, and the frame in which one last changed.
var sheets := {}
var faded_at := -LATELY


func picture(run: Node) -> Image:
	if DisplayServer.get_name() == "headless":
		return null
	if run.get_window().find_children("*", "SubViewport", true, false):
		RenderingServer.force_draw(false) # a map is drawn only once it has been seen
	RenderingServer.force_draw(false)
	return run.get_viewport().get_texture().get_image()


func facts(run: Node, shot: String) -> Dictionary:
	var window: Window = run.get_window()
	var view := PLACES.whole_picture(run.get_viewport())
	var items := PLACES.visible_items(window, run.harness)
	var drawn := pieces.list(items, view)
	var told := controls(items, run)
	told.append_array(pushed_out(items, view, run, not shot.begins_with("aspect_")))
	return {
		"shot": shot,
		"t": run.time(),
		"window": window.size,
		"bars": bars(window),
		"aspect": ASPECTS[window.content_scale_aspect],
		"controls": told,
		"ui": panels(items, view) + told.map(func(control: Dictionary) -> Rect2: return control.rect),
		"pieces": drawn,
		"edges": preload("edges.gd").list(items, view),
		"scene": scene(run, items),
		"doing": {
			"paused": run.get_tree().paused,
			"menu": has_menu(items, view, drawn.is_empty()) or has_card(items, view),
			"coming": run.camera.is_coming,
			"fading": run.frame - faded_at < LATELY,
		},
		"fallen": run.level.has_fallen(run.get_tree().get_first_node_in_group("player") as Node2D),
	}


## The black bars that a window of another shape has when the game keeps its own.
static func bars(window: Window) -> Dictionary:
	var size := Vector2(window.size)
	var game := Vector2(window.content_scale_size)
	var sides := Vector2.ZERO
	if window.content_scale_mode != Window.CONTENT_SCALE_MODE_DISABLED and game.x > 0 and game.y > 0:
		var space := (size - game * minf(size.x / game.x, size.y / game.y)) / 2
		var keeps := window.content_scale_aspect
		if keeps in [Window.CONTENT_SCALE_ASPECT_KEEP, Window.CONTENT_SCALE_ASPECT_KEEP_WIDTH]:
			sides.x = roundf(space.x)
		if keeps in [Window.CONTENT_SCALE_ASPECT_KEEP, Window.CONTENT_SCALE_ASPECT_KEEP_HEIGHT]:
			sides.y = roundf(space.y)
	return {"left": sides.x, "right": sides.x, "top": sides.y, "bottom": sides.y}


## Whether the player is asked something: a button over the middle of the picture, or several where there is no world. One in
## a corner stops the game, and a sheet over the whole screen is part of its look.
static func has_menu(items: Array[CanvasItem], view: Rect2, is_worldless: bool) -> bool:
	var buttons := 0
	for item in items:
		if item is BaseButton and opacity(item) > 0.05:
			var rect := PLACES.clipped(item, PLACES.on_picture(item) * Rect2(Vector2.ZERO, item.size))
			if rect.intersects(middle_of(view)):
				return true
			buttons += int(rect.intersects(view))
	return is_worldless and buttons > 1


static func middle_of(view: Rect2) -> Rect2:
	return Rect2(view.position + view.size / 4, view.size / 2)


## Whether words stand on a sheet that hides the game: that it is lost, say, and which key begins it again.
func has_card(items: Array[CanvasItem], view: Rect2) -> bool:
	var seen: Array = pieces.numbered.values()
	for sheet in items:
		if not sheet is ColorRect or sheet.color.a * opacity(sheet) < HIDES or not covers(sheet, view):
			continue
		var is_card := func(item: CanvasItem) -> bool:
			return item is Label and is_over(item, sheet) and (PLACES.on_picture(item) * TEXTS.text_rect(item)).intersects(middle_of(view))
		if seen and seen.all(func(piece: CanvasItem) -> bool: return is_over(sheet, piece)) and items.any(is_card):
			return true
	return false


func is_over(item: CanvasItem, other: CanvasItem) -> bool:
	var planes := [pieces.plane_of(item), pieces.plane_of(other)]
	return item.is_greater_than(other) if planes[0] == planes[1] else planes[0] > planes[1]


## What the player reads and uses. Only what meets the screen: menus wait outside it, and lists scroll.
func controls(items: Array[CanvasItem], run: Node) -> Array[Dictionary]:
	var told: Array[Dictionary] = []
	for item in items:
		if not is_read(item):
			continue
		var control: Control = item
		var text := TEXTS.text_of(control)
		if opacity(control) < 0.05 or ((control is Label or control is RichTextLabel) and text == ""):
			continue
		var rect := PLACES.on_picture(control) * TEXTS.text_rect(control)
		var shown := PLACES.clipped(control, rect)
		var inside := shown.intersection(PLACES.frame_of(control.get_viewport()))
		if not inside.has_area():
			continue
		var facts := {"path": str(control.get_path()), "class": control.get_class(), "rect": rect.abs()}
		facts.out = 1 - inside.get_area() / shown.get_area()
		if facts.out > 0 and (is_in_world(control, run) or comes_up(control)):
			facts.out = 0.0
		if text != "" or control.has_meta("id"):
			facts.text = text.left(60) if text else str(control.get_meta("id"))
		var lacks := TEXTS.missing_letters(control, text)
		if lacks:
			facts.lacks = lacks
		var needed := TEXTS.needed_size(control)
		if needed.x > control.size.x + 1 or needed.y > control.size.y + 1:
			facts.cut = PLACES.on_picture(control).get_scale() * needed
		else:
			var held := TEXTS.held_part(control)
			if held != rect.abs():
				facts.cut = rect.abs().size
				facts.rect = held
		told.append(facts)
	return told


static func is_read(item: CanvasItem) -> bool:
	return item is Label or item is RichTextLabel or item is BaseButton or item is LineEdit or item is Range


## A hand of cards sticks out below the screen, each with its name to be read, and comes up when it is pointed at.
static func comes_up(control: Control) -> bool:
	var card := control
	while card and not card.mouse_entered.has_connections() and not (card.get_script() and card.has_method(&"_get_drag_data")):
		card = card.get_parent() as Control
	var screen := PLACES.frame_of(control.get_viewport())
	if not card or (PLACES.on_picture(card) * Rect2(Vector2.ZERO, card.size)).get_area() > MOST_CARD * screen.get_area():
		return false
	var texts := ([card] + card.find_children("*", "Control", true, false)).filter(func(part: Control) -> bool: return TEXTS.text_of(part) != "")
	if texts.is_empty():
		return screen.has_point(PLACES.on_picture(card) * (card.size / 2))
	return texts.any(func(text: Control) -> bool: return screen.encloses((PLACES.on_picture(text) * TEXTS.text_rect(text)).abs()))


## Pictures of lives and coins, and whatever else another shape of the window pushes off the screen, as controls are told.
func pushed_out(items: Array[CanvasItem], view: Rect2, run: Node, is_moment: bool) -> Array[Dictionary]:
	var told: Array[Dictionary] = []
	if is_moment:
		whole.clear()
	for item in items:
		var id := item.get_instance_id()
		var texture: Texture2D = item.texture if item is TextureRect else pieces.texture_of(item)
		var text := TEXTS.text_of(item)
		if (text == "" and not texture) or opacity(item) < 0.05 or is_in_world(item, run):
			continue
		var own := pieces.own_rect(item, texture) if item is Node2D else TEXTS.text_rect(item as Control)
		var rect := PLACES.clipped(item, PLACES.on_picture(item) * own)
		var out := 1 - rect.intersection(view).get_area() / rect.get_area() if rect.has_area() else 0.0
		if is_moment and out < 0.01 and rect.has_area() and rect.get_area() < 0.9 * view.get_area():
			whole[id] = true
		elif not is_moment and id in whole and (out > 0.99 or (out > 0.0 and text == "")): # a text that still shows is told already
			var facts := {"path": str(item.get_path()), "class": item.get_class(), "rect": rect, "out": out}
			if text or item.name.begins_with("@"):
				facts.text = text.left(60) if text else pieces.file_of(texture).get_file().get_basename()
			told.append(facts)
	return told


## What comes into the picture and leaves it: a sign or a name over a head as the camera moves, a banner that slides in. Without
## a camera what belongs to a thing of the world.
func is_in_world(item: CanvasItem, run: Node) -> bool:
	if run.frame - moved.get(item.get_instance_id(), -LATELY) < LATELY:
		return true
	var layer := item.get_canvas_layer_node()
	if item is BaseButton or (layer and not layer.follow_viewport_enabled):
		return false
	var viewport := item.get_viewport()
	if viewport is SubViewport and PLACES.frame_of(viewport).get_area() < MAP_SHARE * PLACES.whole_picture(run.get_viewport()).get_area():
		return true
	var camera := viewport.get_camera_2d()
	if camera:
		return not camera.is_ancestor_of(item)
	return pieces.owner_of(item) != item


## To be called in each frame, with the frames until the next picture: what moves and fades is asked for no earlier than then.
func watch(run: Node, until_picture: int) -> void:
	if until_picture > LATELY + 2 * WATCHED:
		texts.clear()
		sheets.clear()
	elif run.frame % WATCHED == 0:
		watch_texts(run)
		watch_fades(run)


## Texts that rise from whom they belong to, and bars over those who walk, are known by that, and so is a shop that slides in.
## What a camera passes by is known already. A clock grows and a button pulses where it stands.
func watch_texts(run: Node) -> void:
	var has_camera: bool = run.get_viewport().get_camera_2d() != null
	for item: Control in run.get_window().find_children("*", "Control", true, false):
		if not is_read(item) or (has_camera and not item.get_canvas_layer_node()):
			continue
		var id := item.get_instance_id()
		var place := PLACES.on_picture(item) * Rect2(Vector2.ZERO, item.size)
		var before: Rect2 = texts.get(id, place)
		var points := [place.position - before.position, place.end - before.end, place.get_center() - before.get_center()]
		var stays := points.any(func(way: Vector2) -> bool: return way.length() < 0.5)
		if not stays and run.frame > WATCHED: # until then containers put them in place
			moved[id] = run.frame
		texts[id] = place


## A screen that goes dark before the next room, or comes back from it. A night falls more slowly.
func watch_fades(run: Node) -> void:
	var view := PLACES.whole_picture(run.get_viewport())
	for sheet: ColorRect in run.get_window().find_children("*", "ColorRect", true, false):
		var id := sheet.get_instance_id()
		var density := opacity(sheet) * sheet.color.a if sheet.is_visible_in_tree() else 0.0
		if absf(density - sheets.get(id, density)) > FADES and covers(sheet, view):
			faded_at = run.frame
		sheets[id] = density


static func covers(sheet: Control, view: Rect2) -> bool:
	return (PLACES.on_picture(sheet) * Rect2(Vector2.ZERO, sheet.size)).intersection(view).get_area() > 0.9 * view.get_area()


static func opacity(item: CanvasItem) -> float:
	var alpha := item.modulate.a * item.self_modulate.a
	var above := item.get_parent()
	while above is CanvasItem:
		alpha *= above.modulate.a
		above = above.get_parent()
	return alpha


## What the interface covers besides its texts and buttons. A sheet over the whole screen is part of the picture.
static func panels(items: Array[CanvasItem], view: Rect2) -> Array[Rect2]:
	var rects: Array[Rect2] = []
	for item in items:
		if item is Panel or item is PanelContainer or item is ColorRect or item is TextureRect or item is NinePatchRect:
			var rect := (PLACES.on_picture(item) * Rect2(Vector2.ZERO, item.size)).intersection(view)
			if rect.has_area() and rect.get_area() < 0.9 * view.get_area():
				rects.append(rect)
	return rects


static func scene(run: Node, items: Array[CanvasItem]) -> Dictionary:
	var lights := run.get_window().find_children("*", "Light2D", true, false)
	var lit := lights.filter(func(light: Light2D) -> bool: return light.enabled and light.is_visible_in_tree())
	var current := run.get_tree().current_scene
	var facts := {
		"scene": current.name if current else &"",
		"draw_calls": int(Performance.get_monitor(Performance.RENDER_TOTAL_DRAW_CALLS_IN_FRAME)),
	}
	if not lights.is_empty():
		facts.lights = {"placed": lit.size(), "max": MOST_LIGHTS}
	# In a bright scene a light may well wait for its moment: a muzzle flash, a torch that isn't lit yet.
	for item in items:
		if item is CanvasModulate and item.color.get_luminance() < BRIGHT_ENOUGH:
			facts.counts = {"lights": lights.size(), "lights_on": lit.size()}
	return facts
