extends RefCounted
## Where on the whole picture something is drawn, also in a dialog, or in a container with a world of its own.


## Everything drawn on the game's own screen, in the order of the tree: also in its dialogs, and in containers with a world.
static func visible_items(window: Window, harness: Node) -> Array[CanvasItem]:
	var items: Array[CanvasItem] = []
	var shown := {window: true}
	for node in window.find_children("*", "CanvasItem", true, false):
		if node.is_visible_in_tree() and is_shown(node.get_viewport(), shown) and not harness.is_ancestor_of(node):
			items.append(node)
	return items


## Whether a viewport has a place on the screen. One that feeds a texture, for a map or a mirror, has none.
static func is_shown(viewport: Viewport, known: Dictionary) -> bool:
	if not viewport in known:
		var holder := holder_of(viewport)
		if holder is SubViewportContainer:
			known[viewport] = holder.is_visible_in_tree() and is_shown(holder.get_viewport(), known)
		else:
			known[viewport] = holder != null and (viewport as Window).visible and is_shown(holder as Viewport, known)
	return known[viewport]


## What a viewport is drawn in: a container, or the window that a dialog belongs to.
static func holder_of(viewport: Viewport) -> Node:
	if viewport is SubViewport:
		return viewport.get_parent() as SubViewportContainer
	if viewport == viewport.get_tree().root or not (viewport as Window).is_embedded():
		return null
	var above := viewport.get_parent().get_viewport()
	while not above.gui_embed_subwindows and above.get_parent():
		above = above.get_parent().get_viewport()
	return above


## From a viewport's own pixels to those of the whole picture.
static func place_of(viewport: Viewport) -> Transform2D:
	var holder := holder_of(viewport)
	if holder is SubViewportContainer:
		var larger: Vector2 = holder.size / Vector2(viewport.size) if holder.stretch else Vector2.ONE
		return on_picture(holder) * Transform2D(0, larger, 0, Vector2.ZERO) * viewport.get_stretch_transform()
	if holder:
		return place_of(holder as Viewport) * Transform2D(0, Vector2((viewport as Window).position)) * viewport.get_stretch_transform()
	return viewport.get_stretch_transform()


## The part of the picture that a viewport fills.
static func frame_of(viewport: Viewport) -> Rect2:
	var own := place_of(viewport) * viewport.get_visible_rect()
	var holder := holder_of(viewport)
	return own.intersection(frame_of(holder.get_viewport())) if holder else own


## The picture of a pixel game is smaller than its window.
static func whole_picture(viewport: Viewport) -> Rect2:
	return viewport.get_stretch_transform() * viewport.get_visible_rect()


static func on_picture(item: CanvasItem) -> Transform2D:
	return place_of(item.get_viewport()) * item.get_global_transform_with_canvas()


## The part of a control's place that the containers round it let through.
static func clipped(item: CanvasItem, rect: Rect2) -> Rect2:
	var shown := rect.abs()
	var above := item.get_parent()
	while above is CanvasItem:
		if above is Control and above.clip_contents:
			shown = shown.intersection(on_picture(above) * Rect2(Vector2.ZERO, above.size))
		above = above.get_parent()
	return shown
