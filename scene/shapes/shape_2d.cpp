/*
 * Makes, feeds and frees the physics server's counterpart of a 2D shape, and asks that server
 * whether two shapes touch. A subclass picks its kind by the create call it gives the constructor,
 * and its numbers go through _send_data, which also signals the change. The public collide methods
 * turn a null shape away, then share _collide for a yes or no and _get_contacts for the points.
 * Without a server nothing is sent, but the collision queries need one.
 */
#include "scene/shapes/shape_2d.h"

#include "core/engine/project_settings.h"
#include "core/object/class_db.h"
#include "servers/visual/visual_server.h"

// The class registry makes shapes, too, to look at their defaults, and may do so without servers.
Shape2D::Shape2D(RID (Physics2DServer::*p_create)()) :
		shape(Physics2DServer::get_singleton() ? (Physics2DServer::get_singleton()->*p_create)() : RID()) {}

Shape2D::~Shape2D() {
	if (Physics2DServer *server = Physics2DServer::get_singleton(); server && shape.is_valid()) {
		server->free(shape);
	}
}

void Shape2D::_send_data(const Variant &p_data) {
	if (shape.is_valid()) {
		Physics2DServer::get_singleton()->shape_set_data(shape, p_data);
	}
	// Comes after the sending, so that a listener who asks the server gets the new numbers. It
	// goes out without a server, too.
	emit_changed();
}

Variant Shape2D::_get_sent_data() const { return shape.is_valid() ? Physics2DServer::get_singleton()->shape_get_data(shape) : Variant(); }

bool Shape2D::is_outline_drawing_enabled() { return global_def("debug/shapes/collision/draw_2d_outlines", true); }

// p_points must not be empty, since the closing line reads the first and the last. The polyline
// leaves the shape open: for 4 corners it draws 3 sides, and the extra line from the last corner
// to the first is the fourth.
void Shape2D::_draw_polygon(const RID &p_canvas_item, const Vector<Vector2> &p_points, const Color &p_color) {
	VisualServer *server = VisualServer::get_singleton();
	server->canvas_item_add_polygon(p_canvas_item, p_points, { p_color });
	if (is_outline_drawing_enabled()) {
		server->canvas_item_add_polyline(p_canvas_item, p_points, { p_color }, 1, true);
		server->canvas_item_add_line(p_canvas_item, p_points[p_points.size() - 1], p_points[0], p_color, 1, true);
	}
}

void Shape2D::set_custom_solver_bias(float p_bias) {
	custom_solver_bias = p_bias;
	if (shape.is_valid()) {
		Physics2DServer::get_singleton()->shape_set_custom_solver_bias(shape, p_bias);
	}
}

bool Shape2D::_collide(const Transform2D &p_local_xform, const Vector2 &p_local_motion, const Ref<Shape2D> &p_shape,
		const Transform2D &p_shape_xform, const Vector2 &p_shape_motion) const {
	// The server needs a place for the number of contacts; with no room given for points, only its
	// yes or no is used.
	int count = 0;
	return Physics2DServer::get_singleton()->shape_collide(
			shape, p_local_xform, p_local_motion, p_shape->shape, p_shape_xform, p_shape_motion, nullptr, 0, count);
}

Array Shape2D::_get_contacts(const Transform2D &p_local_xform, const Vector2 &p_local_motion, const Ref<Shape2D> &p_shape,
		const Transform2D &p_shape_xform, const Vector2 &p_shape_motion) const {
	constexpr int MAX_CONTACTS = 16;
	// Two points for each contact, so count is in pairs: 3 contacts fill points[0] to points[5]
	// and give an array of 6. Without a touch the array stays empty.
	Vector2 points[MAX_CONTACTS * 2];
	int count = 0;
	Array contacts;
	if (Physics2DServer::get_singleton()->shape_collide(
				shape, p_local_xform, p_local_motion, p_shape->shape, p_shape_xform, p_shape_motion, points, MAX_CONTACTS, count)) {
		contacts.resize(count * 2);
		for (int i = 0; i < count * 2; ++i) {
			contacts[i] = points[i];
		}
	}
	return contacts;
}

bool Shape2D::collide(const Transform2D &p_local_xform, const Ref<Shape2D> &p_shape, const Transform2D &p_shape_xform) const {
	// _collide reads the other shape's handle through this reference, so null has to end here.
	FAIL_IF_V(p_shape.is_null(), false);
	return _collide(p_local_xform, Vector2(), p_shape, p_shape_xform, Vector2());
}

bool Shape2D::collide_with_motion(const Transform2D &p_local_xform, const Vector2 &p_local_motion, const Ref<Shape2D> &p_shape,
		const Transform2D &p_shape_xform, const Vector2 &p_shape_motion) const {
	FAIL_IF_V(p_shape.is_null(), false);
	return _collide(p_local_xform, p_local_motion, p_shape, p_shape_xform, p_shape_motion);
}

Array Shape2D::collide_and_get_contacts(
		const Transform2D &p_local_xform, const Ref<Shape2D> &p_shape, const Transform2D &p_shape_xform) const {
	FAIL_IF_V(p_shape.is_null(), Array());
	return _get_contacts(p_local_xform, Vector2(), p_shape, p_shape_xform, Vector2());
}

Array Shape2D::collide_with_motion_and_get_contacts(const Transform2D &p_local_xform, const Vector2 &p_local_motion,
		const Ref<Shape2D> &p_shape, const Transform2D &p_shape_xform, const Vector2 &p_shape_motion) const {
	FAIL_IF_V(p_shape.is_null(), Array());
	return _get_contacts(p_local_xform, p_local_motion, p_shape, p_shape_xform, p_shape_motion);
}

void Shape2D::_bind_methods() {
	ClassDB::bind_method({ "set_custom_solver_bias", "bias" }, &Shape2D::set_custom_solver_bias);
	ClassDB::bind_method({ "get_custom_solver_bias" }, &Shape2D::get_custom_solver_bias);
	ClassDB::bind_method({ "collide", "local_xform", "with_shape", "shape_xform" }, &Shape2D::collide);
	ClassDB::bind_method({ "collide_with_motion", "local_xform", "local_motion", "with_shape", "shape_xform", "shape_motion" },
			&Shape2D::collide_with_motion);
	ClassDB::bind_method({ "collide_and_get_contacts", "local_xform", "with_shape", "shape_xform" }, &Shape2D::collide_and_get_contacts);
	ClassDB::bind_method(
			{ "collide_with_motion_and_get_contacts", "local_xform", "local_motion", "with_shape", "shape_xform", "shape_motion" },
			&Shape2D::collide_with_motion_and_get_contacts);
	// Bound through the base, yet the call is virtual, so a script gets the drawing of the actual
	// kind of shape.
	ClassDB::bind_method({ "draw", "canvas_item", "color" }, &Shape2D::draw);

	// The range is for the inspector; the setter takes any value as it is.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "custom_solver_bias", PROPERTY_HINT_RANGE, "0,1,0.001"), "set_custom_solver_bias",
			"get_custom_solver_bias");
}
