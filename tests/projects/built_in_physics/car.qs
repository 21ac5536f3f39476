# A car settles on its springs, drives, turns, brakes and stands; taken out of the tree and put back it stands as before.
extends SceneTree

var car
var wheels = []

func add_shape(body, extents):
	var shape = BoxShape.new()
	shape.extents = extents
	var node = CollisionShape.new()
	node.shape = shape
	body.add_child(node)

func wait(seconds):
	for i in int(seconds * 60):
		yield(self, "physics_frame")

func tell(what):
	var on_ground = 0
	for wheel in wheels:
		on_ground += 1 if wheel.is_in_contact() else 0
	var speed = car.linear_velocity
	print("%s: at (%.1f, %.1f, %.1f), speed %.1f, %d wheels on the ground, %.0f rpm" % [what, car.translation.x + 0.001,
			car.translation.y, car.translation.z + 0.001, speed.length(), on_ground, abs(wheels[0].get_rpm())])

func _init():
	var ground = StaticBody.new()
	add_shape(ground, Vector3(500, 1, 500))
	ground.translation.y = -1
	root.add_child(ground)

	car = VehicleBody.new()
	print(car.mass, " ", car.weight)
	car.translation.y = 1
	add_shape(car, Vector3(0.8, 0.3, 1.6))
	for place in [Vector3(0.9, -0.2, 1.3), Vector3(-0.9, -0.2, 1.3), Vector3(0.9, -0.2, -1.3), Vector3(-0.9, -0.2, -1.3)]:
		var wheel = VehicleWheel.new()
		wheel.translation = place
		wheel.wheel_radius = 0.4
		wheel.wheel_rest_length = 0.2
		wheel.suspension_stiffness = 40
		wheel.use_as_steering = place.z > 0
		wheel.use_as_traction = place.z < 0
		car.add_child(wheel)
		wheels.append(wheel)
	root.add_child(car)
	yield(wait(3), "completed")
	tell("stands")
	var height = wheels[0].translation.y

	car.engine_force = 100
	yield(wait(3), "completed")
	tell("drives")
	car.steering = 0.1
	yield(wait(1), "completed")
	tell("turns")
	car.steering = 0
	car.engine_force = 0
	car.brake = 1
	yield(wait(3), "completed")
	tell("brakes")

	root.remove_child(car)
	print("wheel hangs at ", wheels[0].translation)
	root.add_child(car)
	yield(wait(2), "completed")
	tell("is back")
	print("wheel as high as before: ", abs(wheels[0].translation.y - height) < 0.01)

	var copy = car.duplicate()
	print("a copy's wheel hangs at ", copy.get_child(1).translation)
	# Where the level is mirrored it drives the same way.
	var level = Spatial.new()
	level.scale.x = -1
	root.add_child(level)
	level.add_child(copy)
	copy.translation = Vector3(100, 1, 0)
	copy.brake = 0
	copy.engine_force = 100
	yield(wait(2), "completed")
	print("mirrored: ahead ", copy.translation.z > 1, ", a wheel's front ahead ", copy.get_child(1).transform.basis.z.z > 0.9)
	level.free()

	# A wheel may go while the others drive on.
	wheels.pop_back().free()
	car.engine_force = 100
	yield(wait(0.5), "completed")
	tell("limps")

	car.engine_force = 0
	car.brake = 1
	car.can_sleep = true
	yield(wait(10), "completed")
	var slept = car.sleeping
	car.brake = 0
	car.engine_force = 100
	yield(wait(1), "completed")
	print("starts again: ", slept, " ", car.linear_velocity.length() > 0.1)
	quit()
