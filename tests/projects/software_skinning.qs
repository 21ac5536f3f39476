# Skeletons that bend meshes without the renderer's help.
extends SceneTree

func show(bar):
	for surface in VisualServer.mesh_get_surface_count(bar.get_base()):
		var arrays = VisualServer.mesh_surface_get_arrays(bar.get_base(), surface)
		for array in [Mesh.ARRAY_VERTEX, Mesh.ARRAY_NORMAL]:
			var rounded = []
			for value in arrays[array]:
				rounded.push_back(value.snapped(Vector3(0.01, 0.01, 0.01)))
			print("  ", rounded)

func _init():
	ProjectSettings.set_setting("rendering/quality/skinning/force_software_skinning", true)
	var arrays = []
	arrays.resize(Mesh.ARRAY_MAX)
	arrays[Mesh.ARRAY_VERTEX] = PoolVector3Array([Vector3(0, 0, 0), Vector3(0, 1, 0), Vector3(0, 2, 0)])
	arrays[Mesh.ARRAY_NORMAL] = PoolVector3Array([Vector3(1, 0, 0), Vector3(1, 0, 0), Vector3(1, 0, 0)])
	var mesh = ArrayMesh.new()
	# Nothing bends this one.
	mesh.add_surface_from_arrays(Mesh.PRIMITIVE_TRIANGLES, arrays)
	# The last vertex names a bone that isn't there.
	arrays[Mesh.ARRAY_BONES] = PoolIntArray([0, 0, 0, 0, 0, 1, 0, 0, 1, 200, 0, 0])
	arrays[Mesh.ARRAY_WEIGHTS] = PoolRealArray([1, 0, 0, 0, 0.5, 0.5, 0, 0, 0.5, 0.5, 0, 0])
	mesh.add_surface_from_arrays(Mesh.PRIMITIVE_TRIANGLES, arrays)
	var skeleton = Skeleton.new()
	for bone in ["lower", "upper"]:
		skeleton.add_bone(bone)
	root.add_child(skeleton)
	var bar = MeshInstance.new()
	bar.mesh = mesh
	skeleton.add_child(bar)
	print("at rest ", bar.get_base() == mesh.get_rid())
	show(bar)
	print("bent")
	skeleton.set_bone_pose(1, Transform(Basis(Vector3(0, 0, PI / 2)), Vector3(0, 0, 4)))
	yield(self, "idle_frame")
	yield(self, "idle_frame")
	show(bar)
	print("without normals, moved while hidden")
	bar.set_software_skinning_transform_normals(false)
	skeleton.hide()
	skeleton.set_bone_pose(1, Transform(Basis(), Vector3(0, 0, 8)))
	yield(self, "idle_frame")
	yield(self, "idle_frame")
	skeleton.show()
	show(bar)
	print("on its own")
	bar.skeleton = NodePath()
	print("  ", bar.get_base() == mesh.get_rid())
	bar.skeleton = ".."
	skeleton.remove_child(bar)
	skeleton.free()
	bar.mesh = null
	bar.mesh = mesh
	bar.free()
	quit()
