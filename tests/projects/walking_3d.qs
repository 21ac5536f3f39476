# A body walks over floors of every kind, stops at a wall and rides on a platform, doors hang on hinges, and gates free who comes through.
extends SceneTree

func add_body(type, shape, origin):
	var body = type.new()
	var node = CollisionShape.new()
	node.shape = shape
	body.add_child(node)
	body.translation = origin
	root.add_child(body)
	return body

func make_box(size):
	var box = BoxShape.new()
	box.extents = size
	return box

func make_floors():
	var plane = PlaneShape.new()
	var triangles = ConcavePolygonShape.new()
	triangles.set_faces(PoolVector3Array([Vector3(-20, 0, -5), Vector3(20, 0, -5), Vector3(20, 0, 5), Vector3(-20, 0, -5), Vector3(20, 0, 5), Vector3(-20, 0, 5)]))
	var heights = HeightMapShape.new()
	heights.map_width = 40
	heights.map_depth = 10
	var flat = PoolRealArray()
	for _i in range(400):
		flat.append(3)
	heights.map_data = flat
	return {"box": [make_box(Vector3(20, 1, 5)), -1], "plane": [plane, 0], "triangles": [triangles, 0], "heights": [heights, -3]}

func wait(steps):
	for _i in range(steps):
		yield(self, "physics_frame")

func _on_gate(body, gate):
	print("  gate frees ", body.name)
	body.free()
	gate.queue_free()

func _on_met(_body, moved):
	for node in moved:
		node.translation.x += 100

func _init():
	call_deferred("run")

func run():
	var floors = make_floors()
	for kind in floors:
		var ground = add_body(StaticBody, floors[kind][0], Vector3(0, floors[kind][1], 0))
		var wall = add_body(StaticBody, make_box(Vector3(1, 2, 5)), Vector3(8, 2, 0))
		var capsule = CapsuleShape.new()
		capsule.radius = 0.5
		var walker = add_body(KinematicBody, capsule, Vector3(0, 2, 0))
		walker.get_child(0).rotation_degrees.x = 90
		var crate = add_body(RigidBody, make_box(Vector3(0.5, 0.5, 0.5)), Vector3(0, 2, 3))
		var dancer = add_body(KinematicBody, make_box(Vector3(0.4, 0.8, 0.4)), Vector3(0, 1, -3))
		var ray = CollisionShape.new()
		ray.shape = RayShape.new()
		ray.rotation_degrees.x = 90
		dancer.add_child(ray)
		var dance = Vector3()
		var lowest = 1
		var velocity = Vector3()
		var steps_on_floor = 0
		for _i in range(150):
			yield(self, "physics_frame")
			velocity = walker.move_and_slide(Vector3(4, velocity.y - 0.2, 0), Vector3.UP)
			steps_on_floor += int(walker.is_on_floor())
			dancer.rotate_y(-0.02)
			dance = dancer.move_and_slide_with_snap(dancer.transform.basis.x * 2 + Vector3(0, dance.y - 0.2, 0), Vector3(0, -0.3, 0), Vector3.UP, true)
			lowest = min(lowest, dancer.translation.y)
		print("%s: at (%.1f, %.1f), floor %s, wall %s, crate at %.1f" % [kind, walker.translation.x, walker.translation.y, steps_on_floor > 100, walker.is_on_wall(), crate.translation.y])
		print("  stays up on a ray: ", lowest > 0.98)
		for node in [wall, walker, crate, dancer]:
			node.free()
		# However long a ray is, it is soon followed.
		var sky = Vector3(0, 5, 0)
		var seen = ground.get_world().direct_space_state.intersect_ray(sky, Vector3(1e10, -1e10, 0))
		print("  seen from the sky: ", seen.position.round() if seen else "nothing")
		ground.free()

	var platform = add_body(KinematicBody, make_box(Vector3(2, 0.2, 2)), Vector3(0, 40, 0))
	var rider = add_body(KinematicBody, make_box(Vector3(0.3, 0.5, 0.3)), Vector3(0, 40.75, 0))
	var fall = 0
	var steps_on_floor = 0
	for i in range(120):
		platform.translation += Vector3(0.05, 0.05, 0)
		yield(self, "physics_frame")
		fall = rider.move_and_slide_with_snap(Vector3(0, fall - 0.2, 0), Vector3.DOWN if i < 60 else Vector3(), Vector3.UP, true).y
		steps_on_floor += int(rider.is_on_floor())
	print("rides along: ", abs(rider.translation.x - platform.translation.x) < 0.3, " ", steps_on_floor > 110)

	var slope = add_body(StaticBody, make_box(Vector3(20, 0.5, 2)), Vector3(0, 60, 0))
	slope.rotation_degrees.z = 40
	var climber = add_body(KinematicBody, SphereShape.new(), Vector3(0, 61.5, 0))
	for speed in [2, -2, 0]:
		var told = 0
		var start = climber.translation.x
		for _i in range(60):
			yield(self, "physics_frame")
			told += climber.move_and_slide_with_snap(Vector3(speed, -0.2, 0), Vector3.DOWN, Vector3.UP, speed > 0).x / 60
		print("on a slope: goes as told ", abs(climber.translation.x - start - told) < 0.1)

	for i in 30:
		add_body(StaticBody, make_box(Vector3(0.15, 3, 2)), Vector3(0.3 * i, 0.18 * i - 3, 80))
	var ball = SphereShape.new()
	ball.radius = 0.3
	var runner = add_body(KinematicBody, ball, Vector3(0, 0.31, 80))
	var steps_in_air = 0
	var longest = 0
	for i in 100:
		yield(self, "physics_frame")
		fall = runner.move_and_slide_with_snap(Vector3(5, fall - 0.2, 0), Vector3(0, -0.3, 0), Vector3.UP, true).y
		steps_in_air = 0 if runner.is_on_floor() else steps_in_air + 1
		longest = max(longest, steps_in_air)
	print("runs up stairs ", runner.translation.y > 4, ", and can jump at any time ", longest < 4)

	# Flat feet stand on ground that is as wide as a level and leans, and tread slowly from tile to tile.
	var level = add_body(StaticBody, make_box(Vector3(300, 1, 300)), Vector3(0, 500, 0))
	level.rotation_degrees.x = 12
	var tiles = add_body(StaticBody, make_box(Vector3(1, 1, 1)), Vector3(-1, 700, -1))
	for i in range(1, 16):
		var tile = tiles.get_child(0).duplicate()
		tile.translation = Vector3(i % 4 * 2, 0, i / 4 * 2)
		tiles.add_child(tile)
	var can = CylinderShape.new()
	can.radius = 0.3
	can.height = 2
	for foot in [make_box(Vector3(0.3, 1, 0.3)), can]:
		var walker = add_body(KinematicBody, foot, Vector3(0, 502.5, 0))
		steps_on_floor = 0
		fall = 0
		for i in 120:
			yield(self, "physics_frame")
			fall = walker.move_and_slide(Vector3(3, fall - 0.2, 0), Vector3.UP).y
			steps_on_floor += int(walker.is_on_floor())
		walker.translation = Vector3(0.48, 702.02, 0.32)
		for i in 360:
			yield(self, "physics_frame")
			walker.move_and_slide(Vector3(-0.1, -0.2, 0.17), Vector3.UP, true)
		var missed = walker.translation.distance_to(Vector3(0.48 - 0.6, 702, 0.32 + 1.02))
		print(foot.get_class(), ": stands on wide ground ", steps_on_floor > 80, ", isn't held by tiles ", missed < 0.02)
		walker.free()

	var post = add_body(StaticBody, make_box(Vector3(0.1, 1, 0.1)), Vector3(0, 20, 0))
	var door = add_body(RigidBody, make_box(Vector3(1, 1, 0.1)), Vector3(1.2, 20, 0))
	var hinge = HingeJoint.new()
	hinge.translation = Vector3(0, 20, 0)
	hinge.rotation_degrees.x = 90
	root.add_child(hinge)
	hinge.set("nodes/node_a", door.get_path())
	hinge.set("nodes/node_b", post.get_path())
	door.apply_impulse(Vector3(1, 0, 0), Vector3(0, 0, 2))
	var lamp = add_body(RigidBody, make_box(Vector3(0.1, 0.1, 0.1)), Vector3(0, 30, 0))
	lamp.translation.x = 5
	var hook = PinJoint.new()
	hook.translation = Vector3(5, 31, 0)
	hook.set("nodes/node_a", lamp.get_path())
	root.add_child(hook)
	yield(wait(60), "completed")
	print("lamp hangs where it was put ", lamp.translation.distance_to(Vector3(5, 30, 0)) < 0.1)
	var way = door.translation - post.translation
	print("door: %.1f from its post, turned %s, level %s" % [way.length(), abs(way.z) > 0.2, abs(way.y) < 0.1])
	# Numbers alone are no limit.
	hinge.set("angular_limit/upper", 5)
	hinge.set("angular_limit/lower", -5)
	for is_limited in [false, true]:
		hinge.set("angular_limit/enable", is_limited)
		yield(wait(60), "completed")
		print("  limited ", is_limited, ", opens wide ", abs(door.translation.z) > 0.2)

	for i in range(2):
		var gate = add_body(Area, make_box(Vector3(1, 1, 1)), Vector3(50 + i * 0.5, 0, 0))
		gate.connect("body_entered", self, "_on_gate", [gate])
		add_body(RigidBody, make_box(Vector3(0.5, 0.5, 0.5)), Vector3(50, 3 + i * 2, 0)).name = "Crate%d" % i
	# What a pit or a bomb puts elsewhere stays there, with all that it carries, and wherever it is in the tree.
	var balls = []
	var rafts = []
	add_body(StaticBody, make_box(Vector3(1, 1, 1)), Vector3(60, 0, 0))
	for i in 2:
		balls.append(add_body(RigidBody, SphereShape.new(), Vector3(70, 20, i * 5)))
		rafts.append(Spatial.new())
		rafts[i].add_child(balls[i].duplicate())
		rafts[i].translation.x = 10
		root.add_child(rafts[i])
		if i == 0:
			add_body(Area, make_box(Vector3(1, 1, 1)), Vector3(60, 3, 0)).connect("body_entered", self, "_on_met", [rafts])
			var bomb = add_body(RigidBody, SphereShape.new(), Vector3(60, 6, 0))
			bomb.contact_monitor = true
			bomb.contacts_reported = 1
			bomb.connect("body_entered", self, "_on_met", [balls])
	yield(wait(90), "completed")
	for i in 2:
		print("  put elsewhere ", balls[i].translation.x > 150, ", with a raft ", rafts[i].get_child(0).global_transform.origin.x > 150)
	quit()
