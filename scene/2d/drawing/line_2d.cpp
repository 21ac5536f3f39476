/*
 * Holds a line's points and style and turns them into triangles whenever the node draws. The
 * setters store their value, some after bringing it into range, and ask for a redraw with
 * `update()`; they build no geometry themselves. `_notification` then lets `_draw_geometry` copy
 * points and style into a `LineBuilder`, which lives for that one draw, and hand its arrays to the
 * `VisualServer`. A curve and a gradient may change on their own, so the node stays connected to
 * their `changed` signal as long as it holds them.
 */
#include "scene/2d/drawing/line_2d.h"

#include "core/object/class_db.h"
#include "scene/2d/drawing/line_builder.h"
#include "scene/tree/scene_string_names.h"

// Fewer than two points make no segment, and a width of 0 would give triangles without area, so
// neither gets as far as the builder.
void Line2D::_notification(int p_what) {
	if (p_what == NOTIFICATION_DRAW && points.size() >= 2 && width != 0) {
		_draw_geometry();
	}
}

// The builder works on a copy, since equal neighbours are dropped from it while `points` keeps
// them. If there is no memory for the copy, nothing is drawn.
void Line2D::_draw_geometry() {
	LineBuilder builder;
	if (builder.points.resize(points.size()) != OK) {
		return;
	}
	// Between equal points there is no direction for caps and joints to follow.
	const PoolVector2Array::Read read = points.read();
	// The copy has room for all points first and is then cut to what `std::unique_copy` wrote.
	// Only neighbours are compared: A, A, B, A becomes A, B, A, so a line may still come back to
	// an earlier point.
	Vector2 *places = builder.points.ptrw();
	builder.points.resize(std::unique_copy(read.begin(), read.end(), places) - places);
	if (builder.points.size() < 2) {
		return;
	}
	builder.joint_mode = joint_mode;
	builder.begin_cap_mode = begin_cap_mode;
	builder.end_cap_mode = end_cap_mode;
	builder.width = width;
	// A plain pointer, as is the gradient's; the node's own references keep both objects alive
	// during the draw.
	builder.curve = curve.ptr();
	builder.default_color = default_color;
	builder.gradient = gradient.ptr();
	builder.texture_mode = texture_mode;
	builder.sharp_limit = sharp_limit;
	builder.round_precision = round_precision;
	// Without a texture the builder keeps its aspect of 1, which passes its check for a positive
	// one.
	if (texture.is_valid()) {
		builder.tile_aspect = texture->get_size().aspect();
	}
	builder.build();
	// The empty arrays stand where `Polygon2D` passes bones and weights; a line has none.
	VisualServer::get_singleton()->canvas_item_add_triangle_array(get_canvas_item(), builder.indices, builder.vertices, builder.colors,
			builder.uvs, Vector<int>(), Vector<float>(), texture.is_valid() ? texture->get_rid() : RID(), -1, RID(), antialiased, true);
}

void Line2D::set_points(const PoolVector2Array &p_points) {
	points = p_points;
	update();
}

// An index outside 0 to size - 1 is refused and leaves the line as it was, so this can't add a
// point.
void Line2D::set_point_position(int i, const Vector2 &p_position) {
	FAIL_INDEX(i, points.size());
	points.set(i, p_position);
	update();
}

Vector2 Line2D::get_point_position(int i) const {
	FAIL_INDEX_V(i, points.size(), Vector2());
	return points[i];
}

// A place equal to the count is allowed and means the end too. With three points, 0 puts the new
// one in front, while 3, -1 and 7 all append it.
void Line2D::add_point(const Vector2 &p_position, int p_at_position) {
	const bool is_place = p_at_position >= 0 && p_at_position <= points.size();
	points.insert(is_place ? p_at_position : points.size(), p_position);
	update();
}

void Line2D::remove_point(int i) {
	points.remove(i);
	update();
}

void Line2D::clear_points() {
	if (!points.empty()) {
		points.clear();
		update();
	}
}

// A negative width becomes 0, for which `_notification` draws nothing.
void Line2D::set_width(float p_width) {
	width = p_width < 0 ? 0 : p_width;
	update();
}

// The old curve is disconnected before the new one is stored, because afterwards `curve` no longer
// leads to it and its changes would go on redrawing this line. Setting the same curve again works
// too, as it is disconnected before it is connected. Null takes the curve away.
void Line2D::set_curve(const Ref<Curve> &p_curve) {
	const StringName &changed = SceneStringNames::get_singleton()->changed;
	if (curve.is_valid()) {
		curve->disconnect(changed, this, "_curve_changed");
	}
	curve = p_curve;
	if (curve.is_valid()) {
		curve->connect(changed, this, "_curve_changed");
	}
	update();
}

// Keeps the order of `set_curve`: disconnect, replace, connect. While there is a gradient, the
// builder doesn't use `default_color`.
void Line2D::set_gradient(const Ref<Gradient> &p_gradient) {
	const StringName &changed = SceneStringNames::get_singleton()->changed;
	if (gradient.is_valid()) {
		gradient->disconnect(changed, this, "_gradient_changed");
	}
	gradient = p_gradient;
	if (gradient.is_valid()) {
		gradient->connect(changed, this, "_gradient_changed");
	}
	update();
}

void Line2D::set_default_color(const Color &p_color) {
	default_color = p_color;
	update();
}

void Line2D::set_texture(const Ref<Texture> &p_texture) {
	texture = p_texture;
	update();
}

void Line2D::set_texture_mode(LineTextureMode p_mode) {
	texture_mode = p_mode;
	update();
}

void Line2D::set_joint_mode(LineJointMode p_mode) {
	joint_mode = p_mode;
	update();
}

void Line2D::set_begin_cap_mode(LineCapMode p_mode) {
	begin_cap_mode = p_mode;
	update();
}

void Line2D::set_end_cap_mode(LineCapMode p_mode) {
	end_cap_mode = p_mode;
	update();
}

// The builder squares the limit, so a negative one would act like its positive counterpart if it
// were not raised to 0 here.
void Line2D::set_sharp_limit(float p_limit) {
	sharp_limit = p_limit < 0 ? 0 : p_limit;
	update();
}

// At least one step, because the builder divides half a turn by this number.
void Line2D::set_round_precision(int p_precision) {
	round_precision = MAX(p_precision, 1);
	update();
}

void Line2D::set_antialiased(bool p_antialiased) {
	antialiased = p_antialiased;
	update();
}

void Line2D::_bind_methods() {
	ClassDB::bind_method({ "set_points", "points" }, &Line2D::set_points);
	ClassDB::bind_method({ "get_points" }, &Line2D::get_points);
	ClassDB::bind_method({ "set_point_position", "i", "position" }, &Line2D::set_point_position);
	ClassDB::bind_method({ "get_point_position", "i" }, &Line2D::get_point_position);
	ClassDB::bind_method({ "get_point_count" }, &Line2D::get_point_count);
	// The default is given again here, as a pointer to the method doesn't carry the one from the
	// header.
	ClassDB::bind_method({ "add_point", "position", "at_position" }, &Line2D::add_point, -1);
	ClassDB::bind_method({ "remove_point", "i" }, &Line2D::remove_point);
	ClassDB::bind_method({ "clear_points" }, &Line2D::clear_points);
	ClassDB::bind_method({ "set_width", "width" }, &Line2D::set_width);
	ClassDB::bind_method({ "get_width" }, &Line2D::get_width);
	ClassDB::bind_method({ "set_curve", "curve" }, &Line2D::set_curve);
	ClassDB::bind_method({ "get_curve" }, &Line2D::get_curve);
	ClassDB::bind_method({ "set_default_color", "color" }, &Line2D::set_default_color);
	ClassDB::bind_method({ "get_default_color" }, &Line2D::get_default_color);
	ClassDB::bind_method({ "set_gradient", "color" }, &Line2D::set_gradient);
	ClassDB::bind_method({ "get_gradient" }, &Line2D::get_gradient);
	ClassDB::bind_method({ "set_texture", "texture" }, &Line2D::set_texture);
	ClassDB::bind_method({ "get_texture" }, &Line2D::get_texture);
	ClassDB::bind_method({ "set_texture_mode", "mode" }, &Line2D::set_texture_mode);
	ClassDB::bind_method({ "get_texture_mode" }, &Line2D::get_texture_mode);
	ClassDB::bind_method({ "set_joint_mode", "mode" }, &Line2D::set_joint_mode);
	ClassDB::bind_method({ "get_joint_mode" }, &Line2D::get_joint_mode);
	ClassDB::bind_method({ "set_begin_cap_mode", "mode" }, &Line2D::set_begin_cap_mode);
	ClassDB::bind_method({ "get_begin_cap_mode" }, &Line2D::get_begin_cap_mode);
	ClassDB::bind_method({ "set_end_cap_mode", "mode" }, &Line2D::set_end_cap_mode);
	ClassDB::bind_method({ "get_end_cap_mode" }, &Line2D::get_end_cap_mode);
	ClassDB::bind_method({ "set_sharp_limit", "limit" }, &Line2D::set_sharp_limit);
	ClassDB::bind_method({ "get_sharp_limit" }, &Line2D::get_sharp_limit);
	ClassDB::bind_method({ "set_round_precision", "precision" }, &Line2D::set_round_precision);
	ClassDB::bind_method({ "get_round_precision" }, &Line2D::get_round_precision);
	ClassDB::bind_method({ "set_antialiased", "antialiased" }, &Line2D::set_antialiased);
	ClassDB::bind_method({ "get_antialiased" }, &Line2D::get_antialiased);
	// `set_curve` and `set_gradient` connect these two by name, which relies on their being bound.
	ClassDB::bind_method({ "_gradient_changed" }, &Line2D::_gradient_changed);
	ClassDB::bind_method({ "_curve_changed" }, &Line2D::_curve_changed);

	BIND_PROPERTY(PropertyInfo(Variant::POOL_VECTOR2_ARRAY, "points"), "set_points", "get_points");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "width"), "set_width", "get_width");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "width_curve", PROPERTY_HINT_RESOURCE_TYPE, "Curve"), "set_curve", "get_curve");
	BIND_PROPERTY(PropertyInfo(Variant::COLOR, "default_color"), "set_default_color", "get_default_color");
	BIND_GROUP("Fill", "");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "gradient", PROPERTY_HINT_RESOURCE_TYPE, "Gradient"), "set_gradient", "get_gradient");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "texture", PROPERTY_HINT_RESOURCE_TYPE, "Texture"), "set_texture", "get_texture");
	// The names in an enum hint count up from 0, so they must stand in the order of the enum: Tile
	// is 1, like `LINE_TEXTURE_TILE`.
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "texture_mode", PROPERTY_HINT_ENUM, "None,Tile,Stretch"), "set_texture_mode", "get_texture_mode");
	BIND_GROUP("Capping", "");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "joint_mode", PROPERTY_HINT_ENUM, "Sharp,Bevel,Round"), "set_joint_mode", "get_joint_mode");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "begin_cap_mode", PROPERTY_HINT_ENUM, "None,Box,Round"), "set_begin_cap_mode", "get_begin_cap_mode");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "end_cap_mode", PROPERTY_HINT_ENUM, "None,Box,Round"), "set_end_cap_mode", "get_end_cap_mode");
	BIND_GROUP("Border", "");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "sharp_limit"), "set_sharp_limit", "get_sharp_limit");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "round_precision"), "set_round_precision", "get_round_precision");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "antialiased"), "set_antialiased", "get_antialiased");

	BIND_ENUM_CONSTANT(LINE_JOINT_SHARP);
	BIND_ENUM_CONSTANT(LINE_JOINT_BEVEL);
	BIND_ENUM_CONSTANT(LINE_JOINT_ROUND);
	BIND_ENUM_CONSTANT(LINE_CAP_NONE);
	BIND_ENUM_CONSTANT(LINE_CAP_BOX);
	BIND_ENUM_CONSTANT(LINE_CAP_ROUND);
	BIND_ENUM_CONSTANT(LINE_TEXTURE_NONE);
	BIND_ENUM_CONSTANT(LINE_TEXTURE_TILE);
	BIND_ENUM_CONSTANT(LINE_TEXTURE_STRETCH);
}
