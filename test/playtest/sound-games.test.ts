/*
 * Plays small Godot games from start to end and checks that the playtest keeps quiet where nothing
 * is wrong. A game is either a sample spread with a few options changed, its own GDScript going
 * into setUp beside names such as player and things, or a bare script with no level. The large
 * table goes through playAll group by group, and problemsIn must give an empty list for every game
 * in it. The later tests take one matter each: a rise that is no full jump, text that is cut off,
 * things that live by being drawn, and pictures taken while a camera moves. Their scripts stand
 * beside them as strings.
 */
import { join } from "node:path";
import sharp from "sharp";
import { expect, test } from "vitest";
import { type Options, type PlainGame, plainGame, smallGame } from "./games.ts";
import { opened, play, playAll, playsGames, problemsIn } from "./playground.ts";
import { arcade, button, cave, HAND, HILLS, LAMP, LIVES, onHud, PONG, space, village } from "./samples.ts";

playsGames();

/**
 * The level is the same as in arcade and only the preset differs. The name has to be replaced as
 * well, because it labels the game in the test's title and in its result.
 */
const pixel: Options = { ...arcade, name: "Pixel art", preset: "pixel-16" };
/** What games make themselves: shadows, a glow round the hero, a thing that hops, a sign, a start on half a block. */
const effects: Options = {
  ...arcade,
  name: "Effects of its own",
  setUp: `
var soft := GradientTexture2D.new()
soft.fill = GradientTexture2D.FILL_RADIAL
soft.fill_from = Vector2(0.5, 0.5)
soft.gradient = Gradient.new()
soft.gradient.colors = PackedColorArray([Color(0, 0, 0, 0.9), Color(0, 0, 0, 0.6)])
for thing in things.get_children():
	var shadow := Sprite2D.new()
	shadow.texture = soft
	shadow.scale.y = 0.3
	thing.add_child(shadow)
	thing.move_child(shadow, 0)
	if thing.get_meta("object_key") == "rat":
		var hop := create_tween().set_loops()
		hop.tween_property(thing, "position:y", thing.position.y - 40, 0.5)
		hop.tween_property(thing, "position:y", thing.position.y, 0.5)
var glow := Sprite2D.new()
glow.texture = soft
glow.scale = Vector2(15, 15)
glow.material = CanvasItemMaterial.new()
glow.material.blend_mode = 1
player.add_child(glow)
player.move_child(glow, 0)
var sign := Label.new()
sign.text = "To the mountains and to the sea"
sign.position = Vector2(1180, 300)
add_child(sign)
var slab := ground()
var low := PackedVector2Array([Vector2(-20, 0), Vector2(20, 0), Vector2(20, 20), Vector2(-20, 20)])
slab.tile_set.get_source(0).get_tile_data(Vector2i.ZERO, 0).set_collision_polygon_points(0, 0, low)
slab.set_cell(Vector2i(start.position / TILE) + Vector2i.UP, 0, Vector2i.ZERO)
slab.z_index = -1
add_child(slab)
player.position.y -= TILE / 2.0`,
};
/**
 * The range gives x = 200, 500 and 800, so there are three signs, each one unbroken line through
 * five points. At 4 pixels wide they leave nearly the whole picture as bare paper.
 */
const INK = `
func _ready() -> void:
	RenderingServer.set_default_clear_color(Color("#f7f4ea"))
	for x in range(200, 1100, 300):
		var stroke := Line2D.new()
		stroke.points = [Vector2(x, 500), Vector2(x + 60, 380), Vector2(x + 120, 500), Vector2(x, 420), Vector2(x + 120, 420)]
		stroke.default_color = Color("#22201c")
		stroke.width = 4
		add_child(stroke)
`;
/**
 * The doubled backslashes matter: TypeScript turns them into single ones, so GDScript gets its own
 * \n escapes and not real line breaks inside a quoted string. The repeat belongs to GDScript too
 * and runs in the game.
 */
const STORY = `
func _ready() -> void:
	RenderingServer.set_default_clear_color(Color.BLACK)
	var story := Label.new()
	story.text = "You stand in a cellar. In the corner is a barrel, and something in it breathes.\\n\\n".repeat(4)
	add_child(story)
`;

/**
 * The position is the label's top left corner, so at 560, 330 the words stand near the middle of a
 * 1280 by 720 screen. Everything else in the picture is one flat black.
 */
const CARD = `
func _ready() -> void:
	RenderingServer.set_default_clear_color(Color.BLACK)
	var card := Label.new()
	card.text = "Chapter 1"
	card.position = Vector2(560, 330)
	card.add_theme_font_size_override("font_size", 40)
	add_child(card)
`;

/** As light as its table, and as seen from any chair. */
const BALLS = `
func _ready() -> void:
	RenderingServer.set_default_clear_color(Color("#1a6b3a"))
func _draw() -> void:
	for n in 15:
		draw_circle(Vector2(800 + n / 4 * 30, 300 + n % 4 * 30), 14, Color.RED)
`;
/** They walk in from the side, each with what is left of their life. */
const WALKERS = `
func _ready() -> void:
	RenderingServer.set_default_clear_color(Color("#7bab57"))
	for n in 6:
		var walker := Node2D.new()
		walker.position = Vector2(100 * n - 60, 300)
		add_child(walker)
		var seen := Sprite2D.new()
		seen.texture = load("res://assets/crate.png")
		walker.add_child(seen)
		var life := ProgressBar.new()
		life.position = Vector2(-32, -60)
		life.size.x = 64
		walker.add_child(life)
		create_tween().tween_property(walker, "position:x", walker.position.x + 100, 3)
`;
/**
 * A grid of five by five, where n % 5 gives the column and the whole-number division n / 5 the
 * row. For n = 7 that is column 2, row 1, so the label stands at 620, 280 and reads 7 * 7 % 9 + 1
 * = 5. Each third n, from 0 to 24, gets an empty label, which leaves 9 blank cells and 16 digits.
 */
const DIGITS = `
func _ready() -> void:
	RenderingServer.set_default_clear_color(Color("#f7f4ea"))
	for n in 25:
		var digit := Label.new()
		digit.text = str(n * 7 % 9 + 1) if n % 3 else ""
		digit.position = Vector2(500 + n % 5 * 60, 220 + n / 5 * 60)
		digit.add_theme_color_override("font_color", Color("#22201c"))
		digit.add_theme_font_size_override("font_size", 28)
		add_child(digit)
`;
/**
 * The sheet and the menu are made here but not added to anything: whoever puts this text into a
 * setUp must add both, by these variable names. The sheet has to go in first, since later children
 * are drawn over earlier ones and it would otherwise cover the buttons. Its alpha of 0.95 lets a
 * twentieth of the world shine through.
 */
const MENU = `
var sheet := ColorRect.new()
sheet.color = Color(0, 0, 0, 0.95)
sheet.set_anchors_preset(Control.PRESET_FULL_RECT)
var menu := VBoxContainer.new()
menu.set_anchors_and_offsets_preset(Control.PRESET_CENTER)
for text in ["Play again", "Quit to the title"]:
	var button := Button.new()
	button.text = text
	menu.add_child(button)`;
/** A camera of its own in place of the hero's, over the middle of the level. */
const OWN_CAMERA = `
var camera: Camera2D = player.get_child(-1)
camera.reparent(self, false)
camera.position = Vector2(size.x / 2, size.y - 360)
player.position.x = size.x / 2
for side in ["left", "top", "right", "bottom"]:
	camera.set("limit_" + side, -10000000 if side in ["left", "top"] else 10000000)`;
/**
 * The numbers count on things holding its children in the order of the level's row. Read from the
 * left, arcade's row has a crate, the rat and three more crates, so 0 and 2 are crates and 1 would
 * be the rat. Moving a letter in that row changes what is picked here, and also what the game
 * using this text takes as child 3.
 */
const CRATES = `
var lower: Node2D = things.get_child(0)
var upper: Node2D = things.get_child(2)`;

/**
 * Each inner list becomes one test and one call of playAll. Options must follow the spread, or the
 * sample's own values win. The spread is shallow: things: { c: "ship" } replaces the whole map, so
 * r no longer stands for a rat. The lantern is made with LAMP.replace, which returns the text
 * unchanged when it finds nothing, so rewording the colour or "scale = 20" in LAMP would quietly
 * turn the lantern back into the big lamp. Entries with a script have no level at all.
 */
const SOUND_GAMES: (Options | PlainGame)[][] = [
  [
    arcade,
    cave,
    effects,
    { ...arcade, name: "A wall of blocks", tiles: ["blocks", "blocks"] },
    { ...arcade, name: "30 frames a second", setUp: "Engine.max_fps = 30" },
    { ...arcade, name: "A pause button in the corner", setUp: button(1100, "") },
    { ...arcade, name: "Lives in the corner", setUp: LIVES("get_viewport_rect().size.x - 70") },
    {
      ...arcade,
      name: "A menu at the end",
      setUp: onHud(`${MENU}
for part in [sheet, menu]: hud.add_child(part)
get_tree().paused = true`),
    },
    {
      ...arcade,
      name: "Lost, and the game runs on behind",
      setUp: onHud(`${MENU}
for part in [sheet, menu]: hud.add_child(part)`),
    },
    {
      ...arcade,
      name: "Lost, and a key begins again",
      setUp: onHud(`
var sheet := ColorRect.new()
sheet.color = Color(0, 0, 0, 0.9)
sheet.set_anchors_preset(Control.PRESET_FULL_RECT)
hud.add_child(sheet)
var over := Label.new()
over.text = "GAME OVER"
over.set_anchors_and_offsets_preset(Control.PRESET_CENTER)
hud.add_child(over)`),
    },
    {
      ...arcade,
      name: "A shop that slides in",
      setUp: onHud(`
var shop := VBoxContainer.new()
shop.position = Vector2(1280, 100)
hud.add_child(shop)
for part: Control in [Label.new(), Button.new()]:
	part.text = "A lantern for 20 coins"
	shop.add_child(part)
create_tween().tween_property(shop, "position:x", 900.0, 1).set_delay(1.2)`),
    },
    {
      ...arcade,
      name: "A hero aboard",
      things: { c: "ship" },
      setUp: `
var boat: Node2D = things.get_child(0)
things.move_child(boat, -1)
var seat := RemoteTransform2D.new()
player.add_child(seat)
seat.remote_path = boat.get_path()`,
    },
    { ...arcade, name: "Hills that end on the ground", setUp: HILLS(0) },
    { ...arcade, name: "A camera that stands still", setUp: OWN_CAMERA },
    {
      ...arcade,
      name: "A crate on a low table, and one in the water",
      setUp: `${CRATES}
lower.scale.y = 0.5
upper.position = lower.position - Vector2(0, TILE / 2.0)
var water := ColorRect.new()
water.color = Color("#3f7fbf")
water.position = Vector2(22, 13.4) * TILE
water.size = Vector2(6, 0.6) * TILE
add_child(water)
things.get_child(3).position = water.position + Vector2(2, 0.2) * TILE`,
    },
    {
      ...arcade,
      name: "A vignette over the whole screen",
      setUp: onHud(`
var edges := TextureRect.new()
var soft := GradientTexture2D.new()
soft.fill = GradientTexture2D.FILL_RADIAL
soft.fill_from = Vector2(0.5, 0.5)
soft.gradient = Gradient.new()
soft.gradient.colors = PackedColorArray([Color.TRANSPARENT, Color(0, 0, 0, 0.4)])
edges.texture = soft
edges.set_anchors_preset(Control.PRESET_FULL_RECT)
edges.mouse_filter = Control.MOUSE_FILTER_IGNORE
hud.add_child(edges)`),
    },
  ],
  [
    village,
    { ...village, name: "A paved yard", tiles: ["stone", "blocks"] },
    {
      ...village,
      name: "A floor laid of long pieces",
      setUp: `
get_child(0).hide()
for y in ROWS.size():
	var piece := Sprite2D.new()
	piece.texture = picture("blocks")
	piece.texture_repeat = CanvasItem.TEXTURE_REPEAT_ENABLED
	piece.region_enabled = true
	piece.region_rect = Rect2(0, 0, size.x, TILE)
	piece.centered = false
	piece.position.y = y * TILE
	piece.z_index = -1
	piece.name = "floor_%d" % y
	add_child(piece)`,
    },
    {
      ...village,
      name: "One screen, with names over heads at its edge",
      setUp: `
player.get_child(-1).free()
things.get_child(1).position.x = 1260
for words in ["Goblin warrior", "-12"]:
	var label := Label.new()
	label.text = words
	if words == "-12":
		add_child(label)
		label.position = Vector2(1268, 400)
		create_tween().tween_property(label, "position:y", 300.0, 3)
	else:
		things.get_child(1).add_child(label)`,
    },
    {
      ...village,
      name: "A dialog that asks",
      setUp: `
var dialog := ConfirmationDialog.new()
dialog.dialog_text = "Leave the village?"
add_child(dialog)
dialog.popup_centered()`,
    },
    {
      ...village,
      name: "A world in a container",
      setUp: `
var world := SubViewport.new()
for child in get_children():
	child.reparent(world, false)
var holder := SubViewportContainer.new()
holder.stretch = true
holder.set_anchors_preset(Control.PRESET_FULL_RECT)
holder.add_child(world)
var screen := CanvasLayer.new()
screen.add_child(holder)
add_child(screen)`,
    },
    {
      ...village,
      name: "A map in the corner, with a name at its edge",
      setUp: onHud(`
var holder := SubViewportContainer.new()
holder.size = Vector2(200, 150)
holder.stretch = true
hud.add_child(holder)
var map := SubViewport.new()
holder.add_child(map)
var label := Label.new()
label.text = "The old mill"
label.position = Vector2(170, 70)
map.add_child(label)`),
    },
    {
      ...village,
      name: "A screen that goes dark before the next room",
      setUp: onHud(`
var sheet := ColorRect.new()
sheet.set_anchors_preset(Control.PRESET_FULL_RECT)
sheet.color = Color(0, 0, 0, 0)
hud.add_child(sheet)
create_tween().tween_property(sheet, "color:a", 1.0, 0.5).set_delay(0.9)`),
    },
    { ...space, frame: undefined, name: "Space without a style frame" },
    {
      ...village,
      name: "A room under a bar, and beside one",
      setUp: onHud(`
size = Vector2(1100, 640)
for place in [Rect2(0, 0, 1280, 80), Rect2(1100, 0, 180, 720)]:
	var bar := ColorRect.new()
	bar.color = Color("#20242c")
	bar.position = place.position
	bar.size = place.size
	hud.add_child(bar)
var camera: Camera2D = player.get_child(-1)
camera.limit_top = -80
camera.limit_right = 1280
camera.limit_bottom = 640`),
    },
    { name: "A card between two chapters", script: CARD },
    { name: "Pong", script: PONG },
    { name: "Ink on paper", script: INK },
    { name: "A story told in words", script: STORY },
    { name: "Red balls on green cloth", script: BALLS },
    { name: "Bars over those who walk in", script: WALKERS },
  ],
  [
    {
      ...village,
      name: "A lantern at night",
      setUp: LAMP.replace("#70789a", "#2c3560").replace("scale = 20", "scale = 4"),
    },
    { name: "A hand of cards", script: HAND },
    { name: "Digits without lines", script: DIGITS },
  ],
  [pixel, { ...pixel, name: "Pixel blocks", tiles: ["blocks", "blocks"] }],
  [space, { ...space, name: "Space, paused", setUp: "get_tree().paused = true" }],
];

// The title's %s takes the first item of each pair, the joined names, and the callback gets the
// games as the second. Without as const the pair would be typed as a plain array of mixed items,
// and games would lose its type.
test.each(SOUND_GAMES.map((games) => [games.map(({ name }) => name).join(", "), games] as const))(
  "nothing is wrong with sound games: %s",
  async (_, games) => {
    // Results are matched to games by position alone, so this holds only while playAll answers in
    // the order it was given.
    const told = (await playAll(games)).map((playtest, n) => [games[n]?.name, problemsIn(playtest)]);
    // Comparing the whole list at once shows every game's name beside its problems when the test
    // fails, and a playtest too few or too many fails it as well.
    expect(told).toEqual(games.map(({ name }) => [name, []]));
  },
);

// Both cases make the player rise in a way that must not be taken for a full jump. In the first no
// jump key is pressed: while the player runs, a timer lifts it by 3 and sets its speed to -250,
// upwards as y grows downwards. In the second the key is down for just 0.05, and the added line
// halves the speed whenever the player rises without it, so -400 becomes -200 before gravity is
// added. The \n\t\t in it keeps the GDScript indentation even.
test.each<[what: string, inputs: object[], change: Partial<Options>]>([
  [
    "a knock upwards on the run",
    [{ at: 1, action: "ui_right", hold: 1.9 }],
    {
      setUp: `get_tree().create_timer(1.6).timeout.connect(func() -> void:
	player.position.y -= 3
	player.velocity.y = -250)`,
    },
  ],
  [
    "a jump that was let go",
    [
      { at: 1, action: "ui_accept", hold: 0.05 },
      { at: 1, action: "ui_right", hold: 1.9 },
    ],
    {
      broken: [
        "player.velocity.y += PlumoraScale.GRAVITY * delta",
        'player.velocity.y *= 1.0 if player.velocity.y > 0 or Input.is_action_pressed("ui_accept") else 0.5\n\t\tplayer.velocity.y += PlumoraScale.GRAVITY * delta',
      ],
    },
  ],
])("%s doesn't say how high the player can jump", async (_, inputs, change) => {
  // The change is spread last, so a case's setUp or broken pair is added to the plain arcade
  // level.
  const { facts } = await play(await smallGame({ ...arcade, ...change }), inputs, [], false);
  // The next check would also pass with no facts at all, since the optional chaining gives
  // undefined then too. This line rules that out.
  expect(facts).toBeDefined();
  expect(facts?.jump).toBeUndefined();
});

/** What a player can and can't read. */
const TEXTS = `
func _ready() -> void:
	RenderingServer.set_default_clear_color(Color("#8fd3f5"))
	var line := "The old miller says that nobody has crossed the bridge since the storm. "
	text(box(Panel.new(), 20, 300, 60), "It fits in here")
	text(box(Panel.new(), 100, 24, 14), "7", Vector2(6, -5)) # a badge: only its empty rows are outside
	text(box(Panel.new(), 150, 200, 60), "A name over its box", Vector2(0, -26))
	text(box(Control.new(), 240, 0, 0), "In a group without a size")
	text(box(ScrollContainer.new(), 280, 300, 60), line.repeat(9), Vector2.ZERO, 280)
	text(box(Panel.new(), 360, 300, 120), line, Vector2(10, 10), 280)
	text(box(Panel.new(), 500, 300, 60), "Runs out: " + line)
	var clip := box(Panel.new(), 580, 300, 50)
	clip.clip_contents = true
	text(clip, "Rows are missing: " + line.repeat(2), Vector2.ZERO, 300)
	var credits := box(Control.new(), 10, 300, 80)
	credits.position.x = 700
	credits.clip_contents = true
	var names := text(credits, "Written by Ann\\n".repeat(20), Vector2(0, 60))
	create_tween().tween_property(names, "position:y", -300.0, 20)
	var cut := text(box(Control.new(), 660, 0, 0), "Cut off by itself")
	cut.clip_text = true
	cut.size.x = 60
func box(made: Control, y: float, width: float, height: float) -> Control:
	made.position = Vector2(40, y)
	made.size = Vector2(width, height)
	add_child(made)
	return made
func text(holder: Control, told: String, at := Vector2(10, 10), width := 0.0) -> Label:
	var label := Label.new()
	label.position = at
	if width:
		label.autowrap_mode = TextServer.AUTOWRAP_WORD
		label.custom_minimum_size.x = width
	label.text = told
	holder.add_child(label)
	return label
`;

// Three labels in the script are really cut: one line too long for its panel, rows below a
// clipping box, and a label that clips itself at 60 pixels. The rest look similar but can be read:
// a badge whose empty rows stick out, a name above its box, a group of size zero, a long text that
// scrolls, a wrapped one, and credits that move up through a clipped window.
test("a text that doesn't fit what holds it is told, and no other", async () => {
  // The list must match in full, so a message about any other label fails. Figures that follow
  // from the layout are fixed: 290 is the 300 wide panel less the label's start at 10, 50 is the
  // clipping box's height, and 60 is the width set by hand. Those that hang on the font are left
  // as digits.
  expect(problemsIn(await play(plainGame("Texts", TEXTS), [], []))).toEqual([
    expect.stringMatching(/^"Runs out: .*" is drawn 290x\d+ but needs \d{3}x\d+: its text is cut off\.$/),
    expect.stringMatching(/^"Rows are missing: .*" is drawn \d{3}x50 but needs \d{3}x\d{3}: its text is cut off\.$/),
    expect.stringMatching(/^"Cut off by itself" is drawn 60x\d+ but needs 1\d\dx\d+: its text is cut off\.$/),
  ]);
});

/**
 * They live only by being drawn: magenta snow, a bat that sleeps until it is seen, water that turns green after half a second, a
 * blue map, and whoever waits for a drawn frame.
 */
const WEATHER = `
func _ready() -> void:
	var snow := GPUParticles2D.new()
	snow.lifetime = 3
	snow.process_material = ParticleProcessMaterial.new()
	snow.process_material.gravity = Vector3(0, 98, 0)
	snow.process_material.scale_min = 20
	snow.process_material.scale_max = 20
	snow.modulate = Color.MAGENTA
	snow.position = Vector2(640, 100)
	add_child(snow)
	var bat := VisibleOnScreenNotifier2D.new()
	bat.screen_entered.connect(func() -> void: print("the bat woke in frame ", Engine.get_process_frames()))
	add_child(bat)
	var water := ColorRect.new()
	water.position = Vector2(0, 600)
	water.size = Vector2(1280, 120)
	var shader := Shader.new()
	shader.code = "shader_type canvas_item; void fragment() { COLOR = vec4(0.0, step(0.5, TIME), 0.0, 1.0); }"
	water.material = ShaderMaterial.new()
	water.material.shader = shader
	add_child(water)
	var holder := SubViewportContainer.new()
	add_child(holder)
	var map := SubViewport.new()
	map.size = Vector2i(100, 90)
	holder.add_child(map)
	var sea := ColorRect.new()
	sea.color = Color.BLUE
	sea.size = map.size
	map.add_child(sea)
	await get_tree().create_timer(0.5).timeout
	await RenderingServer.frame_post_draw
	print("drawn in frame ", Engine.get_process_frames())
`;

test("particles, moving shaders and maps are in the pictures, and nobody sleeps through a run", async () => {
  const { run, drawn, shots } = await opened(plainGame("Weather", WEATHER), []);
  // This run's output is used twice, for the bat and again in the loop below, where a second run
  // without the extra arguments joins it.
  const { raw } = await run({ extraArgs: drawn });
  // If the line was never printed, the match is null, Number gives NaN, and NaN is not less than
  // 12, so a bat that sleeps on fails here too.
  expect(Number(/the bat woke in frame (\d+)/.exec(raw)?.[1])).toBeLessThan(12);
  // The script waits for frame_post_draw before it prints, so a run in which no frame is ever
  // drawn would hang there and print nothing. That is why the run without extra arguments is
  // checked as well.
  for (const played of [raw, (await run({})).raw]) {
    // The script first waits half a second, which is 30 frames at 60 a second, so the limit leaves
    // about ten for the start and for the drawn frame.
    expect(Number(/drawn in frame (\d+)/.exec(played)?.[1])).toBeLessThan(40);
  }
  // Counts the pixels of each exact colour from the row top down to the lower edge. The picture
  // has to be 1280 by 720, because sharp refuses to cut out an area that reaches beyond it.
  const pixels = async (picture: string, top: number) => {
    const below = sharp(join(shots, picture)).extract({ left: 0, top, width: 1280, height: 720 - top });
    const { data, info } = await below.removeAlpha().raw().toBuffer({ resolveWithObject: true });
    const colours = new Map<string, number>();
    for (let at = 0; at < data.length; at += info.channels) {
      // Joining the three bytes gives a key such as "255,0,255", which is the form the checks
      // below look up.
      const colour = data.subarray(at, at + 3).join();
      colours.set(colour, (colours.get(colour) ?? 0) + 1);
    }
    return colours;
  };
  const colours = await pixels("t1.0.png", 0);
  // A flake at scale 20 covers about 20 by 20 = 400 pixels, so more than 500 takes more than one
  // in sight.
  expect(colours.get("255,0,255")).toBeGreaterThan(500);
  // The shader's step gives 0 until TIME reaches 0.5 and 1 from then on, so after a second the
  // whole strip is pure green. The exact count also shows that nothing lies over it: by then the
  // first flakes have fallen 98 / 2 = 49 pixels, from 100 to 149, far above the water at 600.
  expect(colours.get("0,255,0")).toBe(1280 * 120);
  expect(colours.get("0,0,255")).toBe(100 * 90);
  // From its start at 100 a flake needs about 2.5 seconds to reach row 400, as 98 / 2 * 2.5 * 2.5
  // is roughly 306. It lives for 3, so there is a short while in which magenta can show down here.
  expect((await pixels("end.png", 400)).get("255,0,255")).toBeGreaterThan(100); // it fell for longer than a second
});

/** From one room into the next: the camera is there at once, or slides after the player. */
const ROOMS = `
var harness := get_node("/root/PlumoraHarness")
var camera: Camera2D = player.get_child(-1)
var rooms := create_tween().set_process_mode(Tween.TWEEN_PROCESS_PHYSICS)
rooms.tween_callback(func() -> void:
	player.position.x = 1500
	harness.event("second")).set_delay(0.6)
rooms.tween_callback(func() -> void:
	camera.reparent(self)
	player.position.x = 300
	harness.event("third")
	create_tween().tween_property(camera, "position:x", 300.0, 0.5)).set_delay(0.6)`;

test("a picture that is due as the player comes into another room waits for the camera", async () => {
  // The room's name must be the one ROOMS hands to harness.event. A timeout of 2 is enough for
  // both, as the delays of the two callbacks add up: the second room comes at 0.6 and the third at
  // 1.2.
  const wait = (room: string) => ({ do: "wait_until", expr: `seen('${room}')`, timeout: 2 });
  // The shot is asked for right after the player has jumped to x = 1500 with the camera as its
  // child. The steps then end on the third room, just as the camera, now detached, begins its
  // slide of half a second to x = 300.
  const steps = [wait("second"), { do: "shot", label: "second" }, wait("third")];
  const game = await smallGame({ ...arcade, setUp: ROOMS });
  // The list of inputs is empty, so it is the tween in ROOMS alone that takes the player from room
  // to room.
  const playtest = await play(game, [], ["--plumora-scenario=user://scenario.json"], true, { steps });
  // The order follows the clock: the second room at 0.6, the timed picture at 1.0, and the end
  // after the third room at 1.2.
  expect(playtest.screens.map(({ shot }) => shot)).toEqual(["second", "t1.0", "end"]);
  expect(problemsIn(playtest)).toEqual([]);
});
