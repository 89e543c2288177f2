class_name PlumoraScale
extends RefCounted

const TILE := 43
const VIEWPORT := Vector2i(1280, 720)
const ZOOM := 1.0
const VIEW_CELLS := Vector2(29.767442, 16.744186)
const PLAYER_SIZE := Vector2(43.0, 108.0)
const JUMP_HEIGHT := 172.0
const JUMP_DISTANCE := 258.0
const RUN_SPEED := 344.0
const TIME_TO_APEX := 0.38
const GRAVITY := 2382.271468
const JUMP_VELOCITY := -905.263158
const MAX_DROP := 645.0
const MOVE_MODE := &"platformer"
const ABILITIES := []
const PROFILES := []


static func cells(n: float) -> float:
	return n * TILE
