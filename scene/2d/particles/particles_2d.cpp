/*
 * Keeps a particle system on the rendering server in step with the settings of a node in the
 * plane. The constructor asks the server for the system and the destructor gives it back; in
 * between, the setters check a value, keep it and send it on under the same `particles_rid`. The
 * server works in three dimensions, so rectangles and transforms gain a flat third axis on the way
 * there and lose it on the way back. Textures take another path: they are kept here and handed
 * over when the node is drawn.
 */
#include "scene/2d/particles/particles_2d.h"

#include "core/engine/os.h"
#include "core/object/property_table.h"
#include "scene/materials/canvas_item_material.h"

// The class registry makes nodes, too, to look at their defaults, and may do so without servers.
Particles2D::Particles2D() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		// The identifier must exist before the next two calls, which send their values to it.
		particles_rid = server->particles_create();
		_send_defaults(8, 1);
		// Reaches from (-100, -100) to (100, 100), so the node's origin lies in the middle. The
		// setter uses the server without a test, which is why it is called inside this block.
		set_visibility_rect(Rect2(-100, -100, 200, 200));
	}
}

Particles2D::~Particles2D() {
	// A node made without a server has no valid identifier, and the server may also be gone by
	// now. Both cases leave nothing to free.
	if (VisualServer *server = VisualServer::get_singleton(); server && particles_rid.is_valid()) {
		server->free(particles_rid);
	}
}

// Takes 1 to `MAX_PARTICLES`, both included. A value outside leaves the old maximum in force.
void Particles2D::hvk_set_max_amount(int p_max_amount) {
	FAIL_IF(p_max_amount < 1, "Max Amount of particles cannot be smaller than 1.");
	FAIL_IF(p_max_amount > MAX_PARTICLES, "Max Amount of particles cannot be greater than " + itos(MAX_PARTICLES) + ".");
	_set_max_amount(p_max_amount);
}

// Tests the lower bound alone, because the maximum amount takes care of the upper one.
void Particles2D::set_amount(int p_amount) {
	FAIL_IF(p_amount < 1, "Amount of particles cannot be smaller than 1.");
	_set_amount(p_amount);
}

void Particles2D::set_lifetime(float p_lifetime) {
	FAIL_IF(p_lifetime <= 0, "Particles lifetime must be greater than 0.");
	_set_and_send(lifetime, p_lifetime, &VisualServer::particles_set_lifetime);
}

void Particles2D::set_use_local_coordinates(bool p_enable) {
	_set_and_send(local_coords, p_enable, &VisualServer::particles_set_use_local_coordinates);
	// Only particles that stay in the world need to know where the node is, so transform
	// notifications are asked for just in that case.
	set_notify_transform(!p_enable);
	// Sends the present transform at once, since the next notification may not come until the node
	// moves. Outside the tree there is no global transform to send.
	if (!p_enable && is_inside_tree()) {
		_update_emission_transform();
	}
}

void Particles2D::_update_emission_transform() {
	const Transform2D place = get_global_transform();
	// Puts a vector of the plane into space at depth 0. A node at (30, 40) that is neither turned
	// nor scaled sends the unit basis and the origin (30, 40, 0). The third column is (0, 0, 1)
	// rather than zero, so that the basis does not lose a dimension.
	const auto widen = [](const Vector2 &p_vector) { return Vector3(p_vector.x, p_vector.y, 0); };
	VisualServer::get_singleton()->particles_set_emission_transform(
			particles_rid, Transform(Basis::from_columns(widen(place[0]), widen(place[1]), Vector3(0, 0, 1)), widen(place[2])));
}

void Particles2D::set_process_material(const Ref<Material> &p_material) {
	// The cast gives null for another kind of material, which then passes unchanged. Gravity of
	// exactly (0, -9.8, 0) without the flag is taken as the sign of an untouched material. Once
	// the flag is set the test fails, so giving the same material again alters nothing.
	if (const Ref<ParticlesMaterial> material = p_material; material.is_valid() && !material->get_flag(ParticlesMaterial::FLAG_DISABLE_Z) &&
			material->get_gravity() == Vector3(0, -9.8f, 0)) {
		material->set_flag(ParticlesMaterial::FLAG_DISABLE_Z, true);
		// The y axis points down in the plane, hence the positive sign. The resource itself is
		// changed, so whoever else uses this material sees the new gravity too.
		material->set_gravity(Vector3(0, 98, 0));
	}
	_set_process_material(p_material);
}

void Particles2D::set_visibility_rect(const Rect2 &p_visibility_rect) {
	visibility_rect = p_visibility_rect;
	const Vector2 &position = visibility_rect.position, &size = visibility_rect.size;
	// The box has no depth. The rectangle set by the constructor becomes a box at (-100, -100, 0)
	// with the size (200, 200, 0).
	VisualServer::get_singleton()->particles_set_custom_aabb(
			particles_rid, AABB(Vector3(position.x, position.y, 0), Vector3(size.x, size.y, 0)));
	update();
}

Rect2 Particles2D::capture_rect() const {
	// The way back from a box to a rectangle: x and y are kept and the depth is dropped.
	const AABB box = VisualServer::get_singleton()->particles_get_current_aabb(particles_rid);
	return Rect2(box.position.x, box.position.y, box.size.x, box.size.y);
}

void Particles2D::set_texture(const Ref<Texture> &p_texture) {
	texture = p_texture;
	// The texture reaches the server with the draw notification, so a redraw has to be requested
	// for the change to show.
	update();
}

void Particles2D::set_normal_map(const Ref<Texture> &p_texture) {
	normal_map = p_texture;
	update();
}

void Particles2D::_notification(int p_what) {
	if (p_what == NOTIFICATION_DRAW) {
		// Hands over the identifier of the whole system, not single particles. An empty `RID`
		// stands for a texture that is not set.
		VisualServer::get_singleton()->canvas_item_add_particles(get_canvas_item(), particles_rid,
				texture.is_valid() ? texture->get_rid() : RID(), normal_map.is_valid() ? normal_map->get_rid() : RID());
	} else if (p_what == NOTIFICATION_TRANSFORM_CHANGED) {
		// Comes while `set_use_local_coordinates` has notifications turned on, that is, for
		// particles that stay in the world.
		_update_emission_transform();
	} else {
		// Drawing and transform changes end above and do not reach the common handler.
		_notify_common(p_what);
	}
}

// Each warning is a point of a list; there are no texts to go with them.
String Particles2D::get_configuration_warning() const {
	const String warning = Node2D::get_configuration_warning();
	// Parts this point from the warnings of the base class, if there are any.
	const String separator = warning.empty() ? "" : "\n\n";
	if (OS::get_singleton()->get_current_video_driver() == OS::VIDEO_DRIVER_GLES2) {
		return warning + separator;
	}
	const Ref<Material> material = get_material();
	const Ref<CanvasItemMaterial> canvas_material = material;
	// A `CanvasItemMaterial` counts if its particle animation is on. Another kind of material is
	// given the benefit of the doubt, and no material at all counts as not showing frames.
	const bool shows_frames = material.is_valid() && (canvas_material.is_null() || canvas_material->get_particles_animation());
	// One point covers both cases: no process material, or animated particles that the canvas
	// material does not show as frames.
	return process_material.is_null() || (!shows_frames && _is_animated()) ? warning + separator + "- " : warning;
}

void Particles2D::_bind_methods() {
	_bind_common_methods("secs");
	ClassDB::bind_method({ "set_visibility_rect", "visibility_rect" }, &Particles2D::set_visibility_rect);
	ClassDB::bind_method({ "get_visibility_rect" }, &Particles2D::get_visibility_rect);
	ClassDB::bind_method({ "set_texture", "texture" }, &Particles2D::set_texture);
	ClassDB::bind_method({ "get_texture" }, &Particles2D::get_texture);
	ClassDB::bind_method({ "set_normal_map", "texture" }, &Particles2D::set_normal_map);
	ClassDB::bind_method({ "get_normal_map" }, &Particles2D::get_normal_map);
	ClassDB::bind_method({ "capture_rect" }, &Particles2D::capture_rect);

	// Spelled out because the hint fields come after the usage in a row, and a row cannot give
	// them without it.
	constexpr uint32_t USAGE = PROPERTY_USAGE_DEFAULT;
	// Setters and getters are named by the strings they are bound under, so a binding and its row
	// must change together.
	static constexpr PropertyRow PROPERTIES[] = {
		{ Variant::BOOL, "emitting", "set_emitting", "is_emitting" },
		// Before the amount, which it cuts.
		{ Variant::INT, "max_amount", "set_max_amount", "get_max_amount", USAGE, PROPERTY_HINT_EXP_RANGE, "1,1000000,1" },
		{ Variant::INT, "amount", "set_amount", "get_amount", USAGE, PROPERTY_HINT_EXP_RANGE, "1,1000000,1" },
		property_group("Time", ""),
		{ Variant::REAL, "lifetime", "set_lifetime", "get_lifetime", USAGE, PROPERTY_HINT_RANGE, "0.01,600.0,0.01,or_greater" },
		{ Variant::BOOL, "one_shot", "set_one_shot", "get_one_shot" },
		{ Variant::REAL, "preprocess", "set_pre_process_time", "get_pre_process_time", USAGE, PROPERTY_HINT_RANGE, "0.00,600.0,0.01" },
		{ Variant::REAL, "speed_scale", "set_speed_scale", "get_speed_scale", USAGE, PROPERTY_HINT_RANGE, "0,64,0.01" },
		{ Variant::REAL, "explosiveness", "set_explosiveness_ratio", "get_explosiveness_ratio", USAGE, PROPERTY_HINT_RANGE, "0,1,0.01" },
		{ Variant::REAL, "randomness", "set_randomness_ratio", "get_randomness_ratio", USAGE, PROPERTY_HINT_RANGE, "0,1,0.01" },
		{ Variant::INT, "fixed_fps", "set_fixed_fps", "get_fixed_fps", USAGE, PROPERTY_HINT_RANGE, "0,1000,1" },
		{ Variant::BOOL, "fract_delta", "set_fractional_delta", "get_fractional_delta" },
		property_group("Drawing", ""),
		{ Variant::RECT2, "visibility_rect", "set_visibility_rect", "get_visibility_rect" },
		{ Variant::BOOL, "local_coords", "set_use_local_coordinates", "get_use_local_coordinates" },
		{ Variant::INT, "draw_order", "set_draw_order", "get_draw_order", USAGE, PROPERTY_HINT_ENUM, "Index,Lifetime" },
		property_group("Process Material", "process_"),
		{ Variant::OBJECT, "process_material", "set_process_material", "get_process_material", USAGE, PROPERTY_HINT_RESOURCE_TYPE,
				"ShaderMaterial,ParticlesMaterial" },
		property_group("Textures", ""),
		{ Variant::OBJECT, "texture", "set_texture", "get_texture", USAGE, PROPERTY_HINT_RESOURCE_TYPE, "Texture" },
		{ Variant::OBJECT, "normal_map", "set_normal_map", "get_normal_map", USAGE, PROPERTY_HINT_RESOURCE_TYPE, "Texture" },
	};
	bind_properties(get_class_static(), PROPERTIES);

	// These have the server's own values, as the enum is defined by them.
	BIND_ENUM_CONSTANT(DRAW_ORDER_INDEX);
	BIND_ENUM_CONSTANT(DRAW_ORDER_LIFETIME);
}
