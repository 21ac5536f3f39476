# 10,000 cubes that share mesh and material.
extends "res://work.qs"

func prepare():
	var mesh = CubeMesh.new()
	mesh.material = SpatialMaterial.new()
	for i in 10000:
		var cube = MeshInstance.new()
		cube.mesh = mesh
		cube.transform = Transform(Basis(Vector3(0, 1, 0), i * 0.1).scaled(Vector3(0.3, 0.3, 0.3)), Vector3(i % 100 - 50, i / 100 - 50, 0))
		world.add_child(cube)
	var camera = Camera.new()
	camera.translation.z = 90
	world.add_child(camera)
