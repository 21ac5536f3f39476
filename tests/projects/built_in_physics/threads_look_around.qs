# Threads seek ways, look and walk around while rooms and foes come and go, and make worlds of their own.
extends SceneTree

var done = 0
var mutex = Mutex.new()

func end():
	mutex.lock()
	done += 1
	mutex.unlock()

func seek(floors):
	for i in 2000:
		if floors is Navigation2D:
			floors.get_simple_path(Vector2(5, 5), Vector2(1195, 95))
		else:
			floors.get_simple_path(Vector3(5, 0, 5), Vector3(1195, 0, 95))
	end()

func look(space):
	for i in 4000:
		space.intersect_ray(Vector3(-1, 0, 0), Vector3(60, 0, 0))
	end()

func look_in_2d(space):
	var query = Physics2DShapeQueryParameters.new()
	query.set_shape(CircleShape2D.new())
	for i in 2000:
		space.intersect_ray(Vector2(-20, 0), Vector2(600, 0))
		query.transform.origin = Vector2(i % 400, 0)
		space.intersect_shape(query)
	end()

func walk(body):
	for i in 2000:
		body.move_and_collide(Vector3(0.5 if i % 2 else -0.5, 0, 0))
	end()

func move(node):
	for i in 300000:
		node.position = Vector2(i % 7, 0)
	end()

func make_worlds(_unused):
	var worlds = []
	for i in 500:
		worlds.append(World.new())
		if not PhysicsServer.space_is_active(worlds[-1].space):
			print("A world stands still.")
		if worlds.size() > 50:
			worlds.clear()
	end()

func add_room(floors, x):
	var is_flat = floors is Navigation2D
	var mesh = NavigationPolygon.new() if is_flat else NavigationMesh.new()
	var vertices = []
	for corner in [Vector2(x, 0), Vector2(x + 100, 0), Vector2(x + 100, 100), Vector2(x, 100)]:
		vertices.append(corner if is_flat else Vector3(corner.x, 0, corner.y))
	mesh.set_vertices(vertices)
	mesh.add_polygon([0, 1, 2, 3])
	return floors.navpoly_add(mesh, Transform2D()) if is_flat else floors.navmesh_add(mesh, Transform())

func add_body(body, x):
	var part = CollisionShape.new()
	part.shape = SphereShape.new()
	body.add_child(part)
	body.translation.x = x
	root.add_child(body)
	return body

func add_flat_body(body, x):
	var part = CollisionShape2D.new()
	part.shape = CircleShape2D.new()
	body.add_child(part)
	body.position.x = x
	root.add_child(body)
	return body

func start(jobs):
	done = -jobs.size()
	var threads = []
	for job in jobs:
		threads.append(Thread.new())
		threads[-1].start(self, job[0], job[1])
	return threads

func _initialize():
	for floors in [Navigation2D.new(), Navigation.new()]:
		root.add_child(floors)
		var rooms = []
		for i in 12:
			rooms.append(add_room(floors, i * 100))
		var threads = start([["seek", floors], ["seek", floors]])
		while done < 0:
			for i in 12:
				floors.call("navpoly_remove" if floors is Navigation2D else "navmesh_remove", rooms[i])
				rooms[i] = add_room(floors, i * 100)
			yield(self, "idle_frame")
		for thread in threads:
			thread.wait_to_finish()
		print("found all ways")

	var walker = add_body(KinematicBody.new(), 5)
	var mover = Area2D.new()
	root.add_child(mover)
	var threads = start([["look", root.find_world().direct_space_state], ["look_in_2d", root.find_world_2d().direct_space_state],
			["walk", walker], ["move", mover], ["make_worlds", null]])
	while done < 0:
		var foes = []
		for i in 40:
			foes.append(add_body(StaticBody.new() if i % 2 else RigidBody.new(), i))
			foes.append(add_flat_body(StaticBody2D.new() if i % 2 else RigidBody2D.new(), i * 10))
		yield(self, "physics_frame")
		for foe in foes:
			foe.free()
	for thread in threads:
		thread.wait_to_finish()
	print("saw all foes")
	quit()
