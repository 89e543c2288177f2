extends RefCounted
## What the levels are like that the game shows, and how high the player jumps in them.

const PLACES := preload("places.gd")
## How long a level has to put its things in place.
const SETTLED := 30
## Frames in which nothing that stands moves up or down.
const STILL := 10
## A game may take a press so many frames before the jump that it makes of it.
const BUFFERED := 10
## So deep, in pixels, the ground is looked for above a thing.
const DEEPEST := 400
## What is so few pixels over something stands on it.
const NEAR := 3.0

var facts: Array[Dictionary] = []
## The highest jump that was held to its top, in pixels; 0 when there was none.
var rise := 0.0
var level: Node
var seen_at := 0
## The jump that the player is in: where it began, and the press that holds it.
var floor_y := 0.0
var press := {}
## How far over its ground each thing was a moment before the level is measured.
var gaps := {}
var drawn_parts := {}


func watch(run: Node) -> void:
	var player := run.get_tree().get_first_node_in_group("player") as Node2D
	var start := run.get_tree().get_first_node_in_group("player_start")
	if start and level_of(start) != level:
		level = level_of(start)
		seen_at = run.frame
		facts.append({"key": str(level.get_meta("id", level.name)), "t": run.time()}.merged(ground_at(player)))
	if not is_instance_valid(level):
		return
	if run.frame == seen_at + SETTLED - STILL and is_platformer():
		gaps = gaps_under(things())
		run.last_tick = 0 # this frame is ours
	if run.frame == seen_at + SETTLED:
		facts.back().merge(measure(run))
		run.last_tick = 0
	if not has_rested(run) and "camera" in facts.back():
		facts.back().camera.still = false
	if player is CharacterBody2D and is_platformer():
		watch_jump(run, player)


## Whether the camera is where it was when the level began: it gets there with the first pictures.
func has_rested(run: Node) -> bool:
	return run.camera.moved_at <= seen_at + 2


## The node that knows its size, or what holds the player's start.
static func level_of(start: Node) -> Node:
	var node := start
	while node:
		if not node is Control and "size" in node and node.size is Vector2:
			return node
		node = node.get_parent()
	return start.get_parent()


static func is_platformer() -> bool:
	return scale_of_game().get("MOVE_MODE") == &"platformer"


## Cells whose solid part reaches into the player's body where it is put.
func ground_at(player: Node2D) -> Dictionary:
	var body := body_of(player)
	if not body:
		return {}
	var own := body.shape.get_rect()
	var query := PhysicsShapeQueryParameters2D.new()
	query.shape = body.shape
	query.transform = body.global_transform.scaled_local((own.size - Vector2(4, 4)).max(Vector2.ONE) / own.size)
	if player is CollisionObject2D:
		query.collision_mask = player.collision_mask
		query.exclude = [player.get_rid()]
	var rect := (body.global_transform * own).grow(-2)
	var layers := {}
	var inside := 0
	for hit in player.get_world_2d().direct_space_state.intersect_shape(query):
		if hit.collider is TileMapLayer:
			layers[hit.collider] = true
		elif is_ground(hit.collider) and not player.is_ancestor_of(hit.collider):
			var ground: StaticBody2D = hit.collider
			var part := ground.shape_find_owner(hit.shape)
			if not ground.is_shape_owner_one_way_collision_enabled(part):
				var solid := ground.shape_owner_get_transform(part) * ground.shape_owner_get_shape(part, 0).get_rect()
				inside += cells_in((ground.global_transform * solid).intersection(rect))
	for layer: TileMapLayer in layers:
		var first := layer.local_to_map(layer.to_local(rect.position))
		var last := layer.local_to_map(layer.to_local(rect.end))
		for x in range(first.x, last.x + 1):
			for y in range(first.y, last.y + 1):
				inside += int(is_solid(layer, Vector2i(x, y), rect))
	return {"spawn": {"inside": inside, "at": player.global_position}}


## What everybody stands on: not a chest or a door, which are things of their own.
static func is_ground(node: Object) -> bool:
	return node is TileMapLayer or (node is StaticBody2D and not preload("pieces.gd").thing_of(node))


static func cells_in(rect: Rect2) -> int:
	var tile := tile_size()
	var cells := (rect.end / tile).ceil() - (rect.position / tile).floor()
	return maxi(1, int(cells.x * cells.y))


## The game's own, where its levels have no tile layers.
static func tile_size() -> float:
	return scale_of_game().get("TILE", 64)


static func scale_of_game() -> Dictionary:
	if not ResourceLoader.exists("res://plumora/scale.gd"):
		return {}
	return load("res://plumora/scale.gd").get_script_constant_map()


static func body_of(node: Node) -> CollisionShape2D:
	var shapes := node.find_children("*", "CollisionShape2D", false, false) if node else []
	return shapes[0] if shapes and shapes[0].shape else null


## A slab, a slope or the foot of a wall fills only a part of its cell.
static func is_solid(layer: TileMapLayer, cell: Vector2i, body: Rect2) -> bool:
	var tile := layer.get_cell_tile_data(cell)
	var corners := PackedVector2Array([body.position, Vector2(body.end.x, body.position.y), body.end, Vector2(body.position.x, body.end.y)])
	for physics in layer.tile_set.get_physics_layers_count() if tile else 0:
		for polygon in tile.get_collision_polygons_count(physics):
			var to := layer.global_transform.translated_local(layer.map_to_local(cell))
			var solid: PackedVector2Array = to * tile.get_collision_polygon_points(physics, polygon)
			if not tile.is_collision_polygon_one_way(physics, polygon) and Geometry2D.intersect_polygons(solid, corners):
				return true
	return false


func things() -> Array[Node]:
	return level.find_children("*", "Node2D", true, false).filter(
		func(node: Node) -> bool: return node.has_meta("object_key") and not node.is_in_group("player")
	)


func measure(run: Node) -> Dictionary:
	var told := {"tile": tile_size()}
	var layers := level.find_children("*", "TileMapLayer", true, false)
	if layers:
		told.tile = layers[0].tile_set.tile_size.x * layers[0].global_scale.x
	var placed := things()
	if "size" in level and level.size is Vector2 and level.size != Vector2.ZERO:
		var bounds := Rect2(level.global_position, level.size)
		told.bounds = bounds
		var outside := placed.filter(
			func(thing: Node2D) -> bool: return not bounds.grow(told.tile).has_point(thing.global_position)
		)
		var places := outside.map(func(thing: Node2D) -> Dictionary: return named(thing, {"at": thing.global_position}))
		told.placements = {"asked": placed.size(), "missing": 0, "outside": places.size(), "outside_list": places}
	var camera := level.get_viewport().get_camera_2d()
	if camera:
		var view := level.get_viewport().get_visible_rect().size / camera.zoom
		var frame := PLACES.frame_of(level.get_viewport())
		var open := open_part(run, frame)
		var first := (open.position - frame.position) * view / frame.size
		var last := (frame.end - open.end) * view / frame.size
		var shown := Rect2(run.camera.middle - view / 2 + first, view - first - last)
		var start := Vector2(camera.limit_left, camera.limit_top) + first
		var end := Vector2(camera.limit_right, camera.limit_bottom) - last
		told.camera = {"limits": [start.x, start.y, end.x, end.y], "view": shown.size}
		told.camera.still = has_rested(run) and "bounds" in told and Rect2(told.bounds).grow(1).encloses(shown)
	if is_platformer():
		told.grounding = []
		var now := gaps_under(placed)
		for thing: Node2D in now:
			if absf(now[thing] - gaps.get(thing, now[thing])) < 1: # or it hops, falls or rides
				told.grounding.append(named(thing, {"gap": now[thing]}))
	return told


## What panels along whole sides of the screen leave of it: there are some beside a tall playing field, and a bar over a room.
static func open_part(run: Node, frame: Rect2) -> Rect2:
	var on_screen := PLACES.visible_items(run.get_window(), run.harness).filter(
		func(item: CanvasItem) -> bool:
			var layer := item.get_canvas_layer_node()
			return layer and layer.layer > 0 and not layer.follow_viewport_enabled
	)
	var first := frame.position
	var last := frame.end
	for panel: Rect2 in run.screen.panels(on_screen, frame):
		for axis in 2:
			if panel.size[1 - axis] < frame.size[1 - axis] - NEAR:
				continue
			if panel.position[axis] < first[axis] + NEAR:
				first[axis] = maxf(first[axis], panel.end[axis])
			elif panel.end[axis] > last[axis] - NEAR:
				last[axis] = minf(last[axis], panel.position[axis])
	return Rect2(first, last - first)


func gaps_under(placed: Array[Node]) -> Dictionary:
	var told := {}
	for thing: Node2D in placed:
		var foot := foot_of(thing)
		var gap := gap_under(thing, foot) if foot.is_finite() else INF
		if is_finite(gap) and not (gap > NEAR and stands_on_another(thing, foot)):
			told[thing] = gap
	return told


## A vase on a table, a ship in the water: near the upper edge of what is under it. What hangs before a tall house still floats.
func stands_on_another(thing: Node2D, foot: Vector2) -> bool:
	for item: CanvasItem in level.find_children("*", "CanvasItem", true, false):
		if item == thing or thing.is_ancestor_of(item) or not item.is_visible_in_tree():
			continue
		var box := solid_part(item)
		var is_over := foot.x > box.position.x and foot.x < box.end.x
		if is_over and foot.y > box.position.y - NEAR and foot.y < box.position.y + tile_size() / 2:
			return true
	return false


## The box of what is drawn, or in the way, in the world; empty for what only groups others or waits for touches.
func solid_part(item: CanvasItem) -> Rect2:
	var texture := preload("pieces.gd").texture_of(item)
	var box := Rect2()
	if texture:
		var whole := preload("pieces.gd").own_rect(item, texture)
		var drawn := drawn_part(texture)
		box = Rect2(whole.position + whole.size * drawn.position, whole.size * drawn.size)
	elif item is ColorRect or item is TextureRect:
		box.size = item.size
	elif not item.get_parent() is Area2D:
		box = preload("pieces.gd").box_of(item)
	return item.get_global_transform() * box


static func named(thing: Node, more: Dictionary) -> Dictionary:
	return {"object": str(thing.get_meta("object_key")), "id": str(thing.get_meta("id", thing.name))}.merged(more)


## The lowest drawn pixel of a thing, in the world; infinite without any.
func foot_of(thing: Node2D) -> Vector2:
	for sprite: Node2D in [thing] + thing.find_children("*", "Node2D", true, false):
		var texture := preload("pieces.gd").texture_of(sprite)
		if texture and sprite.is_visible_in_tree():
			var rect := preload("pieces.gd").own_rect(sprite, texture)
			var bottom := rect.position.y + rect.size.y * drawn_part(texture).end.y
			return sprite.global_transform * Vector2(rect.get_center().x, bottom)
	return Vector2.INF


## From there down to the ground, below 0 when it is sunk into it; infinite without any.
static func gap_under(thing: Node2D, foot: Vector2) -> float:
	var space := thing.get_world_2d().direct_space_state
	var sunk := 0
	while sunk < DEEPEST and is_in_ground(space, foot - Vector2(0, sunk + 1)):
		sunk += 1
	if sunk > 0:
		return -sunk
	var ray := PhysicsRayQueryParameters2D.create(foot - Vector2(0, 1), foot + Vector2(0, 2000))
	for i in 8: # past what stands there itself
		var hit := space.intersect_ray(ray)
		if hit.is_empty():
			break
		if is_ground(hit.collider):
			return hit.position.y - foot.y
		ray.exclude += [hit.rid]
	return INF


## The rows of the ground are bodies of their own, or parts of one: only points tell where it ends.
static func is_in_ground(space: PhysicsDirectSpaceState2D, point: Vector2) -> bool:
	var query := PhysicsPointQueryParameters2D.new()
	query.position = point
	return space.intersect_point(query).any(func(hit: Dictionary) -> bool: return is_ground(hit.collider))


## The part of a picture in which something is drawn, as shares of it.
func drawn_part(texture: Texture2D) -> Rect2:
	if not texture in drawn_parts:
		var image := texture.get_image()
		var is_readable := image != null and not image.is_compressed()
		var used := Rect2(image.get_used_rect()) if is_readable else Rect2(0, 0, 1, 1)
		var size := Vector2(image.get_size()) if is_readable else Vector2.ONE
		drawn_parts[texture] = Rect2(used.position / size, used.size / size)
	return drawn_parts[texture]


## Whether the player is under the lower edge of the level that was measured last.
func has_fallen(player: Node2D) -> bool:
	if not player or not is_platformer() or facts.is_empty() or not "bounds" in facts.back():
		return false
	var bounds: Rect2 = facts.back().bounds
	var at := player.global_position
	return at.y > bounds.end.y and at.x > bounds.position.x and at.x < bounds.end.x


## Only a jump whose press is held until its top, with nothing above it, says how high the player can jump.
func watch_jump(run: Node, player: CharacterBody2D) -> void:
	if player.is_on_floor():
		floor_y = player.global_position.y
		press = {}
	elif player.is_on_ceiling():
		press = {"until": 0}
	elif press.is_empty() and player.velocity.y < 0:
		press = {"until": 0}
		for hold: Dictionary in run.hands.held: # which of them is the jump nobody knows: the first to end must last
			if run.frame - hold.since <= BUFFERED and (press.until == 0 or hold.until < press.until):
				press = hold.duplicate()
	elif player.velocity.y >= 0 and press.get("until", 0) > run.frame:
		rise = maxf(rise, floor_y - player.global_position.y)
		press = {"until": 0}
