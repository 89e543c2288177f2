extends CanvasLayer

signal pointed(at: Vector2)


func _ready() -> void:
	Audio.music("cave_music")
	var backdrop := ColorRect.new()
	backdrop.set_anchors_and_offsets_preset(Control.PRESET_FULL_RECT)
	add_child(backdrop)
	pointed.connect(func(at: Vector2) -> void: backdrop.color.h = [at.x, at.y].pick_random())
	create_tween().tween_property(backdrop, "color", Color.BLACK, 0.3)

	var start := Button.new()
	start.theme = Look.theme()
	start.text = "Start"
	start.pressed.connect(func() -> void: get_parent().go_to("cave"))
	add_child(start)
	start.grab_focus()
	var harness := get_node("/root/PlumoraHarness")
	harness.probe("player.hp", func() -> int: return Art.tuning.player_health.max_hp)
	harness.probe("title.size", start.get_theme_font_size.bind("font_size"))
	harness.probe("music.loops", func() -> bool: return Audio.track.stream.loop)
	harness.probe("ground.masks", ground_masks)
	var rules := ["coins > 5", "coins <= 5", "coins != 5"].map(func(rule: String) -> Dictionary: return {"if": rule})
	harness.probe("rules", func() -> Array: return rules.map(Dialogue.holds))


func _input(event: InputEvent) -> void:
	if event is InputEventMouse:
		pointed.emit(get_viewport().get_canvas_transform().affine_inverse() * event.position)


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
