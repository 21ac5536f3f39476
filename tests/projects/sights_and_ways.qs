# What cameras of a 3D world see, what they look past, and the ways that lead through it.
extends SceneTree

class Witness extends VisibilityNotifier:
	var frees = []
	func _init(new_name, place):
		name = new_name
		translation = place
		for event in ["camera_entered", "camera_exited"]:
			connect(event, self, "tell", [event])
		for event in ["screen_entered", "screen_exited"]:
			connect(event, self, "tell", [null, event])
	func tell(camera, event):
		print("  ", name, " ", event, " ", camera.name if camera else "")
		if event == "screen_entered":
			for node in frees:
				node.free()
			frees = []

func add(node, name = "", parent = root):
	if name:
		node.name = name
	parent.add_child(node)
	return node

func wait():
	for i in 2:
		yield(self, "physics_frame")

func flat(points):
	var rounded = []
	for point in points:
		rounded.push_back(point.snapped(Vector3(0.01, 0.01, 0.01)))
	return rounded

func make_ground(vertices, polygons):
	var mesh = NavigationMesh.new()
	mesh.vertices = PoolVector3Array(vertices)
	for polygon in polygons:
		mesh.add_polygon(PoolIntArray(polygon))
	return mesh

func make_square(rise = 0):
	return make_ground([Vector3(0, 0, 0), Vector3(2, rise, 0), Vector3(2, rise, 2), Vector3(0, 0, 2)], [[0, 1, 2, 3]])

func at(x, y = 0, z = 0):
	return Transform(Basis(), Vector3(x, y, z))

func _init():
	print("sights")
	var first = add(Camera.new(), "First")
	var near = add(Witness.new("Near", Vector3(0, 0, -10)))
	var far = add(Witness.new("Far", Vector3(0, 0, 10)))
	yield(wait(), "completed")
	print(" turned")
	first.rotate_y(PI)
	yield(wait(), "completed")
	print(" through a tube, and a narrow window")
	var aside = add(Witness.new("Aside", Vector3(8, 0, 10)))
	var size = root.size
	for view in [["fov", 10, first], ["fov", 70, first], ["size", Vector2(100, size.y), root], ["size", size, root]]:
		yield(wait(), "completed")
		view[2].set(view[0], view[1])
	aside.free()
	print(" another viewport")
	var viewport = add(Viewport.new())
	viewport.size = Vector2(100, 100)
	var second = add(Camera.new(), "Second", viewport)
	yield(wait(), "completed")
	print(" another world")
	viewport.own_world = true
	yield(wait(), "completed")
	print(" gone")
	far.free()
	first.current = false
	first.current = true
	first.set_identity()
	near.frees = [first, add(Witness.new("Doomed", Vector3(0, 1, -10)))]
	yield(wait(), "completed")
	print(" over")
	near.free()

	print("at rest")
	var body = add(RigidBody.new())
	var rock = add(RigidBody.new())
	rock.mode = RigidBody.MODE_KINEMATIC
	var animation = add(AnimationPlayer.new())
	var watcher = add(VisibilityEnabler.new())
	watcher.translation = Vector3(0, 0, -10)
	print("  ", body.sleeping, " ", rock.sleeping, " ", animation.is_active())
	var eye = add(Camera.new(), "Eye")
	yield(wait(), "completed")
	print("  ", body.sleeping, " ", animation.is_active())
	watcher.freeze_bodies = false
	eye.free()
	print("  ", body.sleeping, " ", animation.is_active())
	watcher.free()
	print("  ", body.sleeping, " ", animation.is_active())
	for node in [body, rock, animation]:
		node.free()

	print("past a wall")
	var wall = PhysicsServer.body_create(PhysicsServer.BODY_MODE_STATIC)
	var box = BoxShape.new()
	box.extents = Vector3(5, 5, 0.5)
	PhysicsServer.body_add_shape(wall, box.get_rid())
	PhysicsServer.body_set_space(wall, root.world.space)
	PhysicsServer.body_set_state(wall, PhysicsServer.BODY_STATE_TRANSFORM, at(0, 0, 5))
	var clipped = add(ClippedCamera.new(), "", add(Spatial.new()))
	clipped.translation = Vector3(0, 0, 10)
	for step in ["in the way", "excepted", "in front"]:
		yield(wait(), "completed")
		yield(wait(), "completed")
		print("  ", step, " ", stepify(clipped.get_clip_offset(), 0.1), " ", clipped.get_camera_transform().origin.snapped(Vector3(0.1, 0.1, 0.1)))
		clipped.add_exception_rid(wall)
		if step == "excepted":
			clipped.clear_exceptions()
			clipped.translation.z = -1
	box.extents.z = 0.02
	var ball = RigidBody.new()
	ball.gravity_scale = 0
	var shape = CollisionShape.new()
	shape.shape = SphereShape.new()
	shape.shape.radius = 0.05
	ball.add_child(shape)
	var copied_ball = add(ball.duplicate())
	ball.free()
	copied_ball.linear_velocity = Vector3(0, 0, 21)
	for i in 30:
		yield(self, "physics_frame")
	print("  a copied ball is stopped: ", copied_ball.translation.z < 5)
	copied_ball.free()
	PhysicsServer.free_rid(wall)

	print("along a path")
	var path = add(Path.new())
	path.connect("curve_changed", self, "_curve_changed")
	path.curve.add_point(Vector3(0, 0, 0))
	path.curve.add_point(Vector3(0, 0, 10))
	path.curve.add_point(Vector3(10, 0, 10))
	for mode in [PathFollow.ROTATION_NONE, PathFollow.ROTATION_Y, PathFollow.ROTATION_XYZ, PathFollow.ROTATION_ORIENTED]:
		var follow = add(PathFollow.new(), "", path)
		follow.rotation_mode = mode
		follow.h_offset = 1
		follow.scale = Vector3(2, 2, 2)
		for offset in [5, 15, -3, 1000, INF, NAN]:
			follow.offset = offset
			var place = follow.translation
			print("  ", mode, " ", offset, " ", stepify(follow.unit_offset, 0.001), " ", flat([place, follow.rotation_degrees, follow.scale]))

	print(" a round, changing lanes, tilted, arriving")
	var corners = [Vector3(), Vector3(10, 0, 0), Vector3(10, 0, 10), Vector3(0, 0, 10), Vector3()]
	for row in [[5, 400, 0, false], [3, 150, 0.01, false], [2, 90, 0, false], [2, 100, 0, true]]:
		var track = add(Path.new())
		for i in row[0]:
			track.curve.add_point(corners[i])
			track.curve.set_point_tilt(i, 0.1 if row[0] == 2 else 0)
		var cart = add(PathFollow.new(), "", track)
		cart.rotation_mode = PathFollow.ROTATION_ORIENTED if row[3] else PathFollow.ROTATION_XYZ
		for i in row[1]:
			cart.offset += 0.1
			cart.h_offset += row[2]
		print("  ", flat([cart.rotation_degrees.round()]))
		track.free()
	print(" there and back, with steps of any size")
	var cart = add(PathFollow.new(), "", path)
	for step in [3, 6.9, 0.05, 0.1, 0.4, 7, -7.4, -0.1, -9]:
		cart.offset += step
		print("  ", flat([cart.rotation_degrees.round()]))

	print("ways")
	var ground = Navigation.new()
	print("  ", ground.get_simple_path(Vector3(), Vector3(1, 0, 0)), " ", ground.get_closest_point_owner(Vector3()))
	var ids = []
	for x in [0, 2, 4]:
		ids.push_back(ground.navmesh_add(make_square(), at(x), path))
	var start = Vector3(0.5, 3, 1)
	var end = Vector3(5.5, 0, 1.5)
	print("  ", flat(ground.get_simple_path(start, end)))
	print("  ", flat(ground.get_simple_path(start, end, false)))
	print("  ", flat(ground.get_simple_path(start, Vector3(1, 0, 1))))
	print("  ", flat([ground.get_closest_point(start), ground.get_closest_point_normal(start)]), " ", ground.get_closest_point_owner(start) == path)
	for height in [0.5, -0.5]:
		var to = Vector3(1, height, 1)
		print("  ", flat([ground.get_closest_point_to_segment(Vector3(1, 1, 1), to), ground.get_closest_point_to_segment(Vector3(1, 1, 1), to, true)]))
	print(" over a ramp")
	ground.navmesh_remove(ids[1])
	print("  ", ground.get_simple_path(start, end))
	ids[1] = ground.navmesh_add(make_square(1), at(2))
	ground.navmesh_set_transform(ids[2], at(4, 1))
	print("  ", flat(ground.get_simple_path(start, end)))
	print(" round a corner")
	ground.navmesh_set_transform(ids[2], at(2, 1, 2))
	ground.navmesh_remove(ids[1])
	ids[1] = ground.navmesh_add(make_square(), at(2))
	ground.navmesh_set_transform(ids[2], at(2, 0, 2))
	print("  ", flat(ground.get_simple_path(Vector3(0.5, 0, 1.5), Vector3(2.5, 0, 3.5))))
	print(" three at an edge")
	var third = ground.navmesh_add(make_square(), at(2))
	ground.navmesh_remove(ids[1])
	print("  ", flat(ground.get_simple_path(Vector3(0.5, 0, 1.5), Vector3(2.5, 0, 3.5))))
	print(" through forty rooms")
	for x in [0, 5000]:
		var rooms = Navigation.new()
		for i in 40:
			rooms.navmesh_add(make_square(), Transform(Basis().scaled(Vector3(0.65, 1, 0.65)), Vector3(x + 1.3 * i, 0, 0)))
		print("  ", rooms.get_simple_path(Vector3(x + 0.1, 0, 0.1), Vector3(x + 51.9, 0, 0.1)).size())
		rooms.free()
	path.free()
	print("  ", ground.get_closest_point_owner(start))
	ground.navmesh_remove(7)
	ground.navmesh_add(null, at(0))
	print("  ", ground.navmesh_add(make_ground([Vector3()], [[0, 1, 2]]), at(0)))
	ground.free()
	quit()

func _curve_changed():
	print("  changed")
