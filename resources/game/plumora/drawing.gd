extends RefCounted
## Nothing is drawn that nobody looks at, but for what lives by being drawn: particles of the graphics card's, shaders with a
## clock, and what sleeps until it is seen.

## Long before a picture every sixth frame will do. More time than that the engine doesn't take at once.
const APART := 6
const FPS := 60.0
## Some particles live for minutes.
const LONGEST := 20.0

## Whether a shader tells the time, by the shader.
var tells_time := {}
## What the last look through the whole scene gave, the frame in which that was, and how many nodes there were.
var last_needed := -1
var looked_at := -1 << 30
var nodes := 0


## To be called in each frame, with the frames until the next picture. Whether it drew.
func keep_alive(run: Node, until_picture: int) -> bool:
	var is_near := until_picture <= FPS
	if not is_near and run.frame % APART != 0:
		return false
	if until_picture > lately_needed(run, is_near):
		return false
	RenderingServer.force_draw(false, (1 if is_near else APART) / FPS)
	return true


## Draws for whoever in the game waits for a frame to be drawn: to save its picture, or to make a texture of it.
static func serve_waiting() -> void:
	if not RenderingServer.frame_post_draw.get_connections().is_empty():
		RenderingServer.force_draw(false, 1 / FPS)


## The same where nobody knows when the next picture comes.
func keep_some_alive(run: Node) -> void:
	if run.frame % APART == 0 and lately_needed(run, true) >= 0:
		RenderingServer.force_draw(false, APART / FPS)


## The same as `frames_needed`, without a look through the whole scene each time: what is there is only shown or hidden, and that
## is asked for once a second, and more often while a picture is near.
func lately_needed(run: Node, is_near: bool) -> int:
	var since: int = run.frame - looked_at
	var count: int = run.get_tree().get_node_count()
	if count != nodes or since >= (APART if is_near else int(FPS)):
		last_needed = frames_needed(run.get_window())
		looked_at = run.frame
		nodes = count
	return last_needed


## For how many frames before a picture the game has to be drawn; -1 when it's the same without.
func frames_needed(window: Window) -> int:
	if not window.find_children("*", "VisibleOnScreenNotifier2D", true, false).is_empty():
		return 1 << 30
	var needed := -1
	for particles: GPUParticles2D in window.find_children("*", "GPUParticles2D", true, false):
		if particles.is_visible_in_tree():
			needed = maxi(needed, ceili(clampf(particles.lifetime / maxf(particles.speed_scale, 0.01), 1, LONGEST) * FPS))
	return needed if needed >= 0 or not has_clock(window) else int(FPS)


func has_clock(window: Window) -> bool:
	for item: CanvasItem in window.find_children("*", "CanvasItem", true, false):
		var material := item.material as ShaderMaterial
		if material and material.shader and item.is_visible_in_tree():
			if not material.shader in tells_time:
				tells_time[material.shader] = RegEx.create_from_string("\\bTIME\\b").search(material.shader.code) != null
			if tells_time[material.shader]:
				return true
	return false
