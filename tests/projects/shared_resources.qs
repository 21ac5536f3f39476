# Threads use the same resources for the first time at once. Much of a resource is made only then, and nobody may find half of it.
extends SceneTree

const COUNT = 150

var wrong = {}
var mutex = Mutex.new()

func make_resources():
	var arrays = []
	arrays.resize(Mesh.ARRAY_MAX)
	arrays[Mesh.ARRAY_VERTEX] = PoolVector3Array([Vector3(), Vector3(1, 0, 0), Vector3(0, 1, 0)])
	var made = { mesh = ArrayMesh.new(), cube = CubeMesh.new(), curve = Curve.new(), way_2d = Curve2D.new(), way_3d = Curve3D.new(),
			gradient = Gradient.new(), shape = SphereShape.new(), graph = VisualShader.new(), shader = Shader.new() }
	made.mesh.add_surface_from_arrays(Mesh.PRIMITIVE_TRIANGLES, arrays)
	made.curve.bake_resolution = 1000
	made.curve.add_point(Vector2(0, 0), 0, 1)
	made.curve.add_point(Vector2(1, 1), 1, 0)
	made.way_2d.add_point(Vector2())
	made.way_2d.add_point(Vector2(1000, 0))
	made.way_3d.add_point(Vector3())
	made.way_3d.add_point(Vector3(100, 0, 0))
	for offset in [0.6, 0.4, 0.8, 0.2]:
		made.gradient.add_point(offset, Color(offset, offset, offset))
	made.shader.code = "shader_type spatial; uniform float a; uniform float b;"
	return made

func use(made):
	var material = ShaderMaterial.new()
	material.shader = made.shader
	material.set("shader_param/b", 1.0)
	return {
		mesh = made.mesh.get_faces().size() == 3,
		cube = made.cube.get_faces().size() == 36,
		curve = abs(made.curve.interpolate_baked(0.5) - 0.5) < 0.01,
		way_2d = abs(made.way_2d.interpolate_baked(500).x - 500) < 10,
		way_3d = abs(made.way_3d.interpolate_baked(50).x - 50) < 2 and made.way_3d.get_baked_up_vectors().size() > 300,
		gradient = made.gradient.interpolate(0.5).is_equal_approx(Color(0.5, 0.5, 0.5)),
		shape = made.shape.get_debug_mesh().get_surface_count() == 1,
		graph = made.graph.code != "",
		shader = material.get("shader_param/b") == 1.0 and material.get_property_list().size() > 2,
	}

func work(resources):
	for made in resources:
		var results = use(made)
		for name in results:
			if not results[name]:
				mutex.lock()
				wrong[name] = true
				mutex.unlock()

func _init():
	var resources = []
	for i in COUNT:
		resources.append(make_resources())
	var threads = []
	for i in 3:
		threads.append(Thread.new())
		threads[i].start(self, "work", resources)
	work(resources)
	for thread in threads:
		thread.wait_to_finish()
	print("wrong: ", wrong.keys())
	quit()
