extends CanvasLayer
## The game's name in the mouth of its cave, lit by a torch that follows the pointer.

signal pointed(at: Vector2)

const CAVE: PackedStringArray = [
	"################################",
	"################################",
	"##########..######...###########",
	"##########............##########",
	"########................########",
	".....................==.........",
	"................................",
	"................................",
	"#########.......................",
	"################################",
	"################################",
	"################################",
]
## Who waits there, and how many cells right of the middle.
const CAST := {"hero": -4.0, "cave_rat": 3.0, "chest": 4.5}
const FLOOR := 9
const CLOSE_UP := 2.0

var torch := Sprite2D.new()


func _ready() -> void:
	Audio.music("cave_music")
	var screen := Control.new()
	screen.theme = Look.theme()
	screen.set_anchors_and_offsets_preset(Control.PRESET_FULL_RECT)
	add_child(screen)
	var middle := Control.new()
	middle.set_anchors_preset(Control.PRESET_CENTER)
	screen.add_child(middle)
	middle.add_child(cave())
	middle.add_child(torch)
	light_torch()

	var menu := VBoxContainer.new()
	menu.set_anchors_and_offsets_preset(Control.PRESET_FULL_RECT)
	menu.anchor_bottom = 0.8 # the cast stands below
	menu.alignment = BoxContainer.ALIGNMENT_CENTER
	menu.add_theme_constant_override("separation", screen.theme.default_font_size)
	screen.add_child(menu)
	var heading := Label.new()
	heading.text = ProjectSettings.get_setting("application/config/name", "")
	heading.horizontal_alignment = HORIZONTAL_ALIGNMENT_CENTER
	heading.autowrap_mode = TextServer.AUTOWRAP_WORD
	heading.add_theme_font_size_override("font_size", screen.theme.default_font_size * 4)
	menu.add_child(heading)
	var start := button("Start", func() -> void: get_parent().go_to("cave"))
	menu.add_child(start)
	if not OS.has_feature("web"):
		menu.add_child(button("Quit", get_tree().quit))
	start.grab_focus()
	visibility_changed.connect(func() -> void: if visible: start.grab_focus(), CONNECT_DEFERRED)
	screen.modulate = Color.BLACK
	create_tween().tween_property(screen, "modulate", Color.WHITE, 0.5)

	var harness := get_node("/root/PlumoraHarness")
	harness.probe("player.hp", func() -> int: return Art.tuning.player_health.max_hp)
	harness.probe("title.size", start.get_theme_font_size.bind("font_size"))
	harness.probe("music.loops", func() -> bool: return Audio.track.stream.loop)
	harness.probe("ground.masks", ground_masks)
	var rules := ["coins > 5", "coins <= 5", "coins != 5"].map(func(rule: String) -> Dictionary: return {"if": rule})
	harness.probe("stands.still", func() -> bool: return get_tree().paused)
	harness.probe("rises", func() -> bool: return get_tree().get_first_node_in_group("player").velocity.y < 0)
	harness.probe("rules", func() -> Array: return rules.map(Dialogue.holds))


func _input(event: InputEvent) -> void:
	if event is InputEventMouse:
		pointed.emit(get_viewport().get_canvas_transform().affine_inverse() * event.position)


func button(text: String, act: Callable) -> Button:
	var made := Button.new()
	made.text = text
	made.set_meta("id", text.to_lower())
	made.custom_minimum_size.x = PlumoraScale.VIEWPORT.x / 6.0
	made.size_flags_horizontal = Control.SIZE_SHRINK_CENTER
	made.pressed.connect(act)
	return made


## The ground and the cast, with the middle of the picture at its origin.
func cave() -> Node2D:
	var picture := Node2D.new()
	picture.scale = Vector2.ONE * PlumoraScale.ZOOM * CLOSE_UP
	var rock := Level.new() # only its looks: nothing here is to be run into
	rock.rows = CAVE
	rock.position = Vector2(CAVE[0].length(), CAVE.size()) * PlumoraScale.TILE / -2
	rock.modulate = Color(0.45, 0.4, 0.55)
	if Art.objects[Level.GROUND].terrain:
		rock.lay_terrain(Art.objects[Level.GROUND].terrain)
	else:
		rock.lay_pictures("#", Level.GROUND)
	rock.lay_pictures("=", Level.PLATFORM)
	picture.add_child(rock)
	for key: String in CAST:
		if not key in Art.objects: # the user has taken it out of the game
			continue
		var who := Art.sprite(key)
		who.position = Vector2(CAST[key], FLOOR - CAVE.size() / 2.0) * PlumoraScale.TILE
		who.scale.x *= -signf(CAST[key]) # they look at each other
		picture.add_child(who)
	return picture


func light_torch() -> void:
	var glow := GradientTexture2D.new()
	glow.fill = GradientTexture2D.FILL_RADIAL
	glow.fill_from = Vector2(0.5, 0.5)
	glow.fill_to = Vector2(1, 0.5)
	glow.gradient = Gradient.new()
	glow.gradient.colors = [Color(1, 0.65, 0.3, 0.45), Color(1, 0.5, 0.2, 0)]
	torch.texture = glow
	torch.material = CanvasItemMaterial.new()
	torch.material.blend_mode = CanvasItemMaterial.BLEND_MODE_ADD
	torch.scale = Vector2.ONE * PlumoraScale.VIEWPORT.y / glow.get_height() * 1.4
	pointed.connect(func(at: Vector2) -> void: torch.position = at)
	flicker()


func flicker() -> void:
	var flame := create_tween()
	flame.tween_property(torch, "modulate:a", [0.8, 0.9, 1.0].pick_random(), 0.12)
	flame.finished.connect(flicker)


## How many tiles the ground can ask its sheet for, or -1 when the sheet lacks one.
func ground_masks() -> int:
	var cells: Dictionary = Art.read(Art.objects.rock.terrain.layout).cells
	var masks := {}
	var level := Level.new()
	for pattern in 256:
		var around := []
		for bit in 8:
			around.append("#" if pattern & (1 << bit) else ".")
		around.insert(4, "#")
		var grid := "".join(around)
		level.rows = [grid.substr(0, 3), grid.substr(3, 3), grid.substr(6, 3)]
		masks[str(level.mask(Vector2i(1, 1)))] = true
	level.free()
	return masks.size() if cells.has_all(masks.keys()) else -1
