/*
 * Cuts a flat polygon into convex pieces and gives the parent collision object one convex prism
 * for each piece. The parent keeps these shapes under a shape owner that is created when the node
 * gets its parent and removed when it loses it. The setters store their value and rebuild all
 * shapes, or wait for the next parent if there is none. Transform and disabled state belong to the
 * owner and can be changed without a rebuild.
 */
#include "scene/3d/physics/collision_polygon.h"

#include "core/geometry/geometry.h"
#include "scene/shapes/convex_polygon_shape.h"

void CollisionPolygon::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_PARENTED:
			// Null for a parent of another kind; the node then just keeps its settings.
			parent = cast_to<CollisionObject>(get_parent());
			if (parent) {
				// The id must exist before _build_polygon, which files the shapes under it.
				owner_id = parent->create_shape_owner(this);
				_build_polygon();
				// The build never sets the transform, and with an empty polygon it also leaves
				// before the disabled state.
				_update_in_shape_owner();
			}
			break;
		case NOTIFICATION_ENTER_TREE: _update_in_shape_owner(); break;
		case NOTIFICATION_LOCAL_TRANSFORM_CHANGED:
			if (parent) {
				parent->shape_owner_set_transform(owner_id, get_transform());
			}
			break;
		case NOTIFICATION_UNPARENTED:
			if (parent) {
				parent->remove_shape_owner(owner_id);
			}
			// Reset only after the removal, which still needs both values.
			owner_id = 0;
			parent = nullptr;
			break;
	}
}

void CollisionPolygon::_build_polygon() {
	if (!parent) {
		return;
	}
	// Without this the pieces of the former polygon would stay beside the new ones. An empty
	// polygon thus leaves the owner without shapes.
	parent->shape_owner_clear_shapes(owner_id);
	if (polygon.empty()) {
		return;
	}
	// A convex shape can't hold a notch, so an L-shaped outline needs several shapes.
	for (const Vector<Vector2> &piece : Geometry::decompose_polygon_in_convex(polygon)) {
		PoolVector<Vector3> points;
		for (const Vector2 &point : piece) {
			// Each point is used twice, half the depth to either side of the plane: a square at
			// depth 1 gives eight points, at z 0.5 and -0.5.
			points.push_back(Vector3(point.x, point.y, depth * 0.5));
			points.push_back(Vector3(point.x, point.y, -depth * 0.5));
		}
		const Ref<ConvexPolygonShape> shape(memnew(ConvexPolygonShape));
		shape->set_points(points);
		shape->set_margin(margin);
		parent->shape_owner_add_shape(owner_id, shape);
	}
	// New shapes start enabled.
	parent->shape_owner_set_disabled(owner_id, disabled);
}

void CollisionPolygon::_update_in_shape_owner() {
	if (parent) {
		parent->shape_owner_set_transform(owner_id, get_transform());
		parent->shape_owner_set_disabled(owner_id, disabled);
	}
}

void CollisionPolygon::set_depth(float p_depth) {
	depth = p_depth;
	_build_polygon();
}

void CollisionPolygon::set_polygon(const Vector<Vector2> &p_polygon) {
	polygon = p_polygon;
	_build_polygon();
}

void CollisionPolygon::set_margin(float p_margin) {
	margin = p_margin;
	_build_polygon();
}

void CollisionPolygon::set_disabled(bool p_disabled) {
	disabled = p_disabled;
	// No rebuild is needed, as the owner holds this for all its pieces.
	if (parent) {
		parent->shape_owner_set_disabled(owner_id, disabled);
	}
}

String CollisionPolygon::get_configuration_warning() const {
	String warning = Spatial::get_configuration_warning();
	const bool has_faults[] = { !cast_to<CollisionObject>(get_parent()), polygon.empty() };
	for (const bool has_fault : has_faults) {
		if (has_fault && !warning.empty()) {
			warning += "\n\n";
		}
	}
	return warning;
}

void CollisionPolygon::_bind_methods() {
	ClassDB::bind_method({ "set_depth", "depth" }, &CollisionPolygon::set_depth);
	ClassDB::bind_method({ "get_depth" }, &CollisionPolygon::get_depth);
	ClassDB::bind_method({ "set_polygon", "polygon" }, &CollisionPolygon::set_polygon);
	ClassDB::bind_method({ "get_polygon" }, &CollisionPolygon::get_polygon);
	ClassDB::bind_method({ "set_disabled", "disabled" }, &CollisionPolygon::set_disabled);
	ClassDB::bind_method({ "is_disabled" }, &CollisionPolygon::is_disabled);
	ClassDB::bind_method({ "set_margin", "margin" }, &CollisionPolygon::set_margin);
	ClassDB::bind_method({ "get_margin" }, &CollisionPolygon::get_margin);
	// Bound so that it can be called by name.
	ClassDB::bind_method({ "_is_editable_3d_polygon" }, &CollisionPolygon::_is_editable_3d_polygon);

	BIND_PROPERTY(PropertyInfo(Variant::REAL, "depth"), "set_depth", "get_depth");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "disabled"), "set_disabled", "is_disabled");
	BIND_PROPERTY(PropertyInfo(Variant::POOL_VECTOR2_ARRAY, "polygon"), "set_polygon", "get_polygon");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "margin", PROPERTY_HINT_RANGE, "0.001,10,0.001"), "set_margin", "get_margin");
}
