# The rendering server as scripts call it. There is no window: what is stored comes back, and nothing shows.
extends MainLoop

var frames = []

func before_frame():
	frames.append("before")

func after_frame():
	frames.append("after")

func on_drawn(what):
	frames.append(what)

func _initialize():
	var methods = ClassDB.class_get_method_list("VisualServer", true)
	print(methods.size(), " ", methods[0].name, " ", methods[-1].name)
	print(ClassDB.class_get_integer_constant_list("VisualServer", true).size(), " ", VisualServer.LIGHT_PARAM_SPECULAR, " ", VisualServer.ENV_SSAO_BLUR_3x3)

	var image = Image.new()
	image.create(4, 2, false, Image.FORMAT_RGB8)
	var texture = VisualServer.texture_create_from_image(image)
	VisualServer.texture_set_path(texture, "res://somewhere.png")
	print(VisualServer.texture_get_flags(texture) == VisualServer.TEXTURE_FLAGS_DEFAULT, " ", VisualServer.texture_get_data(texture).get_size())
	for usage in VisualServer.texture_debug_usage():
		if usage.texture == texture:
			usage.erase("texture")
			print(usage)
	VisualServer.free_rid(texture)
	print(VisualServer.get_test_texture() == VisualServer.get_test_texture())

	# Calls of all parts take what scripts have, and leave out what has a default.
	var item = VisualServer.canvas_item_create()
	var points = PoolVector2Array([Vector2(), Vector2(1, 0), Vector2(0, 1)])
	VisualServer.canvas_item_add_triangle_array(item, [0, 1, 2], points, [Color(1, 1, 1)])
	VisualServer.canvas_item_add_nine_patch(item, Rect2(), Rect2(), RID(), Vector2(), Vector2())
	print(VisualServer.instances_cull_convex([Plane(1, 0, 0, 1)]), " ", VisualServer.instances_cull_convex([Vector3()]))

	# A world with a cube in it, and somebody who looks at it when frames are drawn.
	var world = VisualServer.scenario_create()
	var cube = VisualServer.instance_create2(VisualServer.get_test_cube(), world)
	VisualServer.instance_attach_object_instance_id(cube, get_instance_id())
	VisualServer.instance_set_transform(cube, Transform(Basis(), Vector3(0, 0, -5)))
	print(VisualServer.instances_cull_ray(Vector3(), Vector3(0, 0, -1), world) == [get_instance_id()], " ", VisualServer.instances_cull_aabb(AABB(Vector3(), Vector3(1, 1, 1)), world))
	var viewport = VisualServer.viewport_create()
	VisualServer.viewport_set_size(viewport, 100, 100)
	VisualServer.viewport_set_update_mode(viewport, VisualServer.VIEWPORT_UPDATE_ALWAYS)
	VisualServer.viewport_attach_camera(viewport, VisualServer.camera_create())
	VisualServer.viewport_set_scenario(viewport, world)
	VisualServer.viewport_set_active(viewport, true)

	var arrays = []
	arrays.resize(VisualServer.ARRAY_MAX)
	var mesh = VisualServer.mesh_create()
	VisualServer.mesh_add_surface_from_arrays(mesh, VisualServer.PRIMITIVE_TRIANGLES, arrays)
	arrays[VisualServer.ARRAY_VERTEX] = points
	arrays[VisualServer.ARRAY_COLOR] = PoolColorArray([Color(1, 0, 0), Color(0, 1, 0), Color(0, 0, 1)])
	VisualServer.mesh_add_surface_from_arrays(mesh, VisualServer.PRIMITIVE_TRIANGLES, arrays)
	print(VisualServer.mesh_get_surface_count(mesh), " ", VisualServer.mesh_surface_get_array(mesh, 0).size())
	print(VisualServer.mesh_surface_get_arrays(mesh, 0))

	VisualServer.connect("frame_pre_draw", self, "before_frame")
	VisualServer.connect("frame_post_draw", self, "after_frame")
	VisualServer.request_frame_drawn_callback(self, "on_drawn", "drawn")
	VisualServer.draw()
	VisualServer.force_draw(false)
	print(frames)
	print(VisualServer.render_loop_enabled, " ", VisualServer.has_feature(VisualServer.FEATURE_SHADERS), " ", VisualServer.get_render_info(VisualServer.INFO_OBJECTS_IN_FRAME))

func _idle(_delta):
	return true
