extends Area2D
## It talks, and sells apples. Who buys one wins, and comes into a garden seen from above.

@onready var harness := get_node("/root/PlumoraHarness")


func _ready() -> void:
	var shape := CollisionShape2D.new()
	shape.shape = CircleShape2D.new()
	shape.shape.radius = PlumoraScale.TILE
	add_child(shape)
	collision_mask = 1 << 2 # the player
	body_entered.connect(talk, CONNECT_ONE_SHOT)


func talk(_player: Node2D) -> void:
	process_mode = PROCESS_MODE_ALWAYS # it hears what the player says
	Dialogue.ended.connect(end)
	Dialogue.start("mira")


func _unhandled_input(event: InputEvent) -> void:
	if event.is_action_pressed("ui_accept") or event.is_action_pressed("ui_select"):
		if Dialogue.choices:
			Dialogue.choose(0)
		else:
			Dialogue.next()


func end() -> void:
	Save.save()
	Save.values.apples = 100
	if Save.load_game() and Save.values.apples == 1:
		harness.event("won")
	Dialogue.apply("coins = 2")
	harness.probe("coins", func() -> int: return int(Save.values.coins))
	var gardener: CharacterBody2D = load("res://game/topdown_player.gd").new()
	add_sibling(gardener)
	harness.probe("gardener", gardener.get_position)
	harness.probe("gardener.view", gardener.get.bind("view"))
