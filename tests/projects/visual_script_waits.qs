# Graphs that wait for time, for frames and for a signal, while others do the same or are freed.
extends SceneTree

func _init():
	var tower = load(get_script().get_path().get_base_dir() + "/scenes/tower.tscn").instance()
	# The same one from a binary file.
	var path = "user://tower.scene"
	var scene = PackedScene.new()
	print(scene.pack(tower), " ", ResourceSaver.save(path, scene))
	var copy = ResourceLoader.load(path, "", true).instance()
	Directory.new().remove(path)
	tower.strokes = 1
	for node in [tower, copy]:
		root.add_child(node)
		print(node.ring(node.strokes).is_valid())
	var third = tower.duplicate()
	root.add_child(third)
	third.ring("nobody")
	yield(create_timer(0.2), "timeout")
	print("time has passed")
	Input.action_press("ui_accept")
	tower.get_node("Bell").pressed = true
	copy.get_node("Bell").pressed = true
	third.get_node("Bell").pressed = true
	third.free()
	for i in 3:
		yield(self, "idle_frame")
		print("frame")
	print(tower.strokes, " ", copy.strokes)

	print("a node that fails:")
	tower.strokes = "two"
	tower.ring("late")
	yield(create_timer(0.2), "timeout")
	tower.get_node("Bell").pressed = false
	print("a bell that is gone:")
	copy.ring("late")
	copy.get_node("Bell").free()
	yield(create_timer(0.2), "timeout")
	quit()
