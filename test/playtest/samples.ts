/** Games that are right as they are, and what others are made of. */
import type { Options } from "./games.ts";

export const arcade: Options = {
  name: "Bright arcade",
  camera: "side",
  rows: [...Array(12).fill(" "), "         c    r    ccc ", "  P     ###  ####  ", "#", "=", "="],
  things: { c: "crate", r: "rat" },
  tiles: ["grass", "tile"],
  sky: "#8fd3f5",
  player: "hero",
};
export const LAMP = `
var wall := Sprite2D.new()
wall.texture = picture(INSIDE)
wall.texture_repeat = CanvasItem.TEXTURE_REPEAT_ENABLED
wall.region_enabled = true
wall.region_rect = Rect2(Vector2.ZERO, size)
wall.centered = false
wall.z_index = -1
add_child(wall)
var dark := CanvasModulate.new()
dark.color = Color("#70789a")
add_child(dark)
var lamp := PointLight2D.new()
var glow := GradientTexture2D.new()
glow.fill = GradientTexture2D.FILL_RADIAL
glow.fill_from = Vector2(0.5, 0.5)
glow.fill_to = Vector2(1, 0.5)
glow.gradient = Gradient.new()
glow.gradient.colors = PackedColorArray([Color.WHITE, Color.TRANSPARENT])
lamp.texture = glow
lamp.texture_scale = 20
lamp.position.y = -60
player.add_child(lamp)`;
export const cave: Options = {
  ...arcade,
  name: "Dark cave",
  rows: ["#", "=", ...Array(10).fill(" "), "   P     c   r  ", "#", "=", "=", "="],
  tiles: ["stone", "stone"],
  sky: "#0c0e18",
  setUp: LAMP,
};
export const space: Options = {
  name: "Space shooter",
  camera: "top-down",
  rows: [
    ...Array(4).fill(" "),
    "    o      o  ",
    " ",
    "  o     o ",
    ...Array(3).fill(" "),
    "      P  ",
    ...Array(7).fill(" "),
  ],
  things: { o: "rock" },
  tiles: ["stone", "stone"],
  sky: "#000004",
  frame: "#05060c",
  player: "ship",
};
export const village: Options = {
  name: "Village",
  camera: "top-down",
  rows: ["=", "=", "=====t===t====", "=", "=====P=", "=====t=", "======c=", ...Array(11).fill("=")],
  things: { t: "tree", c: "crate" },
  tiles: ["stone", "meadow"],
  sky: "#7bab57",
  player: "hero",
};

/** Without an object's picture, or any level: what is drawn in white on black, or in ink on paper, is seen all the same. */
export const PONG = `
func _ready() -> void:
	RenderingServer.set_default_clear_color(Color.BLACK)
	var score := Label.new()
	score.text = "3   2"
	score.position = Vector2(580, 20)
	score.add_theme_font_size_override("font_size", 60)
	add_child(score)
func _draw() -> void:
	for place in [Rect2(40, 300, 14, 90), Rect2(1226, 200, 14, 90), Rect2(700, 400, 14, 14)]:
		draw_rect(place, Color.WHITE)
`;

/** They stick out below the screen, and come up when they are pointed at. */
export const HAND = `
func _ready() -> void:
	RenderingServer.set_default_clear_color(Color("#35533f"))
	for n in 5:
		var card := Panel.new()
		card.size = Vector2(140, 200)
		card.position = Vector2(240 + 160 * n, 610)
		card.mouse_entered.connect(func() -> void: create_tween().tween_property(card, "position:y", 500.0, 0.1))
		add_child(card)
		for words in ["Fireball", "Deals 5 damage"]:
			var label := Label.new()
			label.text = words
			label.position = Vector2(10, 10 if words == "Fireball" else 96)
			card.add_child(label)
`;

export const JUMP = [{ at: 1, action: "ui_accept", hold: 0.6 }];

/** Over the world and at its place on the screen: the node that is named there. */
export const onHud = (code: string) => `
var hud := CanvasLayer.new()
add_child(hud)
${code.trim()}`;
export const button = (x: number, more: string) =>
  onHud(`
var button := Button.new()
button.text = "Start the game"
button.position = Vector2(${x}, 20)
${more}
hud.add_child(button)`);
/** Three lives in a row that ends at the screen's right edge, wherever that is. */
export const LIVES = (left: string) =>
  onHud(`
for n in 3:
	var life := TextureRect.new()
	life.name = "Life%d" % n
	life.texture = picture("heart")
	hud.add_child(life)
	var place := func() -> void: life.position = Vector2(${left} - 70 * n, 10)
	place.call()
	get_viewport().size_changed.connect(place)`);

/** Hills all along a side view, whose picture ends so many pixels above the ground. */
export const HILLS = (gap: number) => `
var image := Image.create(700, 260, false, Image.FORMAT_RGB8)
image.fill(Color("#5f86a8"))
var painted := Sprite2D.new()
painted.texture = ImageTexture.create_from_image(image)
painted.centered = false
var hills := Parallax2D.new()
hills.name = "Hills"
hills.z_index = -2
hills.scroll_offset.y = ${342 - gap}
hills.repeat_size.x = 700
hills.repeat_times = 5
hills.add_child(painted)
add_child(hills)`;
