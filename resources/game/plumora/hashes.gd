extends RefCounted
## The state of the game in a few numbers: two runs are the same as long as these are.


static func mark_all(run: Node) -> void:
	run.harness.mark("HASH", {"t": run.time()}.merged(whole(run)))


## Without its controls, a game whose texts were changed is still the same.
static func whole(run: Node, has_controls := true) -> Dictionary:
	var nodes := nodes_of(run, has_controls)
	var state := []
	for key: String in run.harness.probes:
		state.append([key, str(run.harness.value(key))])
	var parts := {"nodes": hash(nodes.values()), "state": hash([state, run.harness.events]), "count": nodes.size()}
	return {"all": hash(parts.values())}.merged(parts)


static func mark_nodes(run: Node) -> void:
	run.harness.mark("HASH_NODES", {"t": run.time(), "nodes": nodes_of(run)})


static func nodes_of(run: Node, has_controls := true) -> Dictionary:
	var nodes := {}
	for child in run.get_tree().root.get_children():
		if child != run.harness:
			add(child, nodes, has_controls)
	return nodes


static func add(node: Node, nodes: Dictionary, has_controls: bool) -> void:
	var state := [node.get_class()]
	if node is Node2D:
		state.append(node.global_transform)
		state.append(node.visible)
	elif node is Control:
		state.append(node.get_global_rect())
		state.append(node.visible)
	for property: StringName in [&"velocity", &"linear_velocity", &"frame", &"text"]:
		if property in node:
			state.append(node.get(property))
	if has_controls or not node is Control:
		nodes[str(node.get_path())] = hash(str(state))
	for child in node.get_children():
		add(child, nodes, has_controls)
