extends RefCounted
## What a font of the game lacks is looked for in those that the studio has added for the game's texts, whatever the game's
## own code does. A font that lacks nothing stays alone: with others behind it, its lines could become taller.

const THEME := "res://data/theme.json"


## Gives back the fonts, which stay so while somebody keeps them.
static func complete() -> Array:
	var theme: Variant = JSON.parse_string(FileAccess.get_file_as_string(THEME)) if FileAccess.file_exists(THEME) else null
	if not theme is Dictionary:
		return []
	var letters: Array = theme.get("letters", []).filter(ResourceLoader.exists).map(func(path: String) -> Font: return load(path))
	var fonts := [ThemeDB.fallback_font]
	for use: String in ["body", "heading"]:
		var font: Variant = theme.get("ui", {}).get(use)
		if font and ResourceLoader.exists(font.file):
			fonts.append(load(font.file))
	for font: Font in fonts:
		var needs_more := letters.size() > 1 or not font.has_char("Я".unicode_at(0)) # the first has other alphabets
		if needs_more:
			font.fallbacks = Array(letters.filter(func(other: Font) -> bool: return other != font), TYPE_OBJECT, "Font", null)
	return fonts
