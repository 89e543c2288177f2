extends RefCounted
## What a control is for a player, and what they would call it.


static func kind_of(control: Control) -> String:
	if control is BaseButton:
		return "button"
	if control is LineEdit or control is TextEdit or control is Slider or control is ItemList or control is Tree:
		return "field"
	if control is Label or control is RichTextLabel:
		return "text"
	if control.mouse_filter != Control.MOUSE_FILTER_IGNORE:
		var is_made_for_it := func(method: StringName) -> bool: return control.get_script() and control.has_method(method)
		if control.gui_input.has_connections() or [&"_gui_input", &"_get_drag_data", &"_can_drop_data"].any(is_made_for_it):
			return "area"
	return "picture" if control is TextureRect else ""


## What the player would call it: its text, or for a field what an empty one says, or the words beside it.
static func name_of(control: Control) -> String:
	var text: String = preload("texts.gd").text_of(control)
	if kind_of(control) != "field":
		return text.left(60) if text else called(control)
	var placeholder: String = control.placeholder_text if "placeholder_text" in control else ""
	for words: String in [placeholder, words_beside(control)]:
		if words:
			return words.left(60)
	if control.name.begins_with("@") and not control.has_meta("id"):
		return text.left(60) if text else control.get_class()
	return called(control)


## The nearest text to the left of a field, or above it.
static func words_beside(control: Control) -> String:
	var own := control.get_global_rect()
	var nearest := 2 * maxf(own.size.y, 24.0)
	var words := ""
	for other in control.get_parent().get_children():
		if other is Label and other.is_visible_in_tree():
			var rect: Rect2 = other.get_global_rect()
			var is_left: bool = rect.get_center().x < own.position.x and rect.end.y > own.position.y and rect.position.y < own.end.y
			var is_above: bool = rect.get_center().y < own.position.y and rect.end.x > own.position.x and rect.position.x < own.end.x
			var apart := own.position.x - rect.end.x if is_left else own.position.y - rect.end.y
			if (is_left or is_above) and apart < nearest:
				nearest = apart
				words = other.text.strip_edges()
	return words


## A node that was made without a name has another at every start, so the game's own id for it comes first.
static func called(node: Node) -> String:
	return str(node.get_meta("id", node.name))


## What can be chosen in a list, with its place there: the list draws it without controls of its own.
static func rows_of(control: Control) -> Array[Dictionary]:
	var rows: Array[Dictionary] = []
	var popup := control.get_window() as PopupMenu
	if popup and control.get_class() == "Control" and control.get_parent() is ScrollContainer:
		return rows_of_menu(popup, control)
	if control is TabBar:
		for n: int in control.tab_count:
			rows.append({"name": control.get_tab_title(n), "rect": control.get_tab_rect(n), "is_off": control.is_tab_disabled(n)})
	elif control is ItemList:
		var scrolled := Vector2(0, control.get_v_scroll_bar().value)
		for n: int in control.item_count:
			var rect: Rect2 = control.get_item_rect(n)
			var is_off: bool = control.is_item_disabled(n) or not control.is_item_selectable(n)
			rows.append({"name": control.get_item_text(n), "rect": Rect2(rect.position - scrolled, rect.size), "is_off": is_off})
	return rows


## A menu doesn't say where its entries are: each is as high as its text or its picture, a line between them is its space alone.
static func rows_of_menu(popup: PopupMenu, drawn: Control) -> Array[Dictionary]:
	var rows: Array[Dictionary] = []
	var line := popup.get_theme_font("font").get_height(popup.get_theme_font_size("font_size"))
	var y := 0.0
	for n in popup.item_count:
		var icon := popup.get_item_icon(n)
		var is_line := popup.is_item_separator(n) and popup.get_item_text(n) == ""
		var height := maxf(0.0 if is_line else line, icon.get_height() if icon else 0.0) + popup.get_theme_constant("v_separation")
		var is_off := popup.is_item_disabled(n) or popup.is_item_separator(n)
		rows.append({"name": popup.get_item_text(n), "rect": Rect2(0, y, drawn.size.x, height), "is_off": is_off})
		y += height
	return rows
