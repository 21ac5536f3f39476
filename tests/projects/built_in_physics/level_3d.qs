# The same in space: a character walks down a ramp, climbs no wall, and stays on its line; a crate falls through an area onto it.
extends SceneTree

const UP = Vector3(0, 1, 0)

class Walker extends KinematicBody:
	var velocity = Vector3()

	func _physics_process(delta):
		velocity.x = 3
		velocity.y -= 9.8 * delta
		velocity = move_and_slide_with_snap(velocity, Vector3(0, -0.3, 0), UP, true)

func add(level, object, title, position, extents):
	var shape = BoxShape.new()
	shape.extents = extents
	var node = CollisionShape.new()
	node.shape = shape
	object.add_child(node)
	object.name = title
	object.translation = position
	level.add_child(object)
	return object

func show(vector):
	return "(%.2f, %.2f, %.2f)" % [vector.x + 0.0001, vector.y + 0.0001, vector.z + 0.0001]

func _on_told(other, what):
	print(what, " ", other.name)

func _on_shape_told(id, other, other_shape, own_shape, what):
	print(what, " ", other.name, " ", other_shape, own_shape)

func listen(object, title):
	for event in ["entered", "exited"]:
		object.connect("body_" + event, self, "_on_told", [title + event])
		object.connect("body_shape_" + event, self, "_on_shape_told", [title + "shape " + event])

func _init():
	var level = Spatial.new()
	root.add_child(level)
	var ground = add(level, StaticBody.new(), "Ground", Vector3(0, -0.5, 0), Vector3(20, 0.5, 5))
	var ramp = add(level, StaticBody.new(), "Ramp", Vector3(0, 0, 0), Vector3(4, 0.5, 3))
	ramp.rotation_degrees = Vector3(0, 0, -20)
	add(level, StaticBody.new(), "Wall", Vector3(8, 1, 0), Vector3(0.5, 2, 3)).rotation_degrees = Vector3(0, 30, 0)
	var walker = add(level, Walker.new(), "Walker", Vector3(-1, 2, 0), Vector3(0.3, 0.5, 0.3))
	walker.set("move_lock_z", true)

	var gate = add(level, Area.new(), "Gate", Vector3(0, 4, 4), Vector3(1, 0.5, 0.5))
	listen(gate, "gate: ")
	var crate = add(level, RigidBody.new(), "Crate", Vector3(0, 8, 4), Vector3(0.3, 0.3, 0.3))
	crate.contact_monitor = true
	crate.contacts_reported = 1
	listen(crate, "crate: ")

	for i in 181:
		yield(self, "physics_frame")
		if i % 30 == 0:
			print("%3d: %s floor %s wall %s" % [i, show(walker.translation), walker.is_on_floor(), walker.is_on_wall()])
	var collision = walker.move_and_collide(Vector3(1, 0, 0), true, true, true)
	print("meets ", collision.collider.name, " by ", collision.collider_shape.get_class(), ", normal ", show(collision.normal))

	print("-- defaults")
	for object in [StaticBody.new(), RigidBody.new(), KinematicBody.new(), Area.new()]:
		var values = []
		for name in ["input_ray_pickable", "can_sleep", "weight", "gravity_vec", "collision/safe_margin", "audio_bus_name"]:
			values.append(object.get(name))
		print(object.get_class(), " ", values)
		object.free()
	print(crate.get_colliding_bodies().size(), " ", gate.get_overlapping_bodies().size())
	crate.add_collision_exception_with(gate)
	crate.add_collision_exception_with(ground)
	level.queue_free()
	yield(self, "idle_frame")
	quit()
