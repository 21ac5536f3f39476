# Flows that follow the mouse in a 3D scene: clicks, dragging over surfaces, and objects that are viewed from all sides.
extends SceneTree

var flow_builder = load(get_script().get_path().get_base_dir() + "/scenes/flow_builder.qs")
var middle
var position

func watch(name, input, drags, path = null):
	var builder = flow_builder.new()
	var entry = builder.begin("_process", 1)
	var node = QNRVisualScriptCustomNodeMouse.new()
	if path:
		node.set("Mouse Pickup Collsion Area", path)
	var mouse = builder.lead(entry, 0, builder.add(node, [input, null, drags]))
	if drags or input == 0:
		var target = QNRVisualScriptSceneNode.new()
		target.node_path = NodePath("../Cube")
		builder.graph.data_connect("_process", builder.add(target), 0, mouse, 1)
	builder.say(mouse, [name + ": click", name + ": double click", null, name + ": wheel"])
	return builder.graph

func draw_viewer():
	var builder = flow_builder.new()
	var entry = builder.begin("_process", 1)
	var node = QNRVisualScriptCustomNodeMouseDragViewer.new()
	node.view_obj_alone = true
	var viewer = builder.lead(entry, 0, builder.add(node))
	var target = QNRVisualScriptSceneNode.new()
	target.node_path = NodePath("../Cube")
	builder.graph.data_connect("_process", builder.add(target), 0, viewer, 0)
	return builder.graph

func add(node, name, translation = null):
	node.name = name
	if translation != null:
		node.translation = translation
	current_scene.add_child(node)
	return node

func add_watcher(name, graph):
	var node = Node.new()
	node.set_script(graph)
	return add(node, name)

func add_cube(name, translation, size):
	var cube = MeshInstance.new()
	cube.mesh = CubeMesh.new()
	cube.mesh.size = size
	return add(cube, name, translation)

func press(button, pressed):
	var event = InputEventMouseButton.new()
	event.button_index = button
	event.pressed = pressed
	event.position = position
	event.global_position = position
	Input.parse_input_event(event)
	return wait(1)

func click(button = BUTTON_LEFT):
	yield(press(button, true), "completed")
	yield(press(button, false), "completed")

func move(to):
	var event = InputEventMouseMotion.new()
	event.position = to
	event.global_position = to
	position = to
	Input.parse_input_event(event)
	return wait(2)

func wait(frames):
	for i in frames:
		yield(self, "idle_frame")

func show(text, vector):
	print(text, Vector3(stepify(vector.x, 0.01), stepify(vector.y, 0.01), stepify(vector.z, 0.01)))

func _init():
	var scene = Spatial.new()
	root.add_child(scene)
	current_scene = scene
	middle = root.size * 0.5
	var camera = add(Camera.new(), "Camera", Vector3(0, 0, 10))
	var cube = add_cube("Cube", Vector3(), Vector3(1, 1, 1))
	add_cube("Wall", Vector3(0, 0, -5), Vector3(20, 20, 2))
	var left = add_watcher("Left", watch("left", 0, false))
	var right = add_watcher("Right", watch("right", 1, false))
	print("over the cube:")
	yield(move(middle), "completed")
	yield(click(), "completed")
	yield(click(), "completed")
	yield(click(BUTTON_RIGHT), "completed")
	yield(click(BUTTON_WHEEL_UP), "completed")
	print("beside it:")
	yield(move(Vector2(10, 10)), "completed")
	yield(click(), "completed")
	yield(click(BUTTON_RIGHT), "completed")
	left.free()
	right.free()

	print("dragged:")
	var drag = add_watcher("Drag", watch("drag", 0, true))
	yield(move(middle), "completed")
	yield(press(BUTTON_LEFT, true), "completed")
	yield(move(middle + Vector2(100, 0)), "completed")
	show("on the wall: ", cube.translation)
	current_scene.get_node("Wall").transform.basis.z = Vector3()
	yield(move(middle), "completed")
	show("on the wall, pressed flat: ", cube.translation)
	yield(move(Vector2(1, 1)), "completed")
	current_scene.get_node("Wall").hide()
	yield(wait(2), "completed")
	show("in the air: ", cube.translation)
	drag.free()
	yield(press(BUTTON_LEFT, false), "completed")

	print("viewed:")
	cube.translation = Vector3()
	var viewer = add_watcher("Viewer", draw_viewer())
	yield(move(middle), "completed")
	yield(click(), "completed")
	yield(click(), "completed")
	OS.delay_msec(310)
	yield(wait(60), "completed")
	var eye = root.get_camera()
	print(eye == camera, " ", cube.get_layer_mask_bit(9))
	show("near: ", eye.translation)
	yield(press(BUTTON_MIDDLE, true), "completed")
	yield(move(middle + Vector2(400, 0)), "completed")
	yield(press(BUTTON_MIDDLE, false), "completed")
	show("around: ", eye.translation)
	yield(click(BUTTON_WHEEL_DOWN), "completed")
	show("farther: ", eye.translation)
	yield(click(BUTTON_RIGHT), "completed")
	print(root.get_camera() == camera, " ", cube.get_layer_mask_bit(9))
	viewer.free()
	quit()
