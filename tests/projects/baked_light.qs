# Light that is baked: probes from the meshes around them, and lightmaps that follow what they light.
extends SceneTree

class Shelf extends Spatial:
	var meshes = []
	var victim
	func get_meshes():
		if is_instance_valid(victim):
			victim.free()
		return meshes

func block(parent, name, position):
	var node = MeshInstance.new()
	node.name = name
	node.mesh = CubeMesh.new()
	node.translation = position
	node.use_in_baked_light = true
	parent.add_child(node)
	return node

func tell(probe):
	var cells = probe.data.dynamic_data
	print("  ", cells[1], " levels, ", Vector3(cells[2], cells[3], cells[4]), ", ", cells[6], " full cells of ", probe.data.cell_size)

func _init():
	var level = Spatial.new()
	level.name = "level"
	root.add_child(level)

	print("probes")
	var probe = GIProbe.new()
	probe.extents = Vector3(2, 1, 1)
	probe.subdiv = GIProbe.SUBDIV_64
	probe.bake()
	print("  ", probe.data)
	level.add_child(probe)
	block(level, "block", Vector3(1, 0, 0))
	block(level, "far", Vector3(9, 0, 0))
	block(level, "hidden", Vector3()).hide()
	probe.bake()
	tell(probe)
	var data = probe.data
	var shelf = Shelf.new()
	shelf.meshes = [Transform(Basis(), Vector3(-1, 0, 0)), CubeMesh.new(), Transform(), "none", Transform()]
	level.add_child(shelf)
	# It comes after the shelf.
	shelf.victim = block(level, "victim", Vector3())
	probe.extents = Vector3(2, 0, 1)
	probe.bake()
	tell(probe)
	probe.energy = 2
	probe.dynamic_range = 8
	print("  ", probe.data == data, " ", data.energy, " ", data.dynamic_range)
	probe.subdiv = 4
	probe.debug_bake()
	print("  ", probe.subdiv, " ", probe.get_child(0).multimesh.instance_count)
	var copy = probe.duplicate()
	print("  ", copy.data != data, " ", copy.data.dynamic_data == data.dynamic_data)
	copy.free()

	print("lightmaps")
	var lightmap = BakedLightmap.new()
	level.add_child(lightmap)
	print("  ", lightmap.bake(), " ", lightmap.bake(null, "user://baked_light.lmbake"), " ", lightmap.light_data)
	lightmap.bounces = 17
	var light = BakedLightmapData.new()
	light.add_user("../block", ImageTexture.new(), -1, Rect2(0, 0, 1, 1), -1)
	light.add_user("../block", null, -1, Rect2(0, 0, 1, 1), -1)
	lightmap.light_data = light
	level.name = "renamed"
	print("  ", light.get_user_count(), " ", light.get_user_path(0))
	level.get_node("block").name = "brick"
	print("  ", light.get_user_path(0))
	light.resource_path = "res://shared.lmbake"
	level.get_node("brick").name = "stone"
	print("  ", light.get_user_path(0), " ", lightmap.light_data.get_user_path(0))
	lightmap.hide()
	lightmap.show()
	root.remove_child(level)
	root.add_child(level)
	for mode in [BakedLightmap.ENVIRONMENT_MODE_DISABLED, BakedLightmap.ENVIRONMENT_MODE_CUSTOM_COLOR]:
		lightmap.environment_mode = mode
		var shown = []
		for property in lightmap.get_property_list():
			if property.name.begins_with("environment_custom") and property.usage & PROPERTY_USAGE_EDITOR:
				shown.append(property.name)
		print("  ", shown)
	level.free()
	quit()
