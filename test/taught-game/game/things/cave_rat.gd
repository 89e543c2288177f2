extends Node2D
## It carries a sword, and a bow that isn't drawn yet.


func _ready() -> void:
	var sword := Held.create("sword")
	get_child(0).add_child(sword)
	get_child(0).add_child(Held.create("bow"))
	get_node("/root/PlumoraHarness").probe("sword.tip", tip.bind(sword))


## Where the sword ends, in px from the rat's feet.
func tip(sword: Held) -> Vector2:
	var grip: Dictionary = sword.item.grip
	return to_local(sword.to_global(Vector2(grip.tip_x - grip.x, grip.tip_y - grip.y))).round()
