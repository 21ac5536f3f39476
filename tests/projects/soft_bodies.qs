# Two cloths: one hangs on a node by two corners, the other falls on a ball.
extends SceneTree

func add_cloth(pins, origin):
	var cloth = SoftBody.new()
	var mesh = PlaneMesh.new()
	mesh.size = Vector2(2, 2)
	mesh.subdivide_width = 7
	mesh.subdivide_depth = 7
	cloth.mesh = mesh
	cloth.translation = origin
	cloth.pinned_points = pins
	root.add_child(cloth)
	return cloth

func heights(cloth):
	var low = 1e9
	var high = -1e9
	for point in cloth.mesh.surface_get_arrays(0)[Mesh.ARRAY_VERTEX]:
		low = min(low, point.y)
		high = max(high, point.y)
	return "from %.1f to %.1f" % [low, high]

func wait(frames):
	for _i in range(frames):
		yield(self, "idle_frame")

func _init():
	call_deferred("run")

func run():
	var hook = Spatial.new()
	hook.name = "Hook"
	hook.translation = Vector3(-1, 5, -1)
	root.add_child(hook)
	var hanging = add_cloth([0, 8], Vector3(0, 5, 0))
	var ball = StaticBody.new()
	var shape = CollisionShape.new()
	shape.shape = SphereShape.new()
	ball.add_child(shape)
	ball.translation = Vector3(10, 0, 0)
	root.add_child(ball)
	var falling = add_cloth([], Vector3(10, 2, 0))
	yield(wait(2), "completed")
	for i in range(2):
		hanging.set("attachments/%d/spatial_attachment_path" % i, NodePath("../Hook"))
	print("begins ", heights(hanging), ", ", heights(falling))
	yield(wait(60), "completed")
	print("after a second ", heights(hanging), ", ", heights(falling))
	hook.translation.y = 7
	yield(wait(60), "completed")
	print("pulled up ", heights(hanging))
	ball.free()
	yield(wait(60), "completed")
	print("fell ", heights(falling))
	# The mesh as it was, at the new place.
	falling.translation.y = 100
	yield(wait(2), "completed")
	print("moved ", heights(falling), " ", falling.transform == Transform())
	# Threads that are stretched keep their length at rest.
	for i in 60:
		hanging.total_mass = 1
		yield(wait(2), "completed")
	print("told its mass again and again ", heights(hanging))
	# Where a corner is hooked while it swings, it stays.
	falling.pinned_points = [0, 8, 72]
	yield(wait(30), "completed")
	falling.pinned_points = [0, 8, 72, 80]
	yield(wait(2), "completed")
	var corner = falling.mesh.surface_get_arrays(0)[Mesh.ARRAY_VERTEX][80]
	yield(wait(60), "completed")
	print("hooked as it falls: ", corner.y < 99, " ", corner.distance_to(falling.mesh.surface_get_arrays(0)[Mesh.ARRAY_VERTEX][80]) < 0.01)
	hanging.mesh = null
	# Told once, not in each frame.
	hanging.mesh = ArrayMesh.new()
	yield(wait(2), "completed")
	falling.free()
	# A jelly of six pieces, above ground without an end.
	var jelly = SoftBody.new()
	jelly.mesh = CubeMesh.new()
	jelly.mesh.subdivide_width = 5
	jelly.mesh.subdivide_height = 5
	jelly.mesh.subdivide_depth = 5
	jelly.translation.y = 1
	root.add_child(jelly)
	var ground = StaticBody.new()
	shape = CollisionShape.new()
	shape.shape = BoxShape.new()
	shape.shape.extents = Vector3(10, 1e10, 10)
	ground.add_child(shape)
	ground.translation.y = -1e10
	root.add_child(ground)
	yield(wait(10), "completed")
	var hit = root.find_world().direct_space_state.intersect_ray(Vector3(0.1, 5, 0.1), Vector3(0.1, 0, 0.1))
	print("a ray finds the jelly ", hit.collider == jelly)
	jelly.free()
	ground.free()
	yield(wait(2), "completed")
	quit()
