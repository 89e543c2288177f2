extends RefCounted
## What the camera does, so that nobody judges a picture that is on its way to another.

## The middle of what it shows, in the world, and how far from it the player is.
var middle := Vector2.INF
var distance := 0.0
## The frame in which it moved last.
var moved_at := 0
## It moves, and gets nearer to the player: into the next room, say.
var is_coming := false


func watch(run: Node, player: Node2D) -> void:
	var viewport: Viewport = player.get_viewport() if player else run.get_viewport()
	var camera := viewport.get_camera_2d()
	var now := viewport.get_canvas_transform().affine_inverse() * (viewport.get_visible_rect().size / 2)
	if camera:
		now -= camera.offset # it shakes, and stays where it is
	var has_moved := now.distance_to(middle) > 0.5
	var left := player.global_position.distance_to(now) if player else 0.0
	is_coming = has_moved and left < distance - 0.5
	if has_moved:
		moved_at = run.frame
	middle = now
	distance = left
