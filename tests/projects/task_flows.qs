# Task flows in an ordinary scene: branches, gates, timers, keys, areas and animations, also when what they use is freed.
extends SceneTree

const PATH = "user://task_flows.tscn"
var flow_builder = load(get_script().get_path().get_base_dir() + "/scenes/flow_builder.qs")

func add_child_of(parent, child, name):
	child.name = name
	parent.add_child(child)
	child.owner = parent if parent.owner == null else parent.owner
	return child

func draw_branches():
	var builder = flow_builder.new()
	var entry = builder.begin("run")
	var split = builder.lead(entry, 0, builder.task("SplitTask", [], 4))
	builder.say(split, ["first branch"])
	var timer = builder.lead(split, 1, builder.task("Timer", [0.05, false]))
	builder.say(timer, ["time is over"])
	builder.say(builder.lead(split, 2, builder.task("FlowControl", [true, true])), ["only once"])
	var all = builder.lead(split, 3, builder.task("CombineTask", [true, false, true], 3))
	builder.say(all, ["all", "not all"])

	# Puts everything back to where it was when the first branch began.
	entry = builder.begin("undo")
	var again = builder.lead(entry, 0, builder.task("InitPartial", [null, 0]))
	var itself = QNRVisualScriptPreload.new()
	itself.resource = builder.graph.get_node("run", split)
	builder.graph.data_connect("undo", builder.add(itself), 0, again, 0)

	entry = builder.begin("leave", 1)
	var change = builder.lead(entry, 0, builder.task("ChangeScene"))
	builder.graph.data_connect("leave", entry, 0, change, 0)
	builder.say(change, ["on the way", "still here"])

	entry = builder.begin("reset")
	builder.lead(entry, 0, builder.task("ResetScene"))
	return builder.graph

func draw_watch():
	var builder = flow_builder.new()
	var split = builder.lead(builder.begin("_process", 1), 0, builder.task("SplitTask", [], 2))
	var area = builder.lead(split, 0, builder.task("AreaTrigger", [null, NodePath("../Walker")], NodePath("Hall")))
	builder.say(area, ["entered", "left"])
	var keys = builder.lead(split, 1, builder.task("Keyboard", ["Shift+A"]))
	builder.say(keys, ["pressed", null, "released"])
	return builder.graph

func draw_play():
	var builder = flow_builder.new()
	var entry = builder.begin("play", 1)
	var node = QNRVisualScriptCustomNodeAnimPlayer.new()
	node.AnimPlayerNode = NodePath("Clips")
	var play = builder.lead(entry, 0, builder.add(node, ["walk", false, 1]))
	builder.say(play, ["clip begins", "clip ends"])
	return builder.graph

func build():
	var scene = Spatial.new()
	scene.name = "World"
	var hall = add_child_of(scene, Area.new(), "Hall")
	var shape = add_child_of(hall, CollisionShape.new(), "Shape")
	shape.shape = BoxShape.new()
	var walker = add_child_of(scene, MeshInstance.new(), "Walker")
	walker.mesh = CubeMesh.new()
	walker.translation.x = 10
	var clips = add_child_of(scene, AnimationPlayer.new(), "Clips")
	var clip = Animation.new()
	clip.length = 0.1
	clips.add_animation("walk", clip)
	add_child_of(scene, Node.new(), "Branches").set_script(draw_branches())
	add_child_of(scene, Node.new(), "Watch").set_script(draw_watch())
	add_child_of(scene, Node.new(), "Play").set_script(draw_play())
	var packed = PackedScene.new()
	packed.pack(scene)
	print("saved: ", ResourceSaver.save(PATH, packed))
	scene.free()
	# Older files have no name for the number of branches.
	var file = File.new()
	file.open(PATH, File.READ)
	var text = file.get_as_text().replace("(TaskSplit)Num", "")
	file.open(PATH, File.WRITE)
	file.store_string(text)
	file.close()

func press(key, pressed, shift = false):
	var event = InputEventKey.new()
	event.scancode = key
	event.pressed = pressed
	event.shift = shift
	Input.parse_input_event(event)

func _init():
	build()
	print("changed: ", change_scene(PATH))
	yield(wait(3), "completed")
	var scene = current_scene
	var branches = scene.get_node("Branches")
	print("task: ", branches.is_processing(), " ", branches.get_script().get_node("run", 1).get_task_split_num())
	branches.run()
	OS.delay_msec(60)
	yield(wait(2), "completed")
	scene.get_node("Walker").translation.x = 0
	yield(wait(4), "completed")
	branches.run()
	OS.delay_msec(60)
	yield(wait(2), "completed")
	branches.undo()
	print("back at ", scene.get_node("Walker").translation.x)
	yield(wait(4), "completed")

	print("keys:")
	press(KEY_A, true)
	yield(wait(2), "completed")
	press(KEY_SHIFT, true)
	yield(wait(3), "completed")
	press(KEY_A, false)
	yield(wait(2), "completed")

	print("clips:")
	scene.get_node("Play").play(0)
	yield(wait(12), "completed")
	scene.get_node("Play").play(0)
	print("the player is gone:")
	scene.get_node("Clips").free()
	yield(wait(3), "completed")
	scene.get_node("Play").call_deferred("play", 0)
	yield(wait(1), "completed")
	print("so is the hall:")
	scene.get_node("Hall").free()
	yield(wait(1), "completed")
	scene.get_node("Watch").free()

	branches.leave("res://nowhere.tscn")
	branches.reset()
	yield(wait(3), "completed")
	print("anew: ", current_scene != scene, " ", current_scene.has_node("Hall"))
	# In the middle of a timer.
	current_scene.get_node("Branches").run()
	current_scene.get_node("Branches").free()
	yield(wait(2), "completed")
	Directory.new().remove(PATH)
	quit()

func wait(frames):
	for i in frames:
		yield(self, "idle_frame")
