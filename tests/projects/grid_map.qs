# A level of cubes on a grid: balls land on it, rays hit it, it is stored, baked and taken apart.
extends SceneTree

var library = MeshLibrary.new()
var map = GridMap.new()
var ball = RigidBody.new()
var frames = 0

func _initialize():
	for i in range(2):
		var mesh = CubeMesh.new()
		mesh.size = Vector3(2, 2, 2)
		var shape = BoxShape.new()
		shape.extents = Vector3(1, 1, 1)
		library.create_item(i)
		library.set_item_mesh(i, mesh)
		library.set_item_shapes(i, [shape, Transform()])
	map.mesh_library = library
	map.translation = Vector3(100, 0, 0)
	map.connect("cell_size_changed", self, "_on_cell_size_changed")
	for x in range(-9, 9):
		for z in range(-1, 2):
			map.set_cell_item(x, 0, z, x & 1, 10)
	root.add_child(map)
	cells()
	places()

	var round_ball = CollisionShape.new()
	round_ball.shape = SphereShape.new()
	ball.add_child(round_ball)
	ball.translation = Vector3(101, 6, 1)
	root.add_child(ball)

func cells():
	print(map.get_used_cells().size(), " cells, ", map.get_cell_item(-3, 0, 1), " ", map.get_cell_item_orientation(-3, 0, 1), " ",
			map.get_cell_item(0, 1, 0), " ", map.get_cell_item(1 << 20, 0, 0))
	var small = GridMap.new()
	for place in [Vector3(5, 0, 0), Vector3(-1, 0, 0), Vector3(0, 1, 0), Vector3(0, 0, 1), Vector3(40000, 0, 0)]:
		small.set_cell_item(place.x, place.y, place.z, 7, 3)
	print(small.get("data").cells, small.get_used_cells())
	small.set_cell_item(40000, 0, 0, -1)
	var scene = PackedScene.new()
	scene.pack(small)
	var copy = scene.instance()
	print(copy.get_used_cells())
	copy.set("data", { "cells": [1, 2, 3, 4] })
	print(copy.get_used_cells().size())
	copy.set("data", { "cells": [] })
	print(copy.get_used_cells().size())
	copy.free()
	small.free()

func places():
	print(map.map_to_world(0, 0, 0), map.world_to_map(Vector3(-0.1, 0, 3)))
	map.cell_center_x = false
	print(map.map_to_world(3, 0, 0))
	map.cell_center_x = true
	map.cell_size = Vector3(1, 0.0005, 1)
	map.cell_size = Vector3(2, 2, 2)
	print(map.get_meshes().size(), " ", map.get_meshes()[0].origin)

func _on_cell_size_changed(size):
	print("cells are ", size)

func _iteration(_delta):
	frames += 1
	if frames == 90:
		print("the ball lies at %.1f" % ball.translation.y)
		var hit = root.world.direct_space_state.intersect_ray(Vector3(97, 9, 1), Vector3(97, -9, 1))
		print(hit.position.round(), hit.collider == map)
		map.use_in_baked_light = true
		map.make_baked_meshes()
		print(map.get_bake_meshes().size() / 2, " baked meshes, ", map.get_bake_meshes()[0].get_surface_count(), " surface")
		library.remove_item(0)
		map.translation.y = 10
	elif frames == 93:
		var hit = root.world.direct_space_state.intersect_ray(Vector3(97, 19, 1), Vector3(97, -9, 1))
		print(hit.empty(), " ", root.world.direct_space_state.intersect_ray(Vector3(95, 19, 1), Vector3(95, -9, 1)).position.round())
		map.set_cell_item(-3, 0, 0, -1)
		map.use_in_baked_light = false
		print(map.get_bake_meshes())
	elif frames == 96:
		print(root.world.direct_space_state.intersect_ray(Vector3(95, 19, 1), Vector3(95, -9, 1)).empty())
		map.clear()
		print(map.get_used_cells().size())
		quit()
