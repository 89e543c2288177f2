extends Node
## Loads every script and scene of the game and says which can't be used. All at once: the game's own autoloads run as well,
## and may change the scene as soon as they have a turn.


func _ready() -> void:
	var failed: Array[String] = []
	look_into("res://", failed)
	print("PLUMORA_CHECK ", JSON.stringify({"failed": failed}))
	get_tree().quit()


## Not those of this folder: what an earlier studio left here is nobody's to mend.
func look_into(folder: String, failed: Array[String]) -> void:
	for file in ResourceLoader.list_directory(folder):
		var path := folder.path_join(file)
		if file.ends_with("/"):
			if path != "res://plumora/" and not file.begins_with(".") and not FileAccess.file_exists(path.path_join(".gdignore")):
				look_into(path, failed)
		elif file.get_extension() in ["gd", "tscn", "scn"]:
			print("PLUMORA_LOADING ", JSON.stringify({"path": path})) # the last one, should it hang
			if not is_sound(path):
				failed.append(path)


func is_sound(path: String) -> bool:
	var loaded := load(path)
	if loaded is Script: # a broken one is there all the same
		return loaded.can_instantiate() or loaded.is_abstract()
	for needed in ResourceLoader.get_dependencies(path): # a scene loads without them
		for part in needed.split("::"):
			if part.begins_with("res://") and not ResourceLoader.exists(part):
				return false
	return loaded is PackedScene and loaded.can_instantiate()
