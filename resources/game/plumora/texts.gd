extends RefCounted
## The text of a control: where it stands, and whether all of it can be read.

const PLACES := preload("places.gd")

## Where a text is in its label, by the engine's numbers for left, centre, right and fill, and the same downwards.
const ALIGNED := [0.0, 0.5, 1.0, 0.0]
## They join letters, or choose how one looks: no font has a picture of them.
const JOINERS := "\u200d\ufe0e\ufe0f"


static func text_of(item: CanvasItem) -> String:
	if item is RichTextLabel:
		return item.get_parsed_text().strip_edges()
	return item.text.strip_edges() if "text" in item else ""


## Where a label's text is: the label itself may be as wide as the screen.
static func text_rect(control: Control) -> Rect2:
	if control is RichTextLabel:
		return Rect2(Vector2.ZERO, Vector2(control.get_content_width(), control.get_content_height()).min(control.size))
	if not control is Label:
		return Rect2(Vector2.ZERO, control.size)
	var text := control.get_minimum_size()
	if wraps(control) or cuts_text(control):
		text = string_size(control)
	text = text.min(control.size)
	var aligned := Vector2(ALIGNED[control.horizontal_alignment], ALIGNED[control.vertical_alignment])
	return Rect2((control.size - text) * aligned, text)


## The part of a text that what holds it has room for: the panel, button or clipping control round it. Lists scroll, and what
## only groups others holds nothing.
static func held_part(control: Control) -> Rect2:
	var text := (PLACES.on_picture(control) * text_rect(control)).abs()
	var above := control.get_parent() as Control
	while above and not above is ScrollContainer and (control is Label or control is RichTextLabel):
		if above.clip_contents or above is Panel or above is PanelContainer or above is Button:
			var box := (PLACES.on_picture(above) * Rect2(Vector2.ZERO, above.size)).abs()
			var line: float = control.get_theme_font_size("font_size") * PLACES.on_picture(control).get_scale().y
			# A name may stand over its box, or on the box's edge.
			var is_held := box.has_area() and box.grow(1).has_point(text.position + Vector2(0, line / 2))
			var room := box.grow_individual(2, line / 2, 2, line / 2)
			return text if not is_held or room.encloses(text) else text.intersection(box)
		above = above.get_parent() as Control
	return text


## The letters of a text that its font can't write: the player sees boxes. A desktop would borrow them from the system.
static func missing_letters(control: Control, text: String) -> String:
	var font := font_of(control)
	var missing := ""
	for letter in text:
		if letter.unicode_at(0) >= 32 and not letter in JOINERS and not letter in missing and not font.has_char(letter.unicode_at(0)):
			missing += letter
	return missing


static func font_of(control: Control) -> Font:
	var own: LabelSettings = control.label_settings if control is Label else null
	return own.font if own and own.font else control.get_theme_font("normal_font" if control is RichTextLabel else "font")


static func cuts_text(control: Control) -> bool:
	if "text_overrun_behavior" in control and control.text_overrun_behavior != TextServer.OVERRUN_NO_TRIMMING:
		return true
	return "clip_text" in control and control.clip_text


static func wraps(control: Control) -> bool:
	return "autowrap_mode" in control and control.autowrap_mode != TextServer.AUTOWRAP_OFF


## The size of all of a control's text.
static func string_size(control: Control) -> Vector2:
	var own: LabelSettings = control.label_settings if control is Label else null
	var font_size := own.font_size if own else control.get_theme_font_size("font_size")
	var width := control.size.x if wraps(control) else -1.0
	return font_of(control).get_multiline_string_size(control.text, HORIZONTAL_ALIGNMENT_LEFT, width, font_size)


## The size that a control's text needs when the control cuts it off, or nothing.
static func needed_size(control: Control) -> Vector2:
	if control is RichTextLabel:
		var cuts: bool = not control.scroll_active and not control.fit_content
		return Vector2(control.size.x, control.get_content_height()) if cuts else Vector2.ZERO
	if not cuts_text(control) or not "text" in control:
		return Vector2.ZERO
	return string_size(control) + Vector2(0.0 if wraps(control) else control.get_minimum_size().x, 0) # which is the border, where text is cut
