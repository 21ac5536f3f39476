# Changing scenes, placeholders, and copies of instanced scenes.
extends SceneTree

class Shelf extends Node:
	func _init():
		add_child(Node.new())

func tell(title):
	print("-- ", title)

func begin_again():
	print("again: ", reload_current_scene())

func _init():
	var folder = get_script().get_path().get_base_dir()
	var path = folder + "/scenes/lamp.tscn"
	var lamp = load(path)
	tell("change")
	print(change_scene(path), " ", current_scene)
	yield(self, "idle_frame")
	yield(self, "idle_frame")
	print(current_scene.name, " ", current_scene.filename == path, " ", get_nodes_in_group("bulbs").size())
	current_scene.colors.append("blue")
	current_scene.get_node("Bulb").name = "Globe"
	tell("reload")
	current_scene.get_node("Globe").connect("tree_exiting", self, "begin_again")
	print(reload_current_scene())
	yield(self, "idle_frame")
	yield(self, "idle_frame")
	print(current_scene.get_child(0).name)

	tell("copy of an instance")
	current_scene.energy = 7
	var bulb = current_scene.get_node("Bulb")
	var moth = Node2D.new()
	moth.name = "Moth"
	bulb.add_child(moth)
	var copy = current_scene.duplicate()
	print(copy.name, " ", copy.energy, " ", copy.get_child_count(), " ", copy.has_node("Bulb/Moth"), " ", copy.get_node("Bulb").owner == copy)
	# The copy isn't drawn among what is in the original's canvas.
	print(copy.get_node("Bulb/Moth").get_groups())
	copy.name = "Copy"
	root.add_child(copy)
	copy.get_node("Bulb").name = "Ball"
	copy.free()
	# The scene's own nodes are found again by another name, and get theirs back; what was given to the scene later is left to whoever did so.
	bulb.name = "Candle"
	bulb.process_priority = 2
	bulb.add_to_group("hot")
	moth.owner = current_scene
	moth.add_child(Node.new())
	copy = current_scene.duplicate()
	var groups = copy.get_child(0).get_groups()
	groups.sort()
	print(copy.get_child(0).name, " ", copy.get_child(0).process_priority, " ", groups, " ", copy.get_child(0).get_child_count())
	copy.free()
	var hall = Node.new()
	var switch = Node.new()
	var inner = lamp.instance()
	var cupboard = Node.new()
	var shelf = Shelf.new()
	cupboard.add_child(shelf)
	shelf.owner = cupboard
	var rail = Path2D.new()
	rail.curve.resource_local_to_scene = true
	cupboard.add_child(rail)
	rail.owner = cupboard
	var cupboards = PackedScene.new()
	cupboards.pack(cupboard)
	cupboards.resource_path = folder + "/cupboard.tscn"
	cupboard.free()
	for node in [switch, inner, cupboards.instance()]:
		hall.add_child(node)
		node.owner = hall
	switch.name = "Switch"
	switch.connect("renamed", inner.get_node("Bulb"), "set_meta", ["on", true], CONNECT_PERSIST)
	var halls = PackedScene.new()
	halls.pack(hall)
	halls.resource_path = folder + "/hall.tscn"
	hall.free()
	hall = halls.instance()
	var inner_bulb = hall.get_node("Lamp/Bulb")
	inner_bulb.process_priority = 3
	inner_bulb.add_child(Node.new())
	shelf = hall.get_child(2).get_child(0)
	shelf.get_child(0).process_priority = 4
	shelf.add_child(Node.new())
	rail = hall.get_child(2).get_child(1)
	rail.curve.bake_interval = 7
	copy = hall.duplicate()
	var own_curve = copy.get_child(2).get_child(1).curve
	print(own_curve.bake_interval, " ", own_curve == rail.curve)
	print(copy.get_node("Lamp/Bulb").process_priority, " ", copy.get_node("Lamp/Bulb").get_child_count(), " ", copy.get_node("Lamp").get_child_count())
	shelf = copy.get_child(2).get_child(0)
	print(shelf.get_child_count(), " ", shelf.get_child(0).process_priority)
	for connection in copy.get_node("Switch").get_signal_connection_list("renamed"):
		print(copy.get_path_to(connection.target) if copy.is_a_parent_of(connection.target) else "another's")
	hall.free()
	copy.free()

	tell("placeholder")
	var room = Node.new()
	room.name = "Room"
	for word in ["First", "Second"]:
		var instance = lamp.instance()
		instance.name = word
		room.add_child(instance)
		instance.owner = room
	room.get_node("First").set_scene_instance_load_placeholder(true)
	room.get_node("First").energy = 9
	var packed = PackedScene.new()
	print(packed.pack(room), " ", packed.get_state().get_node_count())
	room.free()
	print(change_scene_to(packed))
	yield(self, "idle_frame")
	yield(self, "idle_frame")
	var first = current_scene.get_node("First")
	print(first.get_class(), " ", first.get_stored_values(true)[".order"])
	first.replace_by_instance()
	print(current_scene.get_child(0).name, " ", current_scene.get_child(0).energy)

	tell("nothing")
	print(change_scene_to(null), " ", change_scene(folder + "/missing.tscn"))
	yield(self, "idle_frame")
	yield(self, "idle_frame")
	print(current_scene)
	quit()
