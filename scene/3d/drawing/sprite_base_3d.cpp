/*
 * Draws a flat picture by keeping one mesh of four vertices and one material on the rendering
 * server and rewriting their contents. A setter stores its value and calls _queue_update, which
 * books one deferred _im_update; that runs the derived class's _draw_quad, which hands a texture
 * and two rectangles to _write_quad. There they become corners, texture coordinates and a colour,
 * which are packed into vertex_buffer and sent off. Colours multiply down a chain of parent and
 * child sprites, with color_dirty marking stale ones. Picking uses the same _get_corners, so it
 * agrees with the picture on axis and pixel size.
 */
#include "scene/3d/drawing/sprite_base_3d.h"

#include "core/object/class_db.h"
#include "scene/textures/atlas_texture.h"
#include "scene/tree/call_soon.h"

#include <cstring>

// Without a server both RIDs stay empty and stride stays 0, which later makes _write_quad return
// early.
SpriteBase3D::SpriteBase3D() {
	VisualServer *server = VisualServer::get_singleton();
	if (!server) {
		return;
	}
	material = server->material_create();
	const std::pair<const char *, Variant> params[] = {
		{ "albedo", Color(1, 1, 1, 1) },
		{ "specular", 0.5 },
		{ "metallic", 0.0 },
		{ "roughness", 1.0 },
		{ "uv1_offset", Vector3(0, 0, 0) },
		{ "uv1_scale", Vector3(1, 1, 1) },
		{ "uv2_offset", Vector3(0, 0, 0) },
		{ "uv2_scale", Vector3(1, 1, 1) },
		{ "alpha_scissor_threshold", 0.98 },
	};
	for (const auto &[name, value] : params) {
		server->material_set_param(material, name, value);
	}

	PoolVector<Vector3> points;
	PoolVector<float> tangents;
	PoolVector<Color> colors;
	PoolVector<Vector2> uvs;
	// Only the number and kind of the values matter here, since _write_quad writes over them. A
	// tangent takes four floats, so 16 go in for four vertices; the zero points serve as normals
	// too, because both are arrays of Vector3.
	for (int i = 0; i < 4; ++i) {
		points.push_back(Vector3());
		colors.push_back(Color(1, 1, 1, 1));
		uvs.push_back(Vector2());
		for (int k = 0; k < 4; ++k) {
			tangents.push_back(0);
		}
	}
	Array arrays;
	arrays.resize(VisualServer::ARRAY_MAX);
	arrays[VisualServer::ARRAY_VERTEX] = points;
	arrays[VisualServer::ARRAY_NORMAL] = points;
	arrays[VisualServer::ARRAY_TANGENT] = tangents;
	arrays[VisualServer::ARRAY_COLOR] = colors;
	arrays[VisualServer::ARRAY_TEX_UV] = uvs;
	mesh = server->mesh_create();
	// Pictures may be larger than what half as many bits for the texture's coordinates are good for.
	server->mesh_add_surface_from_arrays(mesh, VisualServer::PRIMITIVE_TRIANGLE_FAN, arrays, Array(),
			VisualServer::ARRAY_COMPRESS_DEFAULT & ~VisualServer::ARRAY_COMPRESS_TEX_UV);
	// The server's own bytes become the buffer that _write_quad patches, so it need not build a
	// vertex layout itself.
	vertex_buffer = server->mesh_surface_get_array(mesh, 0);
	// The call returns the distance between vertices and fills array_offsets, so a change of
	// format above moves the places that _write_quad writes to. The size of each value written
	// there still has to be changed by hand.
	stride = server->mesh_surface_make_offsets_from_format(server->mesh_surface_get_format(mesh, 0),
			server->mesh_surface_get_array_len(mesh, 0), server->mesh_surface_get_array_index_len(mesh, 0), array_offsets);
}

// The instance lets go of the mesh before the mesh is freed. A valid mesh stands for a valid
// material as well, because the constructor makes both or neither.
SpriteBase3D::~SpriteBase3D() {
	if (VisualServer *server = VisualServer::get_singleton(); server && mesh.is_valid()) {
		server->instance_set_base(get_instance(), RID());
		server->free(mesh);
		server->free(material);
	}
}

void SpriteBase3D::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			parent_sprite = Object::cast_to<SpriteBase3D>(get_parent());
			// A parent of another kind gives null, and the chain of colours then starts at this
			// sprite.
			if (parent_sprite) {
				child_element = parent_sprite->child_sprites.push_back(this);
			}
			// Another parent has another colour.
			color_dirty = true;
			// Draws at once when nothing is booked; otherwise the booked call draws with the new
			// parent's colour anyway.
			if (!update_pending) {
				_im_update();
			}
			break;
		case NOTIFICATION_EXIT_TREE:
			// The stored element takes this sprite out of the parent's list without a search.
			// Clearing both pointers keeps a second exit, or a later colour lookup, from touching
			// a parent that may be gone.
			if (parent_sprite) {
				parent_sprite->child_sprites.erase(child_element);
				parent_sprite = nullptr;
				child_element = nullptr;
			}
			break;
	}
}

// The picking mesh goes even when an update is already booked, for it may have been made after
// that booking and before this change. A derived class has to call this whenever its get_item_rect
// changes, or picking keeps the old shape.
void SpriteBase3D::_queue_update() {
	triangle_mesh.unref();
	if (!update_pending) {
		update_pending = true;
		call_soon(this, "_im_update");
	}
}

void SpriteBase3D::_im_update() {
	_draw_quad();
	// During a booked call the flag is still set while _draw_quad runs, so a request made in there
	// books no second call.
	update_pending = false;
}

// Climbs until it meets a clean sprite or the top of the chain, and leaves the sprites it passed
// clean. With a red of 0.5 above and 0.5 here the result is 0.25. Opacity is left out, so it
// doesn't reach the children, while the alpha of modulate does.
Color SpriteBase3D::_get_accumulated_color() {
	if (color_dirty) {
		const Color above = parent_sprite ? parent_sprite->_get_accumulated_color() : Color(1, 1, 1, 1);
		accumulated_color = Color(above.r * modulate.r, above.g * modulate.g, above.b * modulate.b, above.a * modulate.a);
		color_dirty = false;
	}
	return accumulated_color;
}

void SpriteBase3D::_propagate_color_dirty() {
	// Stopping here relies on a rule: below a dirty sprite the others are dirty too. It holds
	// because working out a child's colour first cleans the sprites above it.
	if (color_dirty) {
		return;
	}
	color_dirty = true;
	_queue_update();
	for (SpriteBase3D *child : child_sprites) {
		child->_propagate_color_dirty();
	}
}

// Turns pixels into space, with y pointing up in the rectangle. For position (-32, -16), size (64,
// 32) and a pixel size of 0.01, from is (-0.32, -0.16) and to is (0.32, 0.16), so on the Z axis
// the first corner is (-0.32, 0.16, 0). The order is upper left, upper right, lower right, lower
// left; the texture coordinates and both triangle layouts depend on it.
SpriteBase3D::Corners SpriteBase3D::_get_corners(const Rect2 &p_rect) const {
	const Vector2 from = p_rect.position * pixel_size, to = (p_rect.position + p_rect.size) * pixel_size;
	const Vector2 plane[4] = { Vector2(from.x, to.y), to, Vector2(to.x, from.y), from };
	Corners corners;
	for (int i = 0; i < 4; ++i) {
		const Vector2 &point = plane[i];
		switch (axis) {
			// Seen from +X, the picture's right side points to -Z, hence the minus sign; for the Y
			// axis it is the picture's upper side that points to -Z.
			case Vector3::AXIS_X: corners.position[i] = Vector3(0, point.y, -point.x); break;
			case Vector3::AXIS_Y: corners.position[i] = Vector3(point.x, 0, -point.y); break;
			case Vector3::AXIS_Z: corners.position[i] = Vector3(point.x, point.y, 0); break;
		}
	}
	return corners;
}

// Bounds the value before the cast, because converting a float that doesn't fit into the byte is
// undefined. A channel of 2.0 gives 255, 0.5 gives 127 since the fraction is dropped, and negative
// values or NaN give 0.
static uint8_t to_color_byte(float p_channel) {
	const double value = double(p_channel) * 255.0;
	return value > 0 ? uint8_t(MIN(value, 255.0)) : 0;
}

void SpriteBase3D::_write_quad(const Ref<Texture> &p_texture, const Rect2 &p_rect, const Rect2 &p_src_rect, int p_binormal_sign) {
	Rect2 rect, source;
	// The mapping has to come first, as it fills rect and source for the tests after it. The test
	// for a stride of 0 is needed on its own: without a server the buffer is empty and 0 < 0 would
	// let it pass. Returning here leaves the instance without a base if _draw_quad has taken it
	// away.
	if (!p_texture->map_rect_region(p_rect, p_src_rect, rect, source) || rect.size.x == 0 || rect.size.y == 0 ||
			vertex_buffer.size() < int(stride * 4) || stride == 0) {
		return;
	}
	// Textures leave their margins where they are in a picture that isn't mirrored and has y pointing down.
	const Vector2 other_side = p_rect.position + (p_rect.position + p_rect.size - rect.position - rect.size);
	if (flip_h) {
		rect.position.x = other_side.x;
	}
	// The condition is the reverse of the one for x: y points up here, so an unflipped picture
	// needs its margins swapped, and a flipped one has them right already.
	if (!flip_v) {
		rect.position.y = other_side.y;
	}
	Vector2 texture_size = p_texture->get_size();
	// For a part of an atlas, source counts in pixels of the whole atlas, so that is the size to
	// divide by. In an atlas 256 wide, a source at x = 64 gives 0.25; the part's own width would
	// give a wrong place.
	if (const Ref<AtlasTexture> part = p_texture; part.is_valid() && part->get_atlas().is_valid()) {
		texture_size = Vector2(part->get_atlas()->get_width(), part->get_atlas()->get_height());
	}
	const Vector2 from = source.position / texture_size, to = (source.position + source.size) / texture_size;
	// In the order of Corners. Here v grows downwards, so from belongs to the upper left corner
	// although it is the lower left one in _get_corners.
	Vector2 uvs[4] = { from, Vector2(to.x, from.y), to, Vector2(from.x, to.y) };
	if (flip_h) {
		SWAP(uvs[0], uvs[1]);
		SWAP(uvs[2], uvs[3]);
	}
	if (flip_v) {
		SWAP(uvs[0], uvs[3]);
		SWAP(uvs[1], uvs[2]);
	}

	Color color = _get_accumulated_color();
	// Applied to a copy, so the cached colour that children multiply by stays free of this
	// sprite's opacity.
	color.a *= opacity;
	const uint8_t color_bytes[4] = { to_color_byte(color.r), to_color_byte(color.g), to_color_byte(color.b), to_color_byte(color.a) };
	int8_t normal[4] = {};
	// In a signed byte 127 stands for 1.0. The index is in range because set_axis turns other
	// values away.
	normal[axis] = 127;
	// Points the way the unflipped picture's right side does: +X for the Y and Z axes, -Z for the
	// X axis. The fourth byte is the binormal's sign, so p_binormal_sign should be 1 or -1.
	const int8_t tangent[4] = { int8_t(axis == Vector3::AXIS_X ? 0 : 127), 0, int8_t(axis == Vector3::AXIS_X ? -127 : 0),
		int8_t(p_binormal_sign * 127) };
	const Corners corners = _get_corners(rect);
	// Starts as a point on the first corner; a default box would also take in the origin, which a
	// sprite with an offset may not touch.
	aabb = AABB(corners.position[0], Vector3());
	{
		// The block ends the write access before the buffer is handed to the server. Sizes copied
		// here match the format chosen in the constructor: three floats for a position, four bytes
		// each for normal, tangent and colour, and two full floats for texture coordinates.
		const PoolVector<uint8_t>::Write write = vertex_buffer.write();
		for (int i = 0; i < 4; ++i) {
			uint8_t *vertex = write.ptr() + i * stride;
			const float position[3] = { float(corners.position[i].x), float(corners.position[i].y), float(corners.position[i].z) };
			const float uv[2] = { float(uvs[i].x), float(uvs[i].y) };
			std::memcpy(vertex + array_offsets[VisualServer::ARRAY_VERTEX], position, sizeof(position));
			std::memcpy(vertex + array_offsets[VisualServer::ARRAY_NORMAL], normal, sizeof(normal));
			std::memcpy(vertex + array_offsets[VisualServer::ARRAY_TANGENT], tangent, sizeof(tangent));
			std::memcpy(vertex + array_offsets[VisualServer::ARRAY_COLOR], color_bytes, sizeof(color_bytes));
			std::memcpy(vertex + array_offsets[VisualServer::ARRAY_TEX_UV], uv, sizeof(uv));
			aabb.expand_to(corners.position[i]);
		}
	}
	VisualServer *server = VisualServer::get_singleton();
	server->mesh_surface_update_region(mesh, 0, 0, vertex_buffer);
	// The mesh was created with all its points at zero, so its bounds have to be given anew with
	// the vertices.
	server->mesh_set_custom_aabb(mesh, aabb);
	// Puts the mesh back on the instance; until then a sprite whose _draw_quad cleared the base
	// shows nothing.
	set_base(mesh);
	_choose_shader();
	server->material_set_param(material, "texture_albedo", p_texture->get_rid());
	server->instance_set_surface_material(get_instance(), 0, material);
}

void SpriteBase3D::_choose_shader() {
	// Only the shader is borrowed from the shared material. The parameters stay in this sprite's
	// own one, so sprites with equal flags can show different textures. ALPHA_CUT_DISABLED and
	// BILLBOARD_DISABLED are passed as both of their tests being false.
	const RID shared = SpatialMaterial::get_shared_2d_material(flags[FLAG_SHADED], flags[FLAG_TRANSPARENT], flags[FLAG_DOUBLE_SIDED],
			alpha_cut == ALPHA_CUT_DISCARD, alpha_cut == ALPHA_CUT_OPAQUE_PREPASS, billboard == SpatialMaterial::BILLBOARD_ENABLED,
			billboard == SpatialMaterial::BILLBOARD_FIXED_Y);
	VisualServer *server = VisualServer::get_singleton();
	server->material_set_shader(material, server->material_get_shader(shared));
}

// Kept until _queue_update drops it. An empty rectangle gives a null reference and is tried again
// on the next call. The mesh covers all of get_item_rect, without the trimming that _write_quad
// gets from map_rect_region.
Ref<TriangleMesh> SpriteBase3D::generate_triangle_mesh() {
	if (triangle_mesh.is_valid()) {
		return triangle_mesh;
	}
	const Rect2 rect = get_item_rect();
	if (rect.size.x == 0 || rect.size.y == 0) {
		return Ref<TriangleMesh>();
	}
	const Corners corners = _get_corners(rect);
	PoolVector<Vector3> faces;
	// The same two triangles as the fan that is drawn: both share corner 0 and the diagonal to
	// corner 2.
	for (const int i : { 0, 1, 2, 0, 2, 3 }) {
		faces.push_back(corners.position[i]);
	}
	triangle_mesh = Ref<TriangleMesh>(memnew(TriangleMesh));
	triangle_mesh->create(faces);
	return triangle_mesh;
}

void SpriteBase3D::set_centered(bool p_centered) {
	centered = p_centered;
	_queue_update();
}

void SpriteBase3D::set_offset(const Vector2 &p_offset) {
	offset = p_offset;
	_queue_update();
}

void SpriteBase3D::set_flip_h(bool p_flip) {
	flip_h = p_flip;
	_queue_update();
}

void SpriteBase3D::set_flip_v(bool p_flip) {
	flip_v = p_flip;
	_queue_update();
}

void SpriteBase3D::set_modulate(const Color &p_modulate) {
	modulate = p_modulate;
	_propagate_color_dirty();
	// Needed besides the line above, which returns without booking anything when the colour is
	// already dirty.
	_queue_update();
}

void SpriteBase3D::set_opacity(float p_opacity) {
	opacity = p_opacity;
	_queue_update();
}

void SpriteBase3D::set_pixel_size(float p_pixel_size) {
	pixel_size = p_pixel_size;
	_queue_update();
}

void SpriteBase3D::set_axis(Vector3::Axis p_axis) {
	// _write_quad uses the axis as an index, and _get_corners has no case for other values.
	FAIL_INDEX(p_axis, 3);
	axis = p_axis;
	_queue_update();
}

void SpriteBase3D::set_draw_flag(DrawFlags p_flag, bool p_enabled) {
	FAIL_INDEX(p_flag, FLAG_MAX);
	flags[p_flag] = p_enabled;
	_queue_update();
}

bool SpriteBase3D::get_draw_flag(DrawFlags p_flag) const {
	FAIL_INDEX_V(p_flag, FLAG_MAX, false);
	return flags[p_flag];
}

void SpriteBase3D::set_alpha_cut_mode(AlphaCutMode p_mode) {
	FAIL_INDEX(p_mode, 3);
	alpha_cut = p_mode;
	_queue_update();
}

void SpriteBase3D::set_billboard_mode(SpatialMaterial::BillboardMode p_mode) {
	// _choose_shader tells just these three modes apart; a further one would be drawn as if
	// billboards were disabled.
	FAIL_INDEX(p_mode, 3);
	billboard = p_mode;
	_queue_update();
}

void SpriteBase3D::_bind_methods() {
	ClassDB::bind_method({ "set_centered", "centered" }, &SpriteBase3D::set_centered);
	ClassDB::bind_method({ "is_centered" }, &SpriteBase3D::is_centered);
	ClassDB::bind_method({ "set_offset", "offset" }, &SpriteBase3D::set_offset);
	ClassDB::bind_method({ "get_offset" }, &SpriteBase3D::get_offset);
	ClassDB::bind_method({ "set_flip_h", "flip_h" }, &SpriteBase3D::set_flip_h);
	ClassDB::bind_method({ "is_flipped_h" }, &SpriteBase3D::is_flipped_h);
	ClassDB::bind_method({ "set_flip_v", "flip_v" }, &SpriteBase3D::set_flip_v);
	ClassDB::bind_method({ "is_flipped_v" }, &SpriteBase3D::is_flipped_v);
	ClassDB::bind_method({ "set_modulate", "modulate" }, &SpriteBase3D::set_modulate);
	ClassDB::bind_method({ "get_modulate" }, &SpriteBase3D::get_modulate);
	ClassDB::bind_method({ "set_opacity", "opacity" }, &SpriteBase3D::set_opacity);
	ClassDB::bind_method({ "get_opacity" }, &SpriteBase3D::get_opacity);
	ClassDB::bind_method({ "set_pixel_size", "pixel_size" }, &SpriteBase3D::set_pixel_size);
	ClassDB::bind_method({ "get_pixel_size" }, &SpriteBase3D::get_pixel_size);
	ClassDB::bind_method({ "set_axis", "axis" }, &SpriteBase3D::set_axis);
	ClassDB::bind_method({ "get_axis" }, &SpriteBase3D::get_axis);
	ClassDB::bind_method({ "set_draw_flag", "flag", "enabled" }, &SpriteBase3D::set_draw_flag);
	ClassDB::bind_method({ "get_draw_flag", "flag" }, &SpriteBase3D::get_draw_flag);
	ClassDB::bind_method({ "set_alpha_cut_mode", "mode" }, &SpriteBase3D::set_alpha_cut_mode);
	ClassDB::bind_method({ "get_alpha_cut_mode" }, &SpriteBase3D::get_alpha_cut_mode);
	ClassDB::bind_method({ "set_billboard_mode", "mode" }, &SpriteBase3D::set_billboard_mode);
	ClassDB::bind_method({ "get_billboard_mode" }, &SpriteBase3D::get_billboard_mode);
	ClassDB::bind_method({ "get_item_rect" }, &SpriteBase3D::get_item_rect);
	ClassDB::bind_method({ "generate_triangle_mesh" }, &SpriteBase3D::generate_triangle_mesh);
	ClassDB::bind_method({ "_queue_update" }, &SpriteBase3D::_queue_update);
	// Has to stay bound under this name, because _queue_update has it called by name.
	ClassDB::bind_method({ "_im_update" }, &SpriteBase3D::_im_update);

	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "centered"), "set_centered", "is_centered");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "offset"), "set_offset", "get_offset");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "flip_h"), "set_flip_h", "is_flipped_h");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "flip_v"), "set_flip_v", "is_flipped_v");
	BIND_PROPERTY(PropertyInfo(Variant::COLOR, "modulate"), "set_modulate", "get_modulate");
	// The range is a hint for the editor; set_opacity itself doesn't clamp, and to_color_byte
	// bounds the final alpha.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "opacity", PROPERTY_HINT_RANGE, "0,1,0.01"), "set_opacity", "get_opacity");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "pixel_size", PROPERTY_HINT_RANGE, "0.0001,128,0.0001"), "set_pixel_size", "get_pixel_size");
	// The names stand in the order of the enum's values, so moving one would make it select
	// another axis.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "axis", PROPERTY_HINT_ENUM, "X-Axis,Y-Axis,Z-Axis"), "set_axis", "get_axis");
	BIND_GROUP("Flags", "");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "billboard", PROPERTY_HINT_ENUM, "Disabled,Enabled,Y-Billboard"), "set_billboard_mode",
			"get_billboard_mode");
	// The three flags share one setter and getter, and the last argument is passed on as p_flag.
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "transparent"), "set_draw_flag", "get_draw_flag", FLAG_TRANSPARENT);
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "shaded"), "set_draw_flag", "get_draw_flag", FLAG_SHADED);
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "double_sided"), "set_draw_flag", "get_draw_flag", FLAG_DOUBLE_SIDED);
	BIND_PROPERTY(PropertyInfo(Variant::INT, "alpha_cut", PROPERTY_HINT_ENUM, "Disabled,Discard,Opaque Pre-Pass"), "set_alpha_cut_mode",
			"get_alpha_cut_mode");

	BIND_ENUM_CONSTANT(FLAG_TRANSPARENT);
	BIND_ENUM_CONSTANT(FLAG_SHADED);
	BIND_ENUM_CONSTANT(FLAG_DOUBLE_SIDED);
	BIND_ENUM_CONSTANT(FLAG_MAX);

	BIND_ENUM_CONSTANT(ALPHA_CUT_DISABLED);
	BIND_ENUM_CONSTANT(ALPHA_CUT_DISCARD);
	BIND_ENUM_CONSTANT(ALPHA_CUT_OPAQUE_PREPASS);
}
