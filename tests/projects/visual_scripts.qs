# Scripts that were drawn, on the nodes of an ordinary scene.
extends SceneTree

func _init():
	var house = load(get_script().get_path().get_base_dir() + "/scenes/door.tscn").instance()
	root.add_child(house)
	var front = house.get_node("Front")
	var back = house.get_node("Back")
	print("locked: ", front.is_locked, " ", back.is_locked, ", processing: ", back.is_processing())
	for name in ["open", "is_open"]:
		for method in back.get_method_list():
			if method.name == name:
				print(name, ": ", method.args.size(), " arguments, flags ", method.flags)
	print("a ring of nodes ends with an error:")
	front.emit_signal("opened", 90)
	_open_from_text(front)
	print("an angle is a number:")
	front.emit_signal("opened", "wide")
	print("a running graph stays as it is:")
	back.get_script().remove_function("open")

	# As a file of its own, and on an object that is no node.
	var path = "user://door.qvs"
	var script = back.get_script().duplicate()
	script.set_instance_base_type("Reference")
	print(ResourceSaver.save(path, script))
	var door = Reference.new()
	door.set_script(ResourceLoader.load(path, "", true))
	Directory.new().remove(path)
	print(door.is_locked, " ", door.has_method("open"), " ", door.get_script().get_instance_base_type())
	house.free()

	# The same game, drawn and written.
	var game = load(get_script().get_path().get_base_dir() + "/scenes/hunt.tscn").instance()
	root.add_child(game)
	for player in game.get_children():
		print(player.name)
		player.connect("fallen", self, "_on_fallen")
		for animals in [["wolf", "mouse", "bear"], ["bear", "bear", "wolf"]]:
			print(player.hunt(animals))
	game.free()
	quit()

func _open_from_text(door):
	door.open(90)
	print("not reached")

func _on_fallen(by):
	print("fallen by a ", by)
