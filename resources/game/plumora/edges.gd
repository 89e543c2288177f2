extends RefCounted
## Where drawn things end or repeat, and a line would show if they didn't fit.

const PLACES := preload("places.gd")


static func list(items: Array[CanvasItem], view: Rect2) -> Dictionary:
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
				layer.boxes.append((PLACES.on_picture(sprite) * sprite.get_rect()).abs())
			if item.repeat_size.x > 0:
				layer.repeat = item.repeat_size.x * PLACES.on_picture(item).get_scale().x
				for box: Rect2 in layer.boxes.duplicate():
					for n in range(1, 1 + ceili(view.size.x / layer.repeat)):
						layer.boxes.append(Rect2(box.position + Vector2(n * layer.repeat, 0), box.size))
			told.get_or_add("backdrop", []).append(layer)
	return told


## A layer's grid on the screen, with the lines that have tiles on both sides: along the ground's surface a line is right.
static func tiles_of(layer: TileMapLayer, view: Rect2) -> Dictionary:
	var to := PLACES.on_picture(layer)
	if absf(to.x.y) + absf(to.y.x) > 0.01: # seen from a corner, its edges are no rows and columns
		return {}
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
