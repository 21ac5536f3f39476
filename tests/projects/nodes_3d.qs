# 3D nodes as scripts move, dress and look through them.
extends SceneTree

func add(node, parent = root):
	parent.add_child(node)
	return node

func show(name, value):
	if value is Vector3 or value is Vector2:
		value = value.snapped(Vector3(0.001, 0.001, 0.001) if value is Vector3 else Vector2(0.001, 0.001))
	print("  ", name, " ", value)

func _init():
	print("moving")
	var parent = add(Spatial.new())
	parent.translation = Vector3(1, 2, 3)
	parent.scale = Vector3(2, 1, 1)
	parent.rotation_degrees = Vector3(0, 90, 0)
	var node = add(Spatial.new(), parent)
	node.scale = Vector3(1, 2, 3)
	node.look_at_from_position(Vector3(5, 5, 5), Vector3(5, 5, 0), Vector3(0, 1, 0))
	show("scale", node.scale)
	show("place", node.get_global_translation())
	node.look_at(Vector3(5, 9, 5), Vector3(0, 1, 0))
	node.look_at(Vector3(5, 5, 5), Vector3(0, 1, 0))
	node.global_translate(Vector3(1, 0, 0))
	show("place", node.get_global_translation())
	node.set_global_translation(Vector3(7, 7, 7))
	show("place", node.get_global_translation())
	show("there and back", node.to_global(node.to_local(Vector3(3, 1, 4))))
	node.set_identity()
	node.scale = Vector3(2, 1, 1)
	node.translate(Vector3(1, 0, 0))
	show("along its own axis", node.translation)
	node.orthonormalize()
	node.rotate_x(PI / 2)
	node.rotate_object_local(Vector3(0, 1, 0), PI / 2)
	show("turned", node.rotation_degrees)
	node.set_as_toplevel(true)
	node.set_global_rotation_degree(Vector3(0, 90, 0))
	show("turned", node.get_global_rotation_degree())
	node.scale = Vector3(1, 2, 3)
	node.set_global_rotation_degree(Vector3(0, 90, 0))
	show("scale", node.scale)
	print("  ", node.get_world() == root.world)
	parent.remove_child(node)
	print("  ", node.get_world())
	node.free()

	print("meshes")
	var box = add(MeshInstance.new(), parent)
	box.mesh = CubeMesh.new()
	box.set("material/0", CanvasItemMaterial.new())
	print("  ", box.get_surface_material_count(), " ", box.get_active_material(0) == box.get("material/0"), " ", box.get("material/1"))
	print("  ", box.get_transformed_aabb())
	var shaped = ArrayMesh.new()
	shaped.add_blend_shape("smile")
	shaped.add_blend_shape("blink")
	box.mesh = shaped
	box.set("blend_shapes/blink", 0.5)
	for property in box.get_property_list():
		if "/" in property.name:
			print("  ", property.name, " ", box.get(property.name))
	print("  ", box.get_base() == shaped.get_rid(), " ", box.get_surface_material_count())
	box.extra_cull_margin = -1
	box.set_flag(GeometryInstance.FLAG_MAX, true)
	box.set_layer_mask_bit(31, true)
	print("  ", box.layers)

	print("children")
	var solid = MeshInstance.new()
	solid.name = "Solid"
	solid.create_convex_collision()
	solid.mesh = CubeMesh.new()
	solid.create_trimesh_collision()
	solid.create_convex_collision()
	solid.create_debug_tangents()
	for child in solid.get_children():
		var made = child.get_child(0).shape if child is StaticBody else child.mesh
		print("  ", child.get_class(), " ", made.get_class(), " ", made.points.size() if made is ConvexPolygonShape else "")
	print("  ", solid.get_child(2).get_aabb())
	solid.free()

	print("seen")
	var scenario = root.world.scenario
	box.mesh = CubeMesh.new()
	box.set_as_toplevel(true)
	for place in [Vector3(20, 0, 0), Vector3(40, 0, 0)]:
		parent.visible = place.x > 30
		box.translation = place
		yield(self, "idle_frame")
		print("  ", place, " ", VisualServer.instances_cull_aabb(AABB(place, Vector3(1, 1, 1)), scenario).size())
	parent.visible = false
	box.translation = Vector3(60, 0, 0)
	parent.visible = true
	print("  ", VisualServer.instances_cull_aabb(AABB(Vector3(60, 0, 0), Vector3(1, 1, 1)), scenario)[0] == box.get_instance_id())
	parent.free()
	print("  ", VisualServer.instances_cull_aabb(AABB(Vector3(60, 0, 0), Vector3(1, 1, 1)), scenario).size())

	print("lights")
	for light in [DirectionalLight.new(), OmniLight.new(), SpotLight.new()]:
		add(light)
		var defaults = []
		for param in Light.PARAM_MAX:
			defaults.push_back(stepify(light.get_param(param), 0.001))
		print("  ", light.get_class(), " ", defaults, " ", light.get_transformed_aabb())
		light.translation = Vector3(3, 7, -1)
		light.rotation_degrees = Vector3(10, 20, 30)
		light.notification(29)
		show("placed", light.translation)
		show("placed", light.rotation_degrees)

	print("looking")
	root.size = Vector2(200, 100)
	var camera = Camera.new()
	print("  ", camera.project_position(Vector2(), 1))
	add(camera)
	camera.translation = Vector3(0, 0, 10)
	camera.frustum_offset.x = 1
	for projection in [Camera.PROJECTION_PERSPECTIVE, Camera.PROJECTION_ORTHOGONAL, Camera.PROJECTION_FRUSTUM]:
		camera.projection = projection
		camera.fov = 90
		camera.size = 4
		for point in [Vector2(100, 50), Vector2(200, 0)]:
			show("ray", camera.project_ray_origin(point))
			show("to", camera.project_ray_normal(point))
			show("at 5", camera.project_position(point, 5))
			show("back", camera.unproject_position(camera.project_position(point, 5)))
		show("planes", camera.get_frustum().size())
	camera.projection = Camera.PROJECTION_PERSPECTIVE
	root.set_size_override(true, Vector2(100, 100))
	root.set_size_override_stretch(true)
	var point = camera.unproject_position(Vector3(5, 0, 0))
	show("stretched", point)
	show("to", camera.project_ray_normal(point) * sqrt(5))
	root.set_size_override(false)
	print("  ", camera.is_position_behind(Vector3(0, 0, 9.98)), " ", camera.is_position_behind(Vector3(0, 0, 9.9)))

	print("hearing")
	var tracker = SpatialVelocityTracker.new()
	tracker.track_physics_step = true
	for i in 6:
		tracker.update_position(Vector3(9, 9, 9))
		tracker.update_position(Vector3(i, 0, 0))
		yield(self, "physics_frame")
	show("speed", tracker.get_tracked_linear_velocity())
	tracker.reset(Vector3())
	show("speed", tracker.get_tracked_linear_velocity())
	quit()
