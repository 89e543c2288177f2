extends Node2D
## Tells what the screen shows where the hero stands, and of the floor.

const SHOWN := {"ff0000": "hero", "0000ff": "tree"}
## Four cells of the floor, and what lies beside the level.
const FLOOR: Array[Vector2] = [Vector2(2.5, 6.5), Vector2(3.5, 6.5), Vector2(2.5, 7.5), Vector2(3.5, 7.5), Vector2(1, -0.1)]


func _ready() -> void:
	var harness := get_node("/root/PlumoraHarness")
	harness.probe("in.front", func() -> String: return SHOWN.get(colours([hero() + Vector2(0, -1.5)])[0], "floor"))
	harness.probe("hero.y", func() -> float: return hero().y)
	harness.probe("floor", colours.bind(FLOOR))


## In cells, as everything here.
func hero() -> Vector2:
	return get_tree().get_first_node_in_group("player").position / PlumoraScale.TILE


func colours(at: Array) -> Array:
	var screen := get_viewport().get_texture().get_image()
	var to := get_viewport().get_canvas_transform()
	return at.map(
		func(cell: Vector2) -> String: return screen.get_pixelv(Vector2i(to * (cell * PlumoraScale.TILE))).to_html(false)
	)
