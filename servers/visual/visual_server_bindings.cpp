// What scripts see of the rendering server, in the order of the lists that they get: frames and what the renderer keeps here, then
// visual_server_bindings_scene.cpp, visual_server_bindings_canvas.cpp and visual_server_constants.cpp.
#include "core/object/class_db.h"
#include "servers/visual/visual_server.h"

// Publishes the rendering server to scripts. Registration runs through the four binding functions
// in turn and ends with the two frame signals, which carry no arguments. The table for storage
// covers frames, textures, skies, shaders, materials, meshes, skeletons, lights, probes and
// lightmap captures. Most of its entries point straight at a server method, so a script's call
// lands, by virtual dispatch, in the class that implements the server. Where a call fills a list
// or returns a vector, a `_bind` wrapper calls it and repacks the result into an Array. The cull
// wrappers are defined here too, but this table doesn't enter them.
void VisualServer::_bind_methods() {
	_bind_storage_methods();
	_bind_scene_methods();
	_bind_canvas_methods();
	_bind_constants();
	BIND_SIGNAL(MethodInfo("frame_pre_draw"));
	BIND_SIGNAL(MethodInfo("frame_post_draw"));
}

// Shared by the three cull wrappers below. The ids keep their order, and no ids give an empty
// array. Scripts get numbers, not objects, and have to look up the object behind an id themselves.
static Array to_array(const Vector<ObjectID> &p_ids) {
	Array array;
	// Sized first because the loop assigns by index; without it there would be no elements to
	// write to.
	array.resize(p_ids.size());
	for (int i = 0; i < p_ids.size(); ++i) {
		array[i] = p_ids[i];
	}
	return array;
}

// The server fills a list that lives on this stack frame, and each record becomes a dictionary.
// The result is a snapshot: textures made or changed afterwards don't show up in it.
Array VisualServer::_texture_debug_usage_bind() {
	List<TextureInfo> textures;
	texture_debug_usage(&textures);
	Array array;
	for (const TextureInfo &texture : textures) {
		// Made anew in each round. Copies of a Dictionary share their contents, so a single one
		// declared outside the loop would leave the array with the same entry many times over,
		// showing the last texture.
		Dictionary usage;
		// The keys are the interface here: scripts look the values up by these strings, so
		// renaming one breaks them without an error at compile time.
		usage["texture"] = texture.texture;
		usage["width"] = texture.width;
		usage["height"] = texture.height;
		usage["depth"] = texture.depth;
		// Arrives in scripts as the plain number of the `Image::Format` value; 0, for instance, is
		// whichever format the enum puts first.
		usage["format"] = texture.format;
		usage["bytes"] = texture.bytes;
		usage["path"] = texture.path;
		array.push_back(usage);
	}
	return array;
}

// The server writes into a list given by pointer, a form that a script can't pass. The list is
// local, so what is returned has to be built from it before the function ends.
Array VisualServer::_shader_get_param_list_bind(const RID &p_shader) const {
	List<PropertyInfo> params;
	shader_get_param_list(p_shader, &params);
	return convert_property_list(&params);
}

// Boxes are appended in the order of the server's vector, so index 3 in the script's array is
// index 3 there. A surface without such boxes gives an empty array.
Array VisualServer::_mesh_surface_get_skeleton_aabb_bind(const RID &p_mesh, int p_surface) const {
	Array array;
	for (const AABB &box : mesh_surface_get_skeleton_aabb(p_mesh, p_surface)) {
		array.push_back(box);
	}
	return array;
}

// `p_scenario` is handed on as it is, including the empty handle that the header sets as default;
// what that means is decided by the server's cull call and not here. The same holds for the two
// wrappers below.
Array VisualServer::_instances_cull_aabb_bind(const AABB &p_aabb, const RID &p_scenario) const {
	return to_array(instances_cull_aabb(p_aabb, p_scenario));
}

// Takes two points and not a point with a direction: a caller who has a direction must pass `from
// + direction * length` as the second one.
Array VisualServer::_instances_cull_ray_bind(const Vector3 &p_from, const Vector3 &p_to, const RID &p_scenario) const {
	return to_array(instances_cull_ray(p_from, p_to, p_scenario));
}

// Unlike its two neighbours it must convert its input as well, since a script's array may hold
// values of different types. An empty array passes the loop and reaches the server as no planes at
// all.
Array VisualServer::_instances_cull_convex_bind(const Array &p_convex, const RID &p_scenario) const {
	Vector<Plane> planes;
	for (const Variant &v : p_convex) {
		// Checked before the implicit conversion below, which would otherwise be applied to a
		// value of another type. One wrong element drops the whole call: for plane, plane, Vector3
		// the first two are collected, the third leaves with an empty array, and the server isn't
		// asked. To the script that result looks the same as finding nothing.
		FAIL_IF_V(v.get_type() != Variant::PLANE, Array());
		planes.push_back(v);
	}
	return to_array(instances_cull_convex(planes, p_scenario));
}

// In each entry the first string is the name for scripts and the others name the parameters, in
// the order of the C++ signature. The compiler can't compare these strings with the method, so a
// changed signature needs its entry changed by hand. Values after the pointer are defaults for the
// last parameters. They have to be given here even if the header has them, because a pointer to a
// member function carries no default arguments.
void VisualServer::_bind_storage_methods() {
	ClassDB::bind_method({ "force_sync" }, &VisualServer::sync);
	// `force_draw` and `draw` are two names for one method, as are `force_sync` and `sync`. Their
	// defaults are written out twice and have to be kept alike: with both left out, either name
	// calls `draw(true, 0.0)`, and `draw(false)` still gets 0.0 as its step.
	ClassDB::bind_method({ "force_draw", "swap_buffers", "frame_step" }, &VisualServer::draw, true, 0.0);
	ClassDB::bind_method({ "sync" }, &VisualServer::sync);
	ClassDB::bind_method({ "draw", "swap_buffers", "frame_step" }, &VisualServer::draw, true, 0.0);
	// Gives a handle without size or format; those come with `texture_allocate`, and the pixels
	// after that with `texture_set_data`. `texture_create_from_image` starts from an image
	// instead.
	ClassDB::bind_method({ "texture_create" }, &VisualServer::texture_create);
	// The default is mipmaps, repeat and filter, 1 | 2 | 4 = 7. Flags that a script passes replace
	// this value and aren't added to it: passing 4 asks for filtering without mipmaps or repeat.
	ClassDB::bind_method(
			{ "texture_create_from_image", "image", "flags" }, &VisualServer::texture_create_from_image, TEXTURE_FLAGS_DEFAULT);
	// One default for seven parameters, so it belongs to `flags`. Size, depth, format and type
	// have to be given, the depth even for a flat texture.
	ClassDB::bind_method({ "texture_allocate", "texture", "width", "height", "depth_3d", "format", "type", "flags" },
			&VisualServer::texture_allocate, TEXTURE_FLAGS_DEFAULT);
	ClassDB::bind_method({ "texture_set_data", "texture", "image", "layer" }, &VisualServer::texture_set_data, 0);
	// The default covers `layer`, the last parameter, so `dst_mip` has to be given even for the
	// largest level.
	ClassDB::bind_method(
			{ "texture_set_data_partial", "texture", "image", "src_x", "src_y", "src_w", "src_h", "dst_x", "dst_y", "dst_mip", "layer" },
			&VisualServer::texture_set_data_partial, 0);
	// For a cubemap the default side 0 is `CUBEMAP_LEFT`; the other sides follow as 1 to 5 in the
	// order of `CubeMapSide`.
	ClassDB::bind_method({ "texture_get_data", "texture", "cube_side" }, &VisualServer::texture_get_data, 0);
	ClassDB::bind_method({ "texture_set_flags", "texture", "flags" }, &VisualServer::texture_set_flags);
	ClassDB::bind_method({ "texture_get_flags", "texture" }, &VisualServer::texture_get_flags);
	ClassDB::bind_method({ "texture_get_format", "texture" }, &VisualServer::texture_get_format);
	// Scripts get the number of the `TextureType`. `TEXTURE_TYPE_EXTERNAL` takes the 1 although
	// scripts have no name for it, so a cubemap is 2 and a 3D texture 4.
	ClassDB::bind_method({ "texture_get_type", "texture" }, &VisualServer::texture_get_type);
	ClassDB::bind_method({ "texture_get_texid", "texture" }, &VisualServer::texture_get_texid);
	ClassDB::bind_method({ "texture_get_width", "texture" }, &VisualServer::texture_get_width);
	ClassDB::bind_method({ "texture_get_height", "texture" }, &VisualServer::texture_get_height);
	ClassDB::bind_method({ "texture_get_depth", "texture" }, &VisualServer::texture_get_depth);
	ClassDB::bind_method({ "texture_set_size_override", "texture", "width", "height", "depth" }, &VisualServer::texture_set_size_override);
	ClassDB::bind_method({ "texture_set_path", "texture", "path" }, &VisualServer::texture_set_path);
	ClassDB::bind_method({ "texture_get_path", "texture" }, &VisualServer::texture_get_path);
	// Takes no texture, and neither does `textures_keep_original`: both switch a behaviour of the
	// server as a whole, not of one handle.
	ClassDB::bind_method({ "texture_set_shrink_all_x2_on_set_data", "shrink" }, &VisualServer::texture_set_shrink_all_x2_on_set_data);
	ClassDB::bind_method({ "texture_bind", "texture", "number" }, &VisualServer::texture_bind);
	// Bound through the wrapper, because the server's own call wants a pointer to a list of
	// `TextureInfo`. The wrapper is private; its address can be taken here since this function is
	// a member of the class.
	ClassDB::bind_method({ "texture_debug_usage" }, &VisualServer::_texture_debug_usage_bind);
	ClassDB::bind_method({ "textures_keep_original", "enable" }, &VisualServer::textures_keep_original);
	ClassDB::bind_method({ "sky_create" }, &VisualServer::sky_create);
	ClassDB::bind_method({ "sky_set_texture", "sky", "cube_map", "radiance_size" }, &VisualServer::sky_set_texture);

	ClassDB::bind_method({ "shader_create" }, &VisualServer::shader_create);
	ClassDB::bind_method({ "shader_set_code", "shader", "code" }, &VisualServer::shader_set_code);
	ClassDB::bind_method({ "shader_get_code", "shader" }, &VisualServer::shader_get_code);
	ClassDB::bind_method({ "shader_get_param_list", "shader" }, &VisualServer::_shader_get_param_list_bind);
	ClassDB::bind_method(
			{ "shader_set_default_texture_param", "shader", "name", "texture" }, &VisualServer::shader_set_default_texture_param);
	ClassDB::bind_method({ "shader_get_default_texture_param", "shader", "name" }, &VisualServer::shader_get_default_texture_param);
	ClassDB::bind_method({ "material_create" }, &VisualServer::material_create);
	ClassDB::bind_method({ "material_set_shader", "shader_material", "shader" }, &VisualServer::material_set_shader);
	ClassDB::bind_method({ "material_get_shader", "shader_material" }, &VisualServer::material_get_shader);
	ClassDB::bind_method({ "material_set_param", "material", "parameter", "value" }, &VisualServer::material_set_param);
	ClassDB::bind_method({ "material_get_param", "material", "parameter" }, &VisualServer::material_get_param);
	ClassDB::bind_method({ "material_get_param_default", "material", "parameter" }, &VisualServer::material_get_param_default);
	// The header names -128 to 127 as the range of priorities. Nothing on the way from the script
	// to the server's method, as far as this entry goes, clamps the number.
	ClassDB::bind_method({ "material_set_render_priority", "material", "priority" }, &VisualServer::material_set_render_priority);
	ClassDB::bind_method({ "material_set_line_width", "material", "width" }, &VisualServer::material_set_line_width);
	ClassDB::bind_method({ "material_set_next_pass", "material", "next_material" }, &VisualServer::material_set_next_pass);

	ClassDB::bind_method({ "mesh_create" }, &VisualServer::mesh_create);
	// `array_index` is an `ArrayType`. By the layout in the header, a surface with float 3D
	// vertices and compressed normals has 12 + 4 bytes for each vertex: the normal lies at offset
	// 12 and the stride is 16, so the normal of vertex 10 starts at 10 * 16 + 12 = 172.
	ClassDB::bind_method({ "mesh_surface_get_format_offset", "format", "vertex_len", "index_len", "array_index" },
			&VisualServer::mesh_surface_get_format_offset);
	ClassDB::bind_method(
			{ "mesh_surface_get_format_stride", "format", "vertex_len", "index_len" }, &VisualServer::mesh_surface_get_format_stride);
	// The two defaults belong to `blend_shapes` and `compress_format`: no shapes, and packing of
	// normals, tangents, colours, both UVs and weights, but not of vertices, which stay floats. As
	// a number that is 1024 + 2048 + 4096 + 8192 + 16384 + 65536 = 97280. The wrapper returns
	// nothing, so a script can't tell from the call itself whether the surface was added.
	ClassDB::bind_method({ "mesh_add_surface_from_arrays", "mesh", "primitive", "arrays", "blend_shapes", "compress_format" },
			&VisualServer::_mesh_add_surface_from_arrays_bind, Array(), ARRAY_COMPRESS_DEFAULT);
	ClassDB::bind_method({ "mesh_set_blend_shape_count", "mesh", "amount" }, &VisualServer::mesh_set_blend_shape_count);
	ClassDB::bind_method({ "mesh_get_blend_shape_count", "mesh" }, &VisualServer::mesh_get_blend_shape_count);
	ClassDB::bind_method({ "mesh_set_blend_shape_mode", "mesh", "mode" }, &VisualServer::mesh_set_blend_shape_mode);
	ClassDB::bind_method({ "mesh_get_blend_shape_mode", "mesh" }, &VisualServer::mesh_get_blend_shape_mode);
	ClassDB::bind_method({ "mesh_surface_update_region", "mesh", "surface", "offset", "data" }, &VisualServer::mesh_surface_update_region);
	ClassDB::bind_method({ "mesh_surface_set_material", "mesh", "surface", "material" }, &VisualServer::mesh_surface_set_material);
	ClassDB::bind_method({ "mesh_surface_get_material", "mesh", "surface" }, &VisualServer::mesh_surface_get_material);
	ClassDB::bind_method({ "mesh_surface_get_array_len", "mesh", "surface" }, &VisualServer::mesh_surface_get_array_len);
	ClassDB::bind_method({ "mesh_surface_get_array_index_len", "mesh", "surface" }, &VisualServer::mesh_surface_get_array_index_len);
	// One letter apart from `mesh_surface_get_arrays` below: this one hands out the packed vertex
	// bytes, the other the unpacked arrays ordered by `ArrayType`.
	ClassDB::bind_method({ "mesh_surface_get_array", "mesh", "surface" }, &VisualServer::mesh_surface_get_array);
	ClassDB::bind_method({ "mesh_surface_get_index_array", "mesh", "surface" }, &VisualServer::mesh_surface_get_index_array);
	ClassDB::bind_method({ "mesh_surface_get_arrays", "mesh", "surface" }, &VisualServer::mesh_surface_get_arrays);
	ClassDB::bind_method({ "mesh_surface_get_blend_shape_arrays", "mesh", "surface" }, &VisualServer::mesh_surface_get_blend_shape_arrays);
	ClassDB::bind_method({ "mesh_surface_get_format", "mesh", "surface" }, &VisualServer::mesh_surface_get_format);
	ClassDB::bind_method({ "mesh_surface_get_primitive_type", "mesh", "surface" }, &VisualServer::mesh_surface_get_primitive_type);
	ClassDB::bind_method({ "mesh_surface_get_aabb", "mesh", "surface" }, &VisualServer::mesh_surface_get_aabb);
	// Through the wrapper, since the server's call returns a vector of boxes and not an Array.
	ClassDB::bind_method({ "mesh_surface_get_skeleton_aabb", "mesh", "surface" }, &VisualServer::_mesh_surface_get_skeleton_aabb_bind);
	ClassDB::bind_method({ "mesh_remove_surface", "mesh", "index" }, &VisualServer::mesh_remove_surface);
	ClassDB::bind_method({ "mesh_get_surface_count", "mesh" }, &VisualServer::mesh_get_surface_count);
	ClassDB::bind_method({ "mesh_set_custom_aabb", "mesh", "aabb" }, &VisualServer::mesh_set_custom_aabb);
	ClassDB::bind_method({ "mesh_get_custom_aabb", "mesh" }, &VisualServer::mesh_get_custom_aabb);
	ClassDB::bind_method({ "mesh_clear", "mesh" }, &VisualServer::mesh_clear);
	ClassDB::bind_method({ "multimesh_create" }, &VisualServer::multimesh_create);
	// The single default leaves out custom data. `color_format` has none and must be given, with
	// `MULTIMESH_COLOR_NONE` for instances without colours.
	ClassDB::bind_method({ "multimesh_allocate", "multimesh", "instances", "transform_format", "color_format", "custom_data_format" },
			&VisualServer::multimesh_allocate, MULTIMESH_CUSTOM_DATA_NONE);
	ClassDB::bind_method({ "multimesh_get_instance_count", "multimesh" }, &VisualServer::multimesh_get_instance_count);
	ClassDB::bind_method({ "multimesh_set_mesh", "multimesh", "mesh" }, &VisualServer::multimesh_set_mesh);
	ClassDB::bind_method(
			{ "multimesh_instance_set_transform", "multimesh", "index", "transform" }, &VisualServer::multimesh_instance_set_transform);
	// 2D transforms have a name of their own, here and for skeletons, because a binding is found
	// by its name and a script can't choose between C++ overloads.
	ClassDB::bind_method({ "multimesh_instance_set_transform_2d", "multimesh", "index", "transform" },
			&VisualServer::multimesh_instance_set_transform_2d);
	ClassDB::bind_method({ "multimesh_instance_set_color", "multimesh", "index", "color" }, &VisualServer::multimesh_instance_set_color);
	ClassDB::bind_method({ "multimesh_instance_set_custom_data", "multimesh", "index", "custom_data" },
			&VisualServer::multimesh_instance_set_custom_data);
	ClassDB::bind_method({ "multimesh_get_mesh", "multimesh" }, &VisualServer::multimesh_get_mesh);
	ClassDB::bind_method({ "multimesh_get_aabb", "multimesh" }, &VisualServer::multimesh_get_aabb);
	ClassDB::bind_method({ "multimesh_instance_get_transform", "multimesh", "index" }, &VisualServer::multimesh_instance_get_transform);
	ClassDB::bind_method(
			{ "multimesh_instance_get_transform_2d", "multimesh", "index" }, &VisualServer::multimesh_instance_get_transform_2d);
	ClassDB::bind_method({ "multimesh_instance_get_color", "multimesh", "index" }, &VisualServer::multimesh_instance_get_color);
	ClassDB::bind_method({ "multimesh_instance_get_custom_data", "multimesh", "index" }, &VisualServer::multimesh_instance_get_custom_data);
	ClassDB::bind_method({ "multimesh_set_visible_instances", "multimesh", "visible" }, &VisualServer::multimesh_set_visible_instances);
	ClassDB::bind_method({ "multimesh_get_visible_instances", "multimesh" }, &VisualServer::multimesh_get_visible_instances);
	ClassDB::bind_method({ "multimesh_set_as_bulk_array", "multimesh", "array" }, &VisualServer::multimesh_set_as_bulk_array);
	ClassDB::bind_method({ "immediate_create" }, &VisualServer::immediate_create);
	// Opens a run of vertices that `immediate_end` closes. Normal, tangent, colour and UVs are set
	// before the vertex that they belong to. Without a texture the empty handle is passed.
	ClassDB::bind_method({ "immediate_begin", "immediate", "primitive", "texture" }, &VisualServer::immediate_begin, RID());
	ClassDB::bind_method({ "immediate_vertex", "immediate", "vertex" }, &VisualServer::immediate_vertex);
	ClassDB::bind_method({ "immediate_vertex_2d", "immediate", "vertex" }, &VisualServer::immediate_vertex_2d);
	ClassDB::bind_method({ "immediate_normal", "immediate", "normal" }, &VisualServer::immediate_normal);
	ClassDB::bind_method({ "immediate_tangent", "immediate", "tangent" }, &VisualServer::immediate_tangent);
	ClassDB::bind_method({ "immediate_color", "immediate", "color" }, &VisualServer::immediate_color);
	ClassDB::bind_method({ "immediate_uv", "immediate", "tex_uv" }, &VisualServer::immediate_uv);
	ClassDB::bind_method({ "immediate_uv2", "immediate", "tex_uv" }, &VisualServer::immediate_uv2);
	ClassDB::bind_method({ "immediate_end", "immediate" }, &VisualServer::immediate_end);
	ClassDB::bind_method({ "immediate_clear", "immediate" }, &VisualServer::immediate_clear);
	ClassDB::bind_method({ "immediate_set_material", "immediate", "material" }, &VisualServer::immediate_set_material);
	ClassDB::bind_method({ "immediate_get_material", "immediate" }, &VisualServer::immediate_get_material);

	ClassDB::bind_method({ "skeleton_create" }, &VisualServer::skeleton_create);
	// Without the last argument the skeleton is a 3D one. The choice decides which pair of bone
	// calls fits: those with `_2d` in their names deal in 2D transforms.
	ClassDB::bind_method({ "skeleton_allocate", "skeleton", "bones", "is_2d_skeleton" }, &VisualServer::skeleton_allocate, false);
	ClassDB::bind_method({ "skeleton_get_bone_count", "skeleton" }, &VisualServer::skeleton_get_bone_count);
	ClassDB::bind_method({ "skeleton_bone_set_transform", "skeleton", "bone", "transform" }, &VisualServer::skeleton_bone_set_transform);
	ClassDB::bind_method({ "skeleton_bone_get_transform", "skeleton", "bone" }, &VisualServer::skeleton_bone_get_transform);
	ClassDB::bind_method(
			{ "skeleton_bone_set_transform_2d", "skeleton", "bone", "transform" }, &VisualServer::skeleton_bone_set_transform_2d);
	ClassDB::bind_method({ "skeleton_bone_get_transform_2d", "skeleton", "bone" }, &VisualServer::skeleton_bone_get_transform_2d);
	// The kind of a light is settled by which of the three calls makes it; this table has no call
	// that changes it afterwards. The handles look alike to scripts, so the `light_omni_` and
	// `light_directional_` calls rely on the caller to pass the right kind.
	ClassDB::bind_method({ "directional_light_create" }, &VisualServer::directional_light_create);
	ClassDB::bind_method({ "omni_light_create" }, &VisualServer::omni_light_create);
	ClassDB::bind_method({ "spot_light_create" }, &VisualServer::spot_light_create);
	ClassDB::bind_method({ "light_set_color", "light", "color" }, &VisualServer::light_set_color);
	// `param` is the number of a `LightParam`. Scripts have no name for 1, the indirect energy,
	// but it keeps its place: specular is 2 and range is 3.
	ClassDB::bind_method({ "light_set_param", "light", "param", "value" }, &VisualServer::light_set_param);
	ClassDB::bind_method({ "light_set_shadow", "light", "enabled" }, &VisualServer::light_set_shadow);
	ClassDB::bind_method({ "light_set_shadow_color", "light", "color" }, &VisualServer::light_set_shadow_color);
	ClassDB::bind_method({ "light_set_projector", "light", "texture" }, &VisualServer::light_set_projector);
	ClassDB::bind_method({ "light_set_negative", "light", "enable" }, &VisualServer::light_set_negative);
	ClassDB::bind_method({ "light_set_cull_mask", "light", "mask" }, &VisualServer::light_set_cull_mask);
	ClassDB::bind_method({ "light_set_reverse_cull_face_mode", "light", "enabled" }, &VisualServer::light_set_reverse_cull_face_mode);
	ClassDB::bind_method({ "light_set_use_gi", "light", "enabled" }, &VisualServer::light_set_use_gi);
	ClassDB::bind_method({ "light_set_bake_mode", "light", "bake_mode" }, &VisualServer::light_set_bake_mode);
	ClassDB::bind_method({ "light_omni_set_shadow_mode", "light", "mode" }, &VisualServer::light_omni_set_shadow_mode);
	ClassDB::bind_method({ "light_omni_set_shadow_detail", "light", "detail" }, &VisualServer::light_omni_set_shadow_detail);
	ClassDB::bind_method({ "light_directional_set_shadow_mode", "light", "mode" }, &VisualServer::light_directional_set_shadow_mode);
	ClassDB::bind_method({ "light_directional_set_blend_splits", "light", "enable" }, &VisualServer::light_directional_set_blend_splits);
	ClassDB::bind_method({ "light_directional_set_shadow_depth_range_mode", "light", "range_mode" },
			&VisualServer::light_directional_set_shadow_depth_range_mode);

	ClassDB::bind_method({ "reflection_probe_create" }, &VisualServer::reflection_probe_create);
	// 0 updates the probe once and 1 keeps updating it, after `ReflectionProbeUpdateMode`.
	ClassDB::bind_method({ "reflection_probe_set_update_mode", "probe", "mode" }, &VisualServer::reflection_probe_set_update_mode);
	ClassDB::bind_method({ "reflection_probe_set_intensity", "probe", "intensity" }, &VisualServer::reflection_probe_set_intensity);
	ClassDB::bind_method(
			{ "reflection_probe_set_interior_ambient", "probe", "color" }, &VisualServer::reflection_probe_set_interior_ambient);
	ClassDB::bind_method({ "reflection_probe_set_interior_ambient_energy", "probe", "energy" },
			&VisualServer::reflection_probe_set_interior_ambient_energy);
	ClassDB::bind_method({ "reflection_probe_set_interior_ambient_probe_contribution", "probe", "contrib" },
			&VisualServer::reflection_probe_set_interior_ambient_probe_contribution);
	ClassDB::bind_method({ "reflection_probe_set_max_distance", "probe", "distance" }, &VisualServer::reflection_probe_set_max_distance);
	ClassDB::bind_method({ "reflection_probe_set_extents", "probe", "extents" }, &VisualServer::reflection_probe_set_extents);
	ClassDB::bind_method({ "reflection_probe_set_origin_offset", "probe", "offset" }, &VisualServer::reflection_probe_set_origin_offset);
	ClassDB::bind_method({ "reflection_probe_set_as_interior", "probe", "enable" }, &VisualServer::reflection_probe_set_as_interior);
	ClassDB::bind_method(
			{ "reflection_probe_set_enable_box_projection", "probe", "enable" }, &VisualServer::reflection_probe_set_enable_box_projection);
	ClassDB::bind_method({ "reflection_probe_set_enable_shadows", "probe", "enable" }, &VisualServer::reflection_probe_set_enable_shadows);
	ClassDB::bind_method({ "reflection_probe_set_cull_mask", "probe", "layers" }, &VisualServer::reflection_probe_set_cull_mask);
	// The parameter is called `probe` here as well, but a handle from `reflection_probe_create`
	// names another kind of object. To the binding both are plain RIDs, so it can't tell them
	// apart.
	ClassDB::bind_method({ "gi_probe_create" }, &VisualServer::gi_probe_create);
	ClassDB::bind_method({ "gi_probe_set_bounds", "probe", "bounds" }, &VisualServer::gi_probe_set_bounds);
	ClassDB::bind_method({ "gi_probe_get_bounds", "probe" }, &VisualServer::gi_probe_get_bounds);
	ClassDB::bind_method({ "gi_probe_set_cell_size", "probe", "range" }, &VisualServer::gi_probe_set_cell_size);
	ClassDB::bind_method({ "gi_probe_get_cell_size", "probe" }, &VisualServer::gi_probe_get_cell_size);
	ClassDB::bind_method({ "gi_probe_set_to_cell_xform", "probe", "xform" }, &VisualServer::gi_probe_set_to_cell_xform);
	ClassDB::bind_method({ "gi_probe_get_to_cell_xform", "probe" }, &VisualServer::gi_probe_get_to_cell_xform);
	ClassDB::bind_method({ "gi_probe_set_dynamic_data", "probe", "data" }, &VisualServer::gi_probe_set_dynamic_data);
	ClassDB::bind_method({ "gi_probe_get_dynamic_data", "probe" }, &VisualServer::gi_probe_get_dynamic_data);
	ClassDB::bind_method({ "gi_probe_set_dynamic_range", "probe", "range" }, &VisualServer::gi_probe_set_dynamic_range);
	ClassDB::bind_method({ "gi_probe_get_dynamic_range", "probe" }, &VisualServer::gi_probe_get_dynamic_range);
	ClassDB::bind_method({ "gi_probe_set_energy", "probe", "energy" }, &VisualServer::gi_probe_set_energy);
	ClassDB::bind_method({ "gi_probe_get_energy", "probe" }, &VisualServer::gi_probe_get_energy);
	ClassDB::bind_method({ "gi_probe_set_bias", "probe", "bias" }, &VisualServer::gi_probe_set_bias);
	ClassDB::bind_method({ "gi_probe_get_bias", "probe" }, &VisualServer::gi_probe_get_bias);
	ClassDB::bind_method({ "gi_probe_set_normal_bias", "probe", "bias" }, &VisualServer::gi_probe_set_normal_bias);
	ClassDB::bind_method({ "gi_probe_get_normal_bias", "probe" }, &VisualServer::gi_probe_get_normal_bias);
	ClassDB::bind_method({ "gi_probe_set_propagation", "probe", "propagation" }, &VisualServer::gi_probe_set_propagation);
	ClassDB::bind_method({ "gi_probe_get_propagation", "probe" }, &VisualServer::gi_probe_get_propagation);
	ClassDB::bind_method({ "gi_probe_set_interior", "probe", "enable" }, &VisualServer::gi_probe_set_interior);
	// Getters of switches are named with `is_` and not `get_`, here, for compression and for
	// lightmap captures. Scripts call them by these strings, so the pattern can't be evened out
	// without breaking them.
	ClassDB::bind_method({ "gi_probe_is_interior", "probe" }, &VisualServer::gi_probe_is_interior);
	ClassDB::bind_method({ "gi_probe_set_compress", "probe", "enable" }, &VisualServer::gi_probe_set_compress);
	ClassDB::bind_method({ "gi_probe_is_compressed", "probe" }, &VisualServer::gi_probe_is_compressed);
	ClassDB::bind_method({ "lightmap_capture_create" }, &VisualServer::lightmap_capture_create);
	ClassDB::bind_method({ "lightmap_capture_set_bounds", "capture", "bounds" }, &VisualServer::lightmap_capture_set_bounds);
	ClassDB::bind_method({ "lightmap_capture_get_bounds", "capture" }, &VisualServer::lightmap_capture_get_bounds);
	ClassDB::bind_method({ "lightmap_capture_set_octree", "capture", "octree" }, &VisualServer::lightmap_capture_set_octree);
	// Sets the transform apart from the octree's data and its subdivision, which have calls of
	// their own. A script that copies a capture has to carry over all three, besides bounds,
	// energy and the interior switch.
	ClassDB::bind_method({ "lightmap_capture_set_octree_cell_transform", "capture", "xform" },
			&VisualServer::lightmap_capture_set_octree_cell_transform);
	ClassDB::bind_method(
			{ "lightmap_capture_get_octree_cell_transform", "capture" }, &VisualServer::lightmap_capture_get_octree_cell_transform);
	ClassDB::bind_method(
			{ "lightmap_capture_set_octree_cell_subdiv", "capture", "subdiv" }, &VisualServer::lightmap_capture_set_octree_cell_subdiv);
	ClassDB::bind_method({ "lightmap_capture_get_octree_cell_subdiv", "capture" }, &VisualServer::lightmap_capture_get_octree_cell_subdiv);
	ClassDB::bind_method({ "lightmap_capture_get_octree", "capture" }, &VisualServer::lightmap_capture_get_octree);
	ClassDB::bind_method({ "lightmap_capture_set_energy", "capture", "energy" }, &VisualServer::lightmap_capture_set_energy);
	ClassDB::bind_method({ "lightmap_capture_get_energy", "capture" }, &VisualServer::lightmap_capture_get_energy);
	ClassDB::bind_method({ "lightmap_capture_set_interior", "capture", "interior" }, &VisualServer::lightmap_capture_set_interior);
	ClassDB::bind_method({ "lightmap_capture_is_interior", "capture" }, &VisualServer::lightmap_capture_is_interior);
}
