extends RefCounted
## What is on the screen, in pixels of its picture: controls, drawn pieces, lights, and where pictures meet.

const ASPECTS := ["ignore", "keep", "keep_width", "keep_height", "expand"]
## Where a text is in its label, by the engine's numbers for left, centre, right and fill, and the same downwards.
const ALIGNED := [0.0, 0.5, 1.0, 0.0]
const BRIGHT_ENOUGH := 0.6
const MOST_LIGHTS := 256 # that this renderer draws at once

var pieces := preload("pieces.gd").new()
## Whether a shader tells the time, by the shader.
var tells_time := {}


func picture(run: Node) -> Image:
	if DisplayServer.get_name() == "headless":
		return null
	RenderingServer.force_draw(false)
	return run.get_viewport().get_texture().get_image()


## Whether something moves only by being drawn: particles of the graphics card's, and shaders with a clock.
func is_moved_by_drawing(window: Window) -> bool:
	for particles: CanvasItem in window.find_children("*", "GPUParticles2D", true, false):
		if particles.is_visible_in_tree():
			return true
	for item: CanvasItem in window.find_children("*", "CanvasItem", true, false):
		var material := item.material as ShaderMaterial
		if material and material.shader and item.is_visible_in_tree():
			if not material.shader in tells_time:
				tells_time[material.shader] = RegEx.create_from_string("\\bTIME\\b").search(material.shader.code) != null
			if tells_time[material.shader]:
				return true
	return false


func facts(run: Node, shot: String) -> Dictionary:
	var window: Window = run.get_window()
	var view := whole_picture(run.get_viewport())
	var items := visible_items(window, run.harness)
	var told := controls(items, view)
	return {
		"shot": shot,
		"t": run.time(),
		"window": window.size,
		"bars": bars(window),
		"aspect": ASPECTS[window.content_scale_aspect],
		"controls": told,
		"ui": panels(items, view) + told.map(func(control: Dictionary) -> Rect2: return control.rect),
		"pieces": pieces.list(items, view),
		"edges": edges(items, view),
		"scene": scene(run, items),
		"fallen": run.level.has_fallen(run.get_tree().get_first_node_in_group("player") as Node2D),
	}


## Everything drawn on the game's own screen, in the order of the tree.
static func visible_items(window: Window, harness: Node) -> Array[CanvasItem]:
	var items: Array[CanvasItem] = []
	for node in window.find_children("*", "CanvasItem", true, false):
		if node.is_visible_in_tree() and node.get_viewport() == window and not harness.is_ancestor_of(node):
			items.append(node)
	return items


## The picture of a pixel game is smaller than its window.
static func whole_picture(viewport: Viewport) -> Rect2:
	return viewport.get_stretch_transform() * viewport.get_visible_rect()


static func on_picture(item: CanvasItem) -> Transform2D:
	return item.get_viewport().get_stretch_transform() * item.get_global_transform_with_canvas()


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


## What the player reads and uses. Only what meets the screen: menus wait outside it, and lists scroll.
static func controls(items: Array[CanvasItem], view: Rect2) -> Array[Dictionary]:
	var told: Array[Dictionary] = []
	for item in items:
		if not (item is Label or item is RichTextLabel or item is BaseButton or item is LineEdit or item is Range):
			continue
		var control: Control = item
		var text: String = control.text.strip_edges() if "text" in control else ""
		if opacity(control) < 0.05 or ((control is Label or control is RichTextLabel) and text == ""):
			continue
		var rect := on_picture(control) * text_rect(control)
		var shown := clipped(control, rect)
		var inside := shown.intersection(view)
		if not inside.has_area():
			continue
		var facts := {"path": str(control.get_path()), "class": control.get_class(), "rect": rect.abs()}
		facts.out = 0.0 if is_in_world(control) else 1 - inside.get_area() / shown.get_area()
		if text != "" or control.has_meta("id"):
			facts.text = text.left(60) if text else str(control.get_meta("id"))
		var needed := needed_size(control)
		if needed.x > control.size.x + 1 or needed.y > control.size.y + 1:
			facts.cut = on_picture(control).get_scale() * needed
		else:
			var held := held_part(control)
			if held != rect.abs():
				facts.cut = rect.abs().size
				facts.rect = held
		told.append(facts)
	return told


## A sign or a name over a head comes into the picture and leaves it as the camera moves.
static func is_in_world(control: Control) -> bool:
	var layer := control.get_canvas_layer_node()
	var camera := control.get_viewport().get_camera_2d()
	if control is BaseButton or not camera or camera.is_ancestor_of(control):
		return false
	return not layer or layer.follow_viewport_enabled


static func opacity(item: CanvasItem) -> float:
	var alpha := item.modulate.a * item.self_modulate.a
	var above := item.get_parent()
	while above is CanvasItem:
		alpha *= above.modulate.a
		above = above.get_parent()
	return alpha


## Where a label's text is: the label itself may be as wide as the screen.
static func text_rect(control: Control) -> Rect2:
	if control is RichTextLabel:
		return Rect2(Vector2.ZERO, Vector2(control.get_content_width(), control.get_content_height()).min(control.size))
	if not control is Label:
		return Rect2(Vector2.ZERO, control.size)
	var text := control.get_minimum_size()
	if wraps(control) or cuts_text(control):
		text = string_size(control)
	text = text.min(control.size)
	var aligned := Vector2(ALIGNED[control.horizontal_alignment], ALIGNED[control.vertical_alignment])
	return Rect2((control.size - text) * aligned, text)


## The part of a control's place that the containers round it let through.
static func clipped(control: Control, rect: Rect2) -> Rect2:
	var shown := rect.abs()
	var above := control.get_parent()
	while above is CanvasItem:
		if above is Control and above.clip_contents:
			shown = shown.intersection(on_picture(above) * Rect2(Vector2.ZERO, above.size))
		above = above.get_parent()
	return shown


## The part of a text that what holds it has room for: the panel, button or clipping control round it. Lists scroll, and what
## only groups others holds nothing.
static func held_part(control: Control) -> Rect2:
	var text := (on_picture(control) * text_rect(control)).abs()
	var above := control.get_parent() as Control
	while above and not above is ScrollContainer and (control is Label or control is RichTextLabel):
		if above.clip_contents or above is Panel or above is PanelContainer or above is Button:
			var box := (on_picture(above) * Rect2(Vector2.ZERO, above.size)).abs()
			var line: float = control.get_theme_font_size("font_size") * on_picture(control).get_scale().y
			# A name may stand over its box, or on the box's edge.
			var is_held := box.has_area() and box.grow(1).has_point(text.position + Vector2(0, line / 2))
			var room := box.grow_individual(2, line / 2, 2, line / 2)
			return text if not is_held or room.encloses(text) else text.intersection(box)
		above = above.get_parent() as Control
	return text


static func cuts_text(control: Control) -> bool:
	if "text_overrun_behavior" in control and control.text_overrun_behavior != TextServer.OVERRUN_NO_TRIMMING:
		return true
	return "clip_text" in control and control.clip_text


static func wraps(control: Control) -> bool:
	return "autowrap_mode" in control and control.autowrap_mode != TextServer.AUTOWRAP_OFF


## The size of all of a control's text.
static func string_size(control: Control) -> Vector2:
	var own: LabelSettings = control.label_settings if control is Label else null
	var font := own.font if own and own.font else control.get_theme_font("font")
	var font_size := own.font_size if own else control.get_theme_font_size("font_size")
	var width := control.size.x if wraps(control) else -1.0
	return font.get_multiline_string_size(control.text, HORIZONTAL_ALIGNMENT_LEFT, width, font_size)


## The size that a control's text needs when the control cuts it off, or nothing.
static func needed_size(control: Control) -> Vector2:
	if control is RichTextLabel:
		var cuts: bool = not control.scroll_active and not control.fit_content
		return Vector2(0, control.get_content_height()) if cuts else Vector2.ZERO
	if not cuts_text(control) or not "text" in control:
		return Vector2.ZERO
	return string_size(control) + Vector2(0.0 if wraps(control) else control.get_minimum_size().x, 0) # which is the border, where text is cut


## What the interface covers besides its texts and buttons. A sheet over the whole screen is part of the picture.
static func panels(items: Array[CanvasItem], view: Rect2) -> Array[Rect2]:
	var rects: Array[Rect2] = []
	for item in items:
		if item is Panel or item is PanelContainer or item is ColorRect or item is TextureRect or item is NinePatchRect:
			var rect := (on_picture(item) * Rect2(Vector2.ZERO, item.size)).intersection(view)
			if rect.has_area() and rect.get_area() < 0.9 * view.get_area():
				rects.append(rect)
	return rects


## Where drawn things end or repeat, and a line would show if they didn't fit.
static func edges(items: Array[CanvasItem], view: Rect2) -> Dictionary:
	var told := {}
	var most := 0.0
	for item in items:
		if item is TileMapLayer and item.tile_set:
			var tiles := tiles_of(item, view)
			var area: float = tiles.box.get_area() if tiles else 0.0
			if area > most:
				most = area
				told.tiles = tiles
		elif item is Parallax2D:
			var layer := {"depth": item.name, "boxes": []}
			for sprite in item.find_children("*", "Sprite2D", true, false):
				layer.boxes.append((on_picture(sprite) * sprite.get_rect()).abs())
			if item.repeat_size.x > 0:
				layer.repeat = item.repeat_size.x * on_picture(item).get_scale().x
			told.get_or_add("backdrop", []).append(layer)
	return told


## A layer's grid on the screen, with the lines that have tiles on both sides: along the ground's surface a line is right.
static func tiles_of(layer: TileMapLayer, view: Rect2) -> Dictionary:
	var to := on_picture(layer)
	var tile := to.get_scale() * Vector2(layer.tile_set.tile_size)
	var used := Rect2(layer.get_used_rect())
	var box := Rect2(to.origin + used.position * tile, used.size * tile).intersection(view)
	if not box.has_area():
		return {}
	var first := Vector2i(((box.position - to.origin) / tile).floor())
	var last := Vector2i(((box.end - to.origin) / tile).ceil())
	var told := {"origin": to.origin, "size": tile, "box": box, "rows": [], "columns": []}
	for y in range(first.y + 1, last.y):
		if is_inside(layer, range(first.x, last.x).map(func(x: int) -> Vector2i: return Vector2i(x, y)), Vector2i.UP):
			told.rows.append(to.origin.y + y * tile.y)
	for x in range(first.x + 1, last.x):
		if is_inside(layer, range(first.y, last.y).map(func(y: int) -> Vector2i: return Vector2i(x, y)), Vector2i.LEFT):
			told.columns.append(to.origin.x + x * tile.x)
	var cell: Vector2i = layer.get_used_cells()[0]
	var source := layer.tile_set.get_source(layer.get_cell_source_id(cell))
	if source is TileSetAtlasSource and source.texture:
		told.tex = preload("pieces.gd").file_of(source.texture)
	return told


## Whether most cells of a line have a neighbour on its other side, and hardly any stands alone.
static func is_inside(layer: TileMapLayer, cells: Array, other_side: Vector2i) -> bool:
	var both := 0
	var alone := 0
	for cell: Vector2i in cells:
		var sides := int(layer.get_cell_source_id(cell) >= 0) + int(layer.get_cell_source_id(cell + other_side) >= 0)
		both += int(sides == 2)
		alone += int(sides == 1)
	return both >= cells.size() / 4.0 and alone < cells.size() / 5.0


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
