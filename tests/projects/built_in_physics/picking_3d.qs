# The pointer finds what cameras see in 3D: the nearest object, the one that holds on to it, and what moves below it.
extends SceneTree

var camera = Camera.new()

class Target extends Area:
	var victims = []
	func _init(new_name, place):
		name = new_name
		translation = place
		input_ray_pickable = true
		connect("mouse_entered", self, "tell", ["is entered"])
		connect("mouse_exited", self, "tell", ["is left"])
		var shape = CollisionShape.new()
		shape.shape = BoxShape.new()
		add_child(shape)
	func tell(what):
		print("  ", name, " ", what)
	func _input_event(camera, event, position, normal, shape):
		print("  ", name, " gets ", event.get_class().substr(10), " ", position.snapped(Vector3(0.1, 0.1, 0.1)), " ", normal, " ", shape, " ", camera.name)
		for victim in victims:
			victim.free()

func wait():
	for i in 3:
		yield(self, "physics_frame")

func make_motion(x):
	var motion = InputEventMouseMotion.new()
	motion.position = Vector2(x, 100)
	return motion

func move_to(x):
	print("to ", x)
	Input.parse_input_event(make_motion(x))
	yield(wait(), "completed")

func press(x, pressed):
	print("pressed " if pressed else "released ", x)
	var button = InputEventMouseButton.new()
	button.button_index = BUTTON_LEFT
	button.pressed = pressed
	button.position = Vector2(x, 100)
	Input.parse_input_event(button)
	yield(wait(), "completed")

func _init():
	yield(self, "idle_frame")
	root.size = Vector2(200, 200)
	root.set_attach_to_screen_rect(Rect2(0, 0, 200, 200))
	camera.name = "Eye"
	root.add_child(camera)
	var near = Target.new("Near", Vector3(0, 0, -5))
	var far = Target.new("Far", Vector3(0, 0, -10))
	var side = Target.new("Side", Vector3(5, 0, -10))
	for target in [near, far, side]:
		root.add_child(target)
	yield(wait(), "completed")
	yield(move_to(100), "completed")
	yield(move_to(172), "completed")
	yield(move_to(1), "completed")
	near.input_ray_pickable = false
	yield(move_to(100), "completed")
	print("the object moves")
	far.translation.z = -11
	yield(wait(), "completed")
	far.input_capture_on_drag = true
	yield(press(100, true), "completed")
	yield(move_to(172), "completed")
	yield(press(172, false), "completed")
	yield(move_to(171), "completed")
	print("handled")
	root.set_input_as_handled()
	Input.parse_input_event(make_motion(172))
	root.set_input_as_handled()
	yield(wait(), "completed")
	print("paused")
	yield(press(100, true), "completed")
	paused = true
	yield(press(100, false), "completed")
	yield(press(172, true), "completed")
	yield(press(172, false), "completed")
	paused = false
	print("on")
	yield(wait(), "completed")
	print("freed")
	side.victims = [camera, far]
	yield(move_to(172), "completed")
	side.victims = []
	yield(move_to(100), "completed")
	quit()
