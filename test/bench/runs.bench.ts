import { Games } from "../godot/games.ts";
import { median, type Report } from "./measure.ts";

/** A hundred things that move and bump into each other. */
const CROWD = `extends Node2D
func _ready() -> void:
	for i in 100:
		var body := RigidBody2D.new()
		var shape := CollisionShape2D.new()
		shape.shape = CircleShape2D.new()
		body.add_child(shape)
		body.gravity_scale = 0
		body.position = Vector2(randf() * 1280, randf() * 720)
		body.linear_velocity = Vector2.from_angle(randf() * TAU) * 200
		add_child(body)
`;

/** What the partner waits for when it tries a game, the stand-in's browser included. */
export async function bench(report: Report): Promise<void> {
  const games = await Games.open();
  try {
    const game = await games.make(CROWD);
    report("run.minute", await median(() => game.run({ seconds: 60 })), "ms");
    report("run.minute-with-pictures", await median(() => game.run({ seconds: 60, screenshots: [10, 30] })), "ms");
    report("run.check", await median(() => game.check()), "ms");
  } finally {
    await games.close();
  }
}
