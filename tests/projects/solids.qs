# Solids that scripts put together in the scene tree: what they are made of, how they change, what rests on them, and parts that go away.
extends SceneTree

func add(node, parent = root):
	parent.add_child(node)
	return node

func polygon(mode, points = null):
	var node = CSGPolygon.new()
	node.mode = mode
	if points:
		node.polygon = PoolVector2Array(points)
	return node

# The volume that the shown mesh encloses; negative when it is inside out.
func get_volume(solid):
	var volume = 0.0
	var meshes = solid.get_meshes()
	for i in meshes[1].get_surface_count() if meshes else 0:
		var corners = meshes[1].surface_get_arrays(i)[Mesh.ARRAY_VERTEX]
		for j in range(0, corners.size(), 3):
			volume += corners[j].dot(corners[j + 2].cross(corners[j + 1])) / 6
	return stepify(volume, 0.001)

func show(name, solid):
	var surfaces = []
	var meshes = solid.get_meshes()
	for i in meshes[1].get_surface_count() if meshes else 0:
		surfaces.push_back(meshes[1].surface_get_array_len(i) / 3)
	print("  ", name, ": ", get_volume(solid), " ", surfaces)

func update():
	yield(self, "idle_frame")

# Goes when a part of the solid changes.
func _on_changed(node):
	node.free()

func _init():
	yield(update(), "completed")
	print("alone")
	var path = add(Path.new())
	path.name = "Way"
	for point in [Vector3(0, 0, 0), Vector3(0, 0, -4), Vector3(3, 0, -8)]:
		path.curve.add_point(point)
	var cone = CSGCylinder.new()
	cone.cone = true
	var ball = CSGSphere.new()
	ball.radial_segments = 2
	var cube = CSGMesh.new()
	cube.mesh = CubeMesh.new()
	var spun = polygon(CSGPolygon.MODE_SPIN, [Vector2(1, 0), Vector2(2, 0), Vector2(2, 1), Vector2(1, 1)])
	var cut = spun.duplicate()
	cut.spin_degrees = 90
	var swept = polygon(CSGPolygon.MODE_PATH)
	swept.path_node = "../Way"
	var followed = swept.duplicate()
	followed.path_rotation = CSGPolygon.PATH_ROTATION_PATH_FOLLOW
	var inverted = CSGBox.new()
	inverted.invert_faces = true
	var solids = { "box": CSGBox.new(), "cylinder": CSGCylinder.new(), "cone": cone, "ball": ball, "ring": CSGTorus.new(), "mesh": cube,
		"polygon": polygon(CSGPolygon.MODE_DEPTH), "spun": spun, "cut": cut, "swept": swept, "following": followed,
		"inside out": inverted, "nothing": CSGCombiner.new(), "no way": polygon(CSGPolygon.MODE_PATH) }
	for name in solids:
		add(solids[name])
	yield(update(), "completed")
	for name in solids:
		show(name, solids[name])
	path.curve.set_point_position(2, Vector3(0, 0, -6))
	cube.mesh.size = Vector3(1, 1, 3)
	yield(update(), "completed")
	show("straightened", swept)
	for place in [Transform(Basis(), Vector3(3, 0, 1)), Transform(Basis().scaled(Vector3(-1, 1, 1)), Vector3())]:
		swept.transform = place
		swept.path_rotation = CSGPolygon.PATH_ROTATION_POLYGON
		yield(update(), "completed")
		show("placed", swept)
	show("longer", cube)
	for name in solids:
		solids[name].queue_free()

	print("together")
	var room = add(CSGCombiner.new())
	var stone = SpatialMaterial.new()
	var wood = SpatialMaterial.new()
	var walls = add(CSGBox.new(), room)
	walls.material = stone
	walls.width = 4
	walls.height = 4
	walls.depth = 4
	var hole = add(CSGBox.new(), room)
	hole.operation = CSGShape.OPERATION_SUBTRACTION
	hole.material = wood
	hole.translation = Vector3(0, 1.5, 0)
	var plug = add(CSGCylinder.new(), hole)
	plug.operation = CSGShape.OPERATION_INTERSECTION
	plug.radius = 2
	plug.sides = 4
	yield(update(), "completed")
	show("hole", room)
	print("  ", room.get_meshes()[1].surface_get_material(0) == stone, " ", room.get_meshes()[1].surface_get_material(1) == wood, " ",
			room.is_root_shape(), " ", hole.is_root_shape(), " ", hole.get_meshes(), " ", room.get_aabb())
	hole.hide()
	hole.width = 2
	yield(update(), "completed")
	show("hidden", room)
	# A part that was changed while nobody saw it.
	room.remove_child(hole)
	add(hole)
	hole.show()
	yield(update(), "completed")
	show("moved out", hole)
	root.remove_child(hole)
	add(hole, room)
	for i in 3:
		hole.translation.y -= 0.5
		yield(update(), "completed")
		show("moving", room)
	hole.scale.x = -1
	yield(update(), "completed")
	show("mirrored", room)

	print("collision")
	room.use_collision = true
	room.translation = Vector3(10, 0, 0)
	var body = RigidBody.new()
	var shape = CollisionShape.new()
	shape.shape = BoxShape.new()
	shape.shape.extents = Vector3(0.25, 0.25, 0.25)
	body.add_child(shape)
	body.translation = Vector3(10, 3.5, 0)
	add(body)
	hole.translation.y = 1.5
	for i in 120:
		yield(self, "physics_frame")
	print("  in the hole: ", stepify(body.translation.y, 0.05))
	hole.free()
	body.translation = Vector3(10, 3.5, 0)
	body.sleeping = false
	for i in 120:
		yield(self, "physics_frame")
	print("  on the roof: ", stepify(body.translation.y, 0.05))
	print("  ", room.get_world().direct_space_state.intersect_ray(Vector3(10, -5, 0), Vector3(10, 5, 0)).collider == room)

	print("out of sight")
	var level = add(Spatial.new())
	for solid in [CSGCombiner.new(), CSGBox.new()]:
		solid.use_collision = true
		add(CSGBox.new(), solid)
		var door = add(CSGBox.new(), solid)
		door.operation = CSGShape.OPERATION_SUBTRACTION
		door.width = 0.5
		add(solid, level)
		yield(update(), "completed")
		var hidden = level if solid is CSGCombiner else solid
		hidden.hide()
		yield(self, "physics_frame")
		yield(self, "physics_frame")
		for x in [0.1, 0.4]:
			print("  ", root.world.direct_space_state.intersect_ray(Vector3(x, 5, 0.1), Vector3(x, -5, 0.1)).size() > 0)
		level.show()
		solid.free()

	print("going away")
	var part = add(CSGMesh.new(), room)
	var mesh = CubeMesh.new()
	mesh.connect("changed", self, "_on_changed", [part], CONNECT_ONESHOT)
	part.mesh = mesh
	print("  ", is_instance_valid(part))
	part = add(CSGMesh.new(), room)
	part.mesh = mesh
	mesh.connect("changed", self, "_on_changed", [room], CONNECT_ONESHOT)
	mesh.size = Vector3(5, 5, 5)
	yield(update(), "completed")
	print("  ", is_instance_valid(room), " ", is_instance_valid(part))
	quit()
