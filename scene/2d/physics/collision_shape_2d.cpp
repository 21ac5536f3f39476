/*
 * Hands a single shape resource to the parent through the link, and draws it when collisions are
 * debugged. The shape is added when the link reports that it is time, or straight away when it is
 * replaced while attached. The node also listens to the resource, so that an edit of the shape
 * redraws it.
 */
#include "scene/2d/physics/collision_shape_2d.h"

#include "scene/shapes/polygon_shapes_2d.h"
#include "scene/tree/scene_string_names.h"
#include "scene/tree/scene_tree.h"

void CollisionShape2D::_notification(int p_what) {
	if (link.notify(p_what)) {
		if (shape.is_valid()) {
			link.add_shape(shape);
		}
		link.sync();
	}
	if (p_what == NOTIFICATION_DRAW && is_inside_tree() && get_tree()->is_debugging_collisions_hint() && shape.is_valid()) {
		_draw_debug();
	}
}

// A disabled shape turns grey at its brightest channel and half as opaque: (0.2, 0.6, 0.8, 0.4)
// becomes (0.8, 0.8, 0.8, 0.2). The arrow takes the inverted color, darkened to three quarters
// when disabled.
void CollisionShape2D::_draw_debug() {
	const Color base = get_tree()->get_collision_debug_color();
	Color color = base;
	Color arrow_color = base.inverted();
	if (is_disabled()) {
		const float value = base.get_v();
		color = Color(value, value, value, base.a / 2);
		arrow_color = Color(arrow_color.r * 0.75f, arrow_color.g * 0.75f, arrow_color.b * 0.75f, arrow_color.a);
	}
	shape->draw(get_canvas_item(), color);
	if (is_one_way_collision_enabled()) {
		link.draw_arrow(arrow_color, 2, true);
	}
}

void CollisionShape2D::set_shape(const Ref<Shape2D> &p_shape) {
	if (p_shape == shape) {
		return;
	}
	// The old shape has to be disconnected before the member is overwritten, or its later changes
	// would still redraw this node. Setting the same shape returned above, so a connection is
	// never made twice.
	const StringName &changed = SceneStringNames::get_singleton()->changed;
	if (shape.is_valid()) {
		shape->disconnect(changed, this, "_shape_changed");
	}
	shape = p_shape;
	update();
	// A null shape leaves the owner attached but empty.
	if (link.is_attached()) {
		link.clear_shapes();
		if (shape.is_valid()) {
			link.add_shape(shape);
		}
		link.sync();
	}
	if (shape.is_valid()) {
		shape->connect(changed, this, "_shape_changed");
	}
}

bool CollisionShape2D::_edit_hit_test(const Point2 &p_point, double p_tolerance) const {
	return shape.is_valid() && shape->_edit_hit_test(p_point, p_tolerance);
}

String CollisionShape2D::get_configuration_warning() const {
	String warning = Node2D::get_configuration_warning();
	const bool has_faults[] = { !cast_to<CollisionObject2D>(get_parent()),
		shape.is_null() || cast_to<ConvexPolygonShape2D>(shape.ptr()) || cast_to<ConcavePolygonShape2D>(shape.ptr()) };
	for (const bool has_fault : has_faults) {
		if (has_fault && !warning.empty()) {
			warning += "\n\n";
		}
	}
	return warning;
}

void CollisionShape2D::_bind_methods() {
	ClassDB::bind_method({ "set_shape", "shape" }, &CollisionShape2D::set_shape);
	ClassDB::bind_method({ "get_shape" }, &CollisionShape2D::get_shape);
	ShapeOwnerLink::bind_methods<CollisionShape2D>();
	// The signal finds its target by this name, so it must match the string given to connect() in
	// set_shape().
	ClassDB::bind_method({ "_shape_changed" }, &CollisionShape2D::_shape_changed);

	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "shape", PROPERTY_HINT_RESOURCE_TYPE, "Shape2D"), "set_shape", "get_shape");
	ShapeOwnerLink::bind_properties<CollisionShape2D>();
}
