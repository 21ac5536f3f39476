extends SceneTree

# Meshes and shapes as a project makes, saves and loads them.
const MESH = "res://script_mesh.tresource"
const BINARY_MESH = "res://script_mesh.mesh"
const SHAPE = "res://script_shape.shape"
const LIBRARY = "res://script_library.meshlib"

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

	var outline = loaded_shape.get_debug_mesh().surface_get_material(0)
	print(outline == shape.get_debug_mesh().surface_get_material(0), " ", outline.albedo_color)

	var wall = SegmentShape2D.new()
	wall.b = Vector2(10, 0)
	var disc = CircleShape2D.new()
	disc.radius = 2
	print(disc.collide(Transform2D(0, Vector2(5, 1)), wall, Transform2D()))
	print(disc.collide_with_motion(Transform2D(0, Vector2(5, 9)), Vector2(0, -8), wall, Transform2D(), Vector2()))
	print(disc.collide(Transform2D(), null, Transform2D()))

	# Generated meshes, and surfaces made by hand or taken apart.
	var tool = SurfaceTool.new()
	tool.begin(Mesh.PRIMITIVE_TRIANGLES)
	tool.add_triangle_fan(PoolVector3Array([Vector3(0, 0, 0), Vector3(0, 1, 0), Vector3(1, 1, 0), Vector3(1, 0, 0)]))
	tool.generate_normals()
	tool.append_from(CubeMesh.new(), 0, Transform(Basis(), Vector3(5, 0, 0)))
	var built = tool.commit()
	print(built.surface_get_array_len(0), " ", built.surface_get_array_index_len(0), " ", built.get_aabb())
	print(built.surface_get_arrays(0)[Mesh.ARRAY_NORMAL][0])
	var data = MeshDataTool.new()
	print(data.create_from_surface(built, 0), " ", data.get_face_count(), " ", data.get_edge_count(), " ", data.get_face_normal(0))
	var ball = SphereMesh.new()
	ball.radius = 2
	ball.height = 4
	ball.rings = 3
	print(ball.get_aabb(), " ", ball.get_mesh_arrays()[Mesh.ARRAY_VERTEX].size())

	var library = MeshLibrary.new()
	library.create_item(3)
	library.set_item_name(3, "wall")
	library.set_item_mesh(3, built)
	library.set_item_shapes(3, [BoxShape.new(), Transform()])
	print(ResourceSaver.save(LIBRARY, library))
	var loaded_library = ResourceLoader.load(LIBRARY)
	print(loaded_library.get_item_list(), " ", loaded_library.find_item_by_name("wall"), " ", loaded_library.get_item_shapes(3)[0].extents)
	print(loaded_library.get_item_mesh(3).get_faces().size())

	var yard = PolygonPathFinder.new()
	yard.setup(PoolVector2Array([Vector2(0, 0), Vector2(4, 0), Vector2(4, 4), Vector2(2, 1), Vector2(0, 4)]), PoolIntArray([0, 1, 1, 2, 2, 3, 3, 4, 4, 0]))
	print(yard.find_path(Vector2(0.5, 3), Vector2(3.5, 3)))

	for path in [MESH, BINARY_MESH, SHAPE, LIBRARY]:
		Directory.new().remove(path)
	quit()
