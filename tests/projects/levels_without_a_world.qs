# A viewport's 3D world goes: what stands in the level, or comes meanwhile, works in the next one.
extends SceneTree

func build(x):
	var box = CSGBox.new()
	box.use_collision = true
	var part = CollisionShape.new()
	part.shape = BoxShape.new()
	var body = StaticBody.new()
	body.add_child(part)
	var soft_body = SoftBody.new()
	soft_body.mesh = CubeMesh.new()
	var map = GridMap.new()
	map.mesh_library = MeshLibrary.new()
	map.mesh_library.create_item(0)
	map.mesh_library.set_item_shapes(0, [part.shape, Transform()])
	map.set_cell_item(0, 0, 0, 0)
	for thing in [box, body, soft_body, map]:
		thing.translation = Vector3(x, 0, 0)
		root.add_child(thing)
		x += 10
	var arm = Spatial.new()
	var camera = ClippedCamera.new()
	arm.add_child(camera)
	root.add_child(arm)
	camera.notification(Node.NOTIFICATION_INTERNAL_PHYSICS_PROCESS)
	arm.free()
	map.translation -= map.map_to_world(0, 0, 0)

func tell():
	for x in range(0, 80, 10):
		var hit = root.world.direct_space_state.intersect_ray(Vector3(x + 0.1, 5, 0.1), Vector3(x + 0.1, -5, 0.1))
		var seen = VisualServer.instances_cull_ray(Vector3(x + 0.1, 5, 0.1), Vector3(0, -1, 0), root.world.scenario)
		print(hit.collider.get_class() if hit else "nothing", " ", seen.size())

func _initialize():
	build(0)
	yield(self, "idle_frame")
	yield(self, "idle_frame")
	root.world = null
	build(40)
	yield(self, "physics_frame")
	yield(self, "idle_frame")
	root.world = World.new()
	yield(self, "physics_frame")
	yield(self, "physics_frame")
	tell()
	quit()
