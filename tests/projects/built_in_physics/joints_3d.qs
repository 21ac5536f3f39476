# Bodies hang on each kind of joint, lose it when a body goes, and a ray and a polygon meet them.
extends SceneTree

func add(node, parent = root):
	parent.add_child(node)
	return node

func add_body(kind, place, extent = 0.25):
	var body = kind.new()
	var shape = CollisionShape.new()
	shape.shape = BoxShape.new()
	shape.shape.extents = Vector3.ONE * extent
	body.add_child(shape)
	body.translation = place
	return add(body)

func add_joint(kind, place, a, b):
	var joint = kind.new()
	joint.translation = place
	# A scaled joint holds like any other.
	joint.scale = Vector3(2, 2, 2)
	if a:
		joint.set("nodes/node_a", a.get_path())
	if b:
		joint.set("nodes/node_b", b.get_path())
	return add(joint)

func wait(frames):
	for _i in range(frames):
		yield(self, "physics_frame")

func are_joined(body):
	return body.get_signal_connection_list("tree_exiting").size()

# Where a body gets that hangs on a turned wall and is pushed along and about each axis.
func push(kind, settings, size, wall_size):
	var room = Spatial.new()
	room.scale = size
	add(room)
	var wall = add(StaticBody.new(), room)
	wall.rotation_degrees = Vector3(10, 50, 30)
	wall.scale = wall_size
	var body = add(RigidBody.new(), room)
	body.gravity_scale = 0
	body.can_sleep = false
	var joint = kind.new()
	joint.rotation_degrees = Vector3(20, 30, 40)
	for name in settings:
		joint.set(name, settings[name])
	add(joint, room)
	joint.set_node_a(wall.get_path())
	joint.set_node_b(body.get_path())
	var places = []
	for i in range(6):
		var way = Vector3()
		way[i % 3] = 2 if i < 3 else -2
		for _j in range(30):
			body.linear_velocity = size * way
			body.angular_velocity = size * way * size.x * size.y * size.z
			yield(self, "physics_frame")
		var place = room.transform.affine_inverse() * body.global_transform
		places += [place.origin, place.basis.x, place.basis.y]
	room.free()
	return places

func _init():
	yield(self, "idle_frame")
	print("settings")
	var hinge = HingeJoint.new()
	print(hinge.get("angular_limit/upper"), " ", hinge.get("angular_limit/lower"), " ", hinge.get_param(HingeJoint.PARAM_LIMIT_UPPER))
	hinge.set_param(HingeJoint.PARAM_MAX, 1)
	print(hinge.get_flag(-1))
	hinge.free()
	var six = Generic6DOFJoint.new()
	six.set("angular_limit_y/lower_angle", -45)
	six.set("linear_motor_z/enabled", true)
	print(six.get_param_y(Generic6DOFJoint.PARAM_ANGULAR_LOWER_LIMIT), " ", six.get_param_x(Generic6DOFJoint.PARAM_ANGULAR_LOWER_LIMIT), " ",
			six.get_flag_z(Generic6DOFJoint.FLAG_ENABLE_LINEAR_MOTOR), " ", six.get("angular_motor_x/force_limit"))
	six.free()

	print("hanging")
	var kinds = [PinJoint, HingeJoint, SliderJoint, ConeTwistJoint, Generic6DOFJoint]
	var names = ["pin", "hinge", "slider", "cone", "six axes"]
	var anchors = []
	var bodies = []
	var joints = []
	for i in range(kinds.size()):
		anchors.append(add_body(StaticBody, Vector3(i * 5, 10, 0)))
		bodies.append(add_body(RigidBody, Vector3(i * 5, 9, 0)))
		bodies[i].can_sleep = false
		joints.append(add_joint(kinds[i], Vector3(i * 5, 10, 0), anchors[i], bodies[i]))
	var on_world = add_body(RigidBody, Vector3(-5, 9, 0))
	var world_joint = add_joint(PinJoint, Vector3(-5, 10, 0), null, on_world)
	yield(wait(60), "completed")
	for i in range(kinds.size()):
		print(names[i], " ", bodies[i].translation.distance_to(Vector3(i * 5, 9, 0)) < 0.1, " ", are_joined(bodies[i]), are_joined(anchors[i]))
	print("world ", on_world.translation.distance_to(Vector3(-5, 9, 0)) < 0.1, " ", are_joined(on_world))

	print("level is back")
	var level = anchors + bodies + joints + [on_world, world_joint]
	for node in level:
		root.remove_child(node)
	for node in level:
		add(node)
	# A second joint between two of them.
	var second = add_joint(PinJoint, Vector3(20, 10, 0), anchors[4], bodies[4])
	yield(wait(60), "completed")
	for i in range(kinds.size()):
		print(names[i], " ", bodies[i].translation.distance_to(Vector3(i * 5, 9, 0)) < 0.1)
	print("world ", on_world.translation.distance_to(Vector3(-5, 9, 0)) < 0.1)
	second.free()
	print("pass through each other ", bodies[4].get_collision_exceptions() == [anchors[4]])

	print("changes")
	joints[0].set("collision/exclude_nodes", false)
	joints[0].set("solver/priority", 20)
	print(are_joined(bodies[0]), are_joined(anchors[0]), " ", joints[0].get("solver/priority"))
	# The body has another path when it goes.
	anchors[1].name = "Renamed"
	anchors[1].free()
	print(are_joined(bodies[1]))
	joints[2].free()
	print(are_joined(bodies[2]), are_joined(anchors[2]))
	# Neither another node nor the same body twice makes a joint.
	joints[3].set_node_a(joints[4].get_path())
	joints[4].set_node_a(bodies[4].get_path())
	print(are_joined(bodies[3]), are_joined(bodies[4]))
	world_joint.set_node_b("nowhere")
	yield(wait(30), "completed")
	for i in range(kinds.size()):
		print(names[i], " falls ", bodies[i].translation.y < 8.5)
	print("world falls ", on_world.translation.y < 8.5)

	print("in a mirrored room, on a stretched wall")
	var one_sided = {
		HingeJoint: {"angular_limit/enable": true, "angular_limit/upper": 60, "angular_limit/lower": -5},
		SliderJoint: {"linear_limit/upper_distance": 1, "linear_limit/lower_distance": -0.2, "angular_limit/upper_angle": 50},
		Generic6DOFJoint: {"linear_limit_z/upper_distance": 1, "angular_limit_y/upper_angle": 50},
	}
	for kind in one_sided:
		var places = yield(push(kind, one_sided[kind], Vector3(1, 1, 1), Vector3(1, 1, 1)), "completed")
		var others = yield(push(kind, one_sided[kind], Vector3(1, -1, 1), Vector3(3, 0.5, 1)), "completed")
		var difference = 0
		for i in range(places.size()):
			difference = max(difference, places[i].distance_to(others[i]))
		print("same ", difference < 0.01)

	print("ray")
	var wall = StaticBody.new()
	var polygon = CollisionPolygon.new()
	polygon.polygon = PoolVector2Array([Vector2(0, 0), Vector2(4, 0), Vector2(4, 1), Vector2(1, 1), Vector2(1, 4), Vector2(0, 4)])
	polygon.depth = 2
	wall.add_child(polygon)
	wall.translation = Vector3(0, 0, 50)
	add(wall)
	var ray = RayCast.new()
	ray.force_raycast_update()
	ray.add_exception(null)
	ray.translation = Vector3(0.5, 2, 5)
	ray.cast_to = Vector3(0, 0, -10)
	ray.enabled = true
	add(ray, wall)
	yield(wait(2), "completed")
	print("parent ", ray.is_colliding())
	ray.exclude_parent = false
	yield(wait(2), "completed")
	print(ray.is_colliding(), " ", ray.get_collider() == wall, " ", ray.get_collision_point().snapped(Vector3.ONE * 0.01), " ", ray.get_collision_normal().round())
	# The notch of the L.
	ray.translation.x = 2
	ray.force_raycast_update()
	print(ray.is_colliding(), " ", ray.get_collider(), " ", ray.get_collision_point().snapped(Vector3.ONE * 0.01))
	ray.translation.x = 0.5
	var probe = add_body(KinematicBody, Vector3(0.5, 2, 55))
	yield(wait(2), "completed")
	var blocked = [probe.test_move(probe.transform, Vector3(0, 0, -4))]
	polygon.disabled = true
	# New pieces are as disabled as the old ones.
	polygon.depth = 4
	yield(wait(2), "completed")
	blocked.append(probe.test_move(probe.transform, Vector3(0, 0, -4)))
	polygon.disabled = false
	yield(wait(2), "completed")
	blocked.append(probe.test_move(probe.transform, Vector3(0, 0, -4)))
	print("blocked ", blocked)
	probe.free()
	yield(wait(2), "completed")
	print("thicker ", ray.get_collision_point().snapped(Vector3.ONE * 0.01))
	polygon.polygon = PoolVector2Array()
	yield(wait(2), "completed")
	print("empty ", ray.is_colliding(), " ", wall.get_shape_owners().size())

	debug_collisions_hint = true
	ray.enabled = false
	ray.enabled = true
	ray.cast_to = Vector3(0, 0, -20)
	print("line ", ray.get_child_count(), " ", ray.get_child(0).mesh.surface_get_arrays(0)[Mesh.ARRAY_VERTEX])
	wall.remove_child(ray)
	print("line ", ray.get_child_count())
	ray.free()
	quit()
