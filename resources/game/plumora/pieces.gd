extends RefCounted
## The pictures that the game draws: which, where and in what order.

const PLACES := preload("places.gd")
const BLENDS := ["mix", "add", "sub", "mul", "premul"]

## Draws whatever has it in one colour, without light and without soft edges.
const FLAT := "shader_type canvas_item;
render_mode unshaded, blend_disabled;
uniform vec3 number;
void fragment() {
	if (COLOR.a < 0.5) discard;
	COLOR = vec4(number, 1.0);
}
"

## The items of the last list, by their numbers in the probe picture.
var numbered := {}
## And those that are no pieces but hide some.
var others: Array[CanvasItem] = []


func list(items: Array[CanvasItem], view: Rect2) -> Array[Dictionary]:
	numbered.clear()
	others.clear()
	var told: Array[Dictionary] = []
	var has_lights := items.any(func(item: CanvasItem) -> bool: return item is Light2D and item.enabled)
	for item in in_order(items):
		var texture := texture_of(item)
		if not texture:
			others.append(item)
			continue
		var piece := describe(item, texture, view)
		if not Rect2(piece.rect).intersects(view) and piece.role != "player":
			continue
		piece.order = told.size()
		piece.probe = told.size() + 1
		if has_lights:
			var shaped: Texture2D = texture.atlas if texture is AtlasTexture else texture
			piece.lit = shaped is CanvasTexture and shaped.normal_texture != null
		numbered[piece.probe] = item
		told.append(piece)
	note_layers(told)
	if not told.any(func(piece: Dictionary) -> bool: return piece.role == "player"):
		told.append_array(undrawn_player(items, told.size()))
	return told


## As they are drawn: by canvas layer, then by z index, then by the tree or by who stands lower. What is in a dialog comes over
## everything else, what is in a container where that is. Clicks go by the layer and the tree alone.
static func in_order(items: Array[CanvasItem], is_for_clicks := false) -> Array[CanvasItem]:
	var places := {}
	var outside := {} # by viewport
	for n in items.size():
		var item := items[n]
		var viewport := item.get_viewport()
		if not viewport in outside:
			var holder: Node = PLACES.holder_of(viewport)
			outside[viewport] = places.get(holder, [])
			if holder is Viewport:
				outside[viewport] = [1 << 30, holder.get_embedded_subwindows().find(viewport)]
		var plane := plane_of(item)
		places[item] = outside[viewport] + ([plane[0], n] if is_for_clicks else plane + [lowest(item), n])
	var sorted := items.duplicate()
	sorted.sort_custom(func(a: CanvasItem, b: CanvasItem) -> bool: return places[a] < places[b])
	return sorted


static func plane_of(item: CanvasItem) -> Array:
	var layer := item.get_canvas_layer_node()
	return [layer.layer if layer else 0, z_of(item)]


## What is meant to be in front of the player was put there. On the player's own plane only the tree decides who is.
func note_layers(told: Array[Dictionary]) -> void:
	var players := told.filter(func(piece: Dictionary) -> bool: return piece.role == "player")
	if players.is_empty():
		return
	var plane := plane_of(numbered[players[0].probe])
	for piece in told:
		if "object" in piece and not "layer" in piece and plane_of(numbered[piece.probe]) == plane:
			piece.layer = "objects"


static func z_of(item: CanvasItem) -> int:
	var above := item.get_parent() as CanvasItem
	return item.z_index + (z_of(above) if above and item.z_as_relative else 0)


## Where the thing stands that an item belongs to, in a scene that is sorted by that; 0 anywhere else.
static func lowest(item: CanvasItem) -> float:
	var above := item.get_parent() as CanvasItem
	if not above:
		return 0
	return item.global_position.y if above.y_sort_enabled and item is Node2D else lowest(above)


static func texture_of(item: CanvasItem) -> Texture2D:
	if item is Sprite2D:
		return item.texture
	if item is AnimatedSprite2D and item.sprite_frames and item.sprite_frames.has_animation(item.animation):
		return item.sprite_frames.get_frame_texture(item.animation, item.frame)
	return null


static func describe(item: Node2D, texture: Texture2D, view: Rect2) -> Dictionary:
	var to := PLACES.on_picture(item)
	var rect := (to * own_rect(item, texture)).abs()
	var region := region_of(item, texture)
	var piece := {
		"name": name_of(item, texture),
		"role": role_of(item, rect, view),
		"tex": file_of(texture),
		"rect": rect,
		"region": region,
		"turned": absf(to.x.y) > 0.01 or absf(to.y.x) > 0.01,
		"flip_h": item.flip_h != (to.x.x < 0),
		"flip_v": item.flip_v != (to.y.y < 0),
		"blend": blend_of(item),
	}
	var thing := thing_of(item)
	if thing:
		piece.object = str(thing.get_meta("object_key"))
		piece.id = str(thing.get_meta("id", thing.name))
		if thing.has_meta("layer"):
			piece.layer = str(thing.get_meta("layer"))
	return piece


## A node that was made without a name is known by its picture.
static func name_of(item: Node, texture: Texture2D) -> String:
	if not item.name.begins_with("@"):
		return item.name
	return "%s_%s" % [file_of(texture).get_file().get_basename(), item.name.get_slice("@", 2)]


static func own_rect(item: Node2D, texture: Texture2D) -> Rect2:
	if item is Sprite2D:
		return item.get_rect()
	var size := texture.get_size()
	return Rect2(item.offset - (size / 2 if item.centered else Vector2.ZERO), size)


## The part of the picture file that is drawn.
static func region_of(item: Node2D, texture: Texture2D) -> Rect2:
	var region := Rect2(Vector2.ZERO, texture.get_size())
	if item is Sprite2D:
		if item.region_enabled:
			region = item.region_rect
		region.size /= Vector2(item.hframes, item.vframes)
		region.position += Vector2(item.frame_coords) * region.size
	if texture is AtlasTexture:
		region.position += texture.region.position
	return region


## The picture file behind a texture: its light map and its atlas are only ways to it.
static func file_of(texture: Texture2D) -> String:
	if texture is AtlasTexture and texture.atlas:
		return file_of(texture.atlas)
	if texture is CanvasTexture and texture.diffuse_texture:
		return file_of(texture.diffuse_texture)
	return texture.resource_path


static func role_of(item: Node, rect: Rect2, view: Rect2) -> String:
	var node := item
	while node:
		if node.is_in_group("player"):
			return "player"
		if node.is_in_group("enemies"):
			return "enemy"
		if node is Parallax2D or node is ParallaxLayer or (node is CanvasLayer and node.layer < 0):
			return "backdrop"
		node = node.get_parent()
	return "backdrop" if rect.intersection(view).get_area() > 0.8 * view.get_area() else "object"


static func blend_of(item: CanvasItem) -> String:
	if item.material is CanvasItemMaterial:
		return BLENDS[item.material.blend_mode]
	return "shader" if item.material else "mix"


## The placed thing that a node belongs to.
static func thing_of(node: Node) -> Node:
	while node and not node.has_meta("object_key"):
		node = node.get_parent()
	return node


## The thing that a picture belongs to: what was placed, who moves, what can be touched, or the picture itself.
static func owner_of(item: Node) -> Node:
	var thing := thing_of(item) if item else null
	var node := item
	while node and not thing:
		if node is CollisionObject2D or node.is_in_group("player") or node.is_in_group("enemies"):
			thing = node
		node = node.get_parent()
	return thing if thing else item


## The box of a shape, for what has no picture.
static func box_of(item: CanvasItem) -> Rect2:
	if item is CollisionShape2D and item.shape:
		return item.shape.get_rect()
	var corners: PackedVector2Array = item.polygon if item is Polygon2D or item is CollisionPolygon2D else []
	var box := Rect2(corners[0], Vector2.ZERO) if corners else Rect2()
	for corner in corners:
		box = box.expand(corner)
	return box


## A player whom the game draws by itself is known by their body, wherever they are.
static func undrawn_player(items: Array[CanvasItem], order: int) -> Array[Dictionary]:
	for item in items:
		if item is CollisionShape2D and item.shape and item.get_parent().is_in_group("player"):
			var rect: Rect2 = PLACES.on_picture(item) * item.shape.get_rect()
			return [{"name": item.get_parent().name, "role": "player", "tex": "", "rect": rect.abs(), "order": order}]
	return []


## A picture in which each pixel is the number of the piece that shows there.
func picture_of_ids(run: Node) -> Image:
	var shader := Shader.new()
	shader.code = FLAT
	var before := {}
	var hidden: Array[CanvasItem] = []
	for number: int in numbered:
		before[numbered[number]] = numbered[number].material
		numbered[number].material = flat(shader, number)
	for item in others:
		if item is CanvasModulate:
			RenderingServer.canvas_set_modulate(item.get_canvas(), Color.WHITE)
		elif item is SubViewportContainer: # its world tells its own numbers
			before[item] = item.material
			item.material = null
		elif item is Control and item.material: # it colours what is below it
			RenderingServer.canvas_item_set_visible(item.get_canvas_item(), false) # unseen by the game
			hidden.append(item)
		else:
			before[item] = item.material
			item.material = flat(shader, 0xffffff)
	var clear := RenderingServer.get_default_clear_color()
	RenderingServer.set_default_clear_color(Color.BLACK)
	RenderingServer.force_draw(false)
	var image: Image = run.get_viewport().get_texture().get_image()
	RenderingServer.set_default_clear_color(clear)
	for item: CanvasItem in before:
		item.material = before[item]
	for item in hidden:
		RenderingServer.canvas_item_set_visible(item.get_canvas_item(), true)
	for item in others:
		if item is CanvasModulate:
			RenderingServer.canvas_set_modulate(item.get_canvas(), item.color)
	image.convert(Image.FORMAT_RGB8)
	return image


static func flat(shader: Shader, number: int) -> ShaderMaterial:
	var material := ShaderMaterial.new()
	material.shader = shader
	var parts := Vector3(number & 255, number >> 8 & 255, number >> 16 & 255)
	material.set_shader_parameter("number", parts / 255)
	return material
