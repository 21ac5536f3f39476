extends MainLoop

# Meshes and shapes as a project makes, saves and loads them.
const MESH = "res://script_mesh.tresource"
const BINARY_MESH = "res://script_mesh.mesh"
const SHAPE = "res://script_shape.shape"

func _initialize():
	var arrays = []
	arrays.resize(Mesh.ARRAY_MAX)
	arrays[Mesh.ARRAY_VERTEX] = PoolVector3Array([Vector3(0, 0, 0), Vector3(1, 0, 0), Vector3(1, 1, 0), Vector3(0, 1, 0)])
	arrays[Mesh.ARRAY_INDEX] = PoolIntArray([0, 1, 2, 0, 2, 3])
	var mesh = ArrayMesh.new()
	mesh.add_surface_from_arrays(Mesh.PRIMITIVE_TRIANGLES, arrays)
	mesh.surface_set_name(0, "square")
	print(mesh.get_aabb(), " ", mesh.get_faces().size(), " ", mesh.create_outline(0.5).get_aabb())
	for path in [MESH, BINARY_MESH]:
		print(ResourceSaver.save(path, mesh))
		var loaded = ResourceLoader.load(path)
		print(loaded.get_class(), " ", loaded.surface_get_name(0), " ", loaded.surface_get_arrays(0)[Mesh.ARRAY_INDEX])

	var shape = mesh.create_trimesh_shape()
	print(shape.get_faces().size(), " ", ResourceSaver.save(SHAPE, shape))
	var loaded_shape = ResourceLoader.load(SHAPE)
	print(loaded_shape.get_class(), " ", loaded_shape.get_faces() == shape.get_faces(), " ", loaded_shape.get_debug_mesh().get_surface_count())

	var wall = SegmentShape2D.new()
	wall.b = Vector2(10, 0)
	var ball = CircleShape2D.new()
	ball.radius = 2
	print(ball.collide(Transform2D(0, Vector2(5, 1)), wall, Transform2D()))
	print(ball.collide_with_motion(Transform2D(0, Vector2(5, 9)), Vector2(0, -8), wall, Transform2D(), Vector2()))
	print(ball.collide(Transform2D(), null, Transform2D()))

	for path in [MESH, BINARY_MESH, SHAPE]:
		Directory.new().remove(path)

func _idle(_delta):
	return true
