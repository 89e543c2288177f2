extends Node2D
## It carries a sword, and a bow that isn't drawn yet, and bites whoever comes near.

const REACH := 3.0

var strike: Strike
var has_bitten := false

@onready var sprite: Node2D = get_child(0)
@onready var harness := get_node("/root/PlumoraHarness")


func _ready() -> void:
	var sword := Held.create("sword")
	sprite.add_child(sword)
	sprite.add_child(Held.create("bow"))
	strike = Strike.create(sprite, Rect2(Vector2.UP * PlumoraScale.TILE, Vector2(REACH, 1) * PlumoraScale.TILE), 1 << 2)
	strike.hit.connect(func(_hero: Node2D) -> void: harness.event("bitten"))
	add_child(strike)
	harness.probe("sword.tip", tip.bind(sword))
	harness.probe("rat.shows", func() -> String: return sprite.animation)


func _physics_process(_delta: float) -> void:
	Art.play(sprite, "idle")
	var hero: Node2D = get_tree().get_first_node_in_group("player")
	var way := (hero.position - position) / PlumoraScale.TILE
	if strike.time < 0 and way.x > 0 and way.length() < REACH and not has_bitten:
		has_bitten = true
		strike.start("bite")


## Where the sword ends, in px from the rat's feet.
func tip(sword: Held) -> Vector2:
	var grip: Dictionary = sword.item.grip
	return to_local(sword.to_global(Vector2(grip.tip_x - grip.x, grip.tip_y - grip.y))).round()
