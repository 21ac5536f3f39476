/*
 * Gives a canvas item its place: a transform, with position, rotation and scale as a second view
 * of it. The transform is always current. The three values may be stale after set_transform and
 * are read back from it only when needed. Setters for single values refresh all three, change one
 * and rebuild the transform; both ways end in _publish_transform. The global setters convert into
 * the parent's space and then use the local ones.
 */
#include "scene/2d/node_2d.h"

#include "core/math/math_funcs.h"
#include "core/object/class_db.h"

// Const, so that getters can call it; the fields it fills are mutable. The flag is set only by
// set_transform. Until then, the values stay exactly as given: a rotation of 400 degrees reads as
// 400, but after a set_transform it is read from the axes and comes back as 40.
void Node2D::_refresh_cached_values() const {
	if (cached_values_stale) {
		position = transform.get_origin();
		rotation = transform.get_rotation();
		scale = transform.get_scale();
		cached_values_stale = false;
	}
}

void Node2D::_rebuild_transform() {
	// Built from rotation and position first, then each axis is stretched by its scale. The axes
	// thus stay at right angles: a slant brought in by set_transform is lost as soon as one of the
	// three values is set.
	transform = Transform2D(rotation, position);
	transform[0] *= scale.x;
	transform[1] *= scale.y;
	_publish_transform();
}

// Each change of the transform has to pass through here, or the server would go on drawing the
// item at its old place.
void Node2D::_publish_transform() {
	VisualServer::get_singleton()->canvas_item_set_transform(get_canvas_item(), transform);
	announce_transform_change();
}

void Node2D::set_position(const Vector2 &p_position) {
	// The rebuild uses all three values, so the two that are not being set must be current.
	// Without this, they would undo an earlier set_transform.
	_refresh_cached_values();
	position = p_position;
	_rebuild_transform();
}

Vector2 Node2D::get_position() const {
	_refresh_cached_values();
	return position;
}

void Node2D::set_rotation(float p_radians) {
	_refresh_cached_values();
	rotation = p_radians;
	_rebuild_transform();
}

float Node2D::get_rotation() const {
	_refresh_cached_values();
	return rotation;
}

void Node2D::set_rotation_degrees(float p_degrees) { set_rotation(Math::deg2rad(p_degrees)); }
float Node2D::get_rotation_degrees() const { return Math::rad2deg(get_rotation()); }

void Node2D::set_scale(const Vector2 &p_scale) {
	_refresh_cached_values();
	// A zero would flatten an axis: the transform would have no inverse, which the global setters
	// of children need, and no direction from which to read the rotation. Each axis is replaced on
	// its own, so (0, 2) becomes (0.00001, 2).
	scale = Vector2(p_scale.x == 0 ? 0.00001f : p_scale.x, p_scale.y == 0 ? 0.00001f : p_scale.y);
	_rebuild_transform();
}

Vector2 Node2D::get_scale() const {
	_refresh_cached_values();
	return scale;
}

void Node2D::set_transform(const Transform2D &p_transform) {
	transform = p_transform;
	// The values are not worked out here, which spares the effort when transforms are set often
	// and nobody reads them.
	cached_values_stale = true;
	_publish_transform();
}

// Unless scaled, only the direction of the axis counts. With an axis of length 2 and a delta of
// 10, the node moves by 20 if scaled and by 10 otherwise. The origin is read from the transform,
// which is current even if position is not.
void Node2D::_move_along(const Vector2 &p_axis, float p_delta, bool p_scaled) {
	set_position(transform.get_origin() + (p_scaled ? p_axis : p_axis.normalized()) * p_delta);
}

// Without a parent item this is the identity, so global and local values are then the same.
Transform2D Node2D::get_parent_transform() const {
	const CanvasItem *parent = get_parent_item();
	return parent ? parent->get_global_transform() : Transform2D();
}

// With a parent at (100, 0) and scale 2, the global point (120, 0) becomes the local position (10,
// 0).
void Node2D::set_global_position(const Vector2 &p_position) { set_position(get_parent_transform().affine_inverse().xform(p_position)); }
void Node2D::set_global_rotation(float p_radians) { set_rotation(p_radians - get_parent_transform().get_rotation()); }
void Node2D::set_global_rotation_degrees(float p_degrees) { set_global_rotation(Math::deg2rad(p_degrees)); }
float Node2D::get_global_rotation_degrees() const { return Math::rad2deg(get_global_rotation()); }
// Divides axis by axis: a global scale of 1 under a parent of scale 2 gives a local scale of 0.5.
void Node2D::set_global_scale(const Vector2 &p_scale) { set_scale(p_scale / get_parent_transform().get_scale()); }
void Node2D::set_global_transform(const Transform2D &p_transform) {
	const CanvasItem *parent = get_parent_item();
	// Global is parent times local, so the parent's inverse has to stand on the left.
	set_transform(parent ? parent->get_global_transform().affine_inverse() * p_transform : p_transform);
}

void Node2D::set_z_index(int p_z) {
	// Both limits are themselves allowed. A value beyond them is refused and the old index stays.
	FAIL_IF(p_z < VisualServer::CANVAS_ITEM_Z_MIN);
	FAIL_IF(p_z > VisualServer::CANVAS_ITEM_Z_MAX);
	z_index = p_z;
	VisualServer::get_singleton()->canvas_item_set_z_index(get_canvas_item(), z_index);
}

void Node2D::set_z_as_relative(bool p_enable) {
	if (z_as_relative != p_enable) {
		z_as_relative = p_enable;
		VisualServer::get_singleton()->canvas_item_set_z_as_relative_to_parent(get_canvas_item(), z_as_relative);
	}
}

// Multiplies the transforms from this node up to the given ancestor, outermost on the left: for a
// node in B in A, asked for A, it is B's transform times the node's own. The ancestor and all
// nodes in between must be Node2D. Otherwise the climb ends with an error and an identity at that
// point, and the callers below still multiply their own transforms onto it.
Transform2D Node2D::get_relative_transform_to_parent(const Node *p_parent) const {
	if (p_parent == this) {
		return Transform2D();
	}
	const Node2D *parent_2d = cast_to<Node2D>(get_parent());
	FAIL_IF_V(!parent_2d, Transform2D());
	return parent_2d == p_parent ? transform : parent_2d->get_relative_transform_to_parent(p_parent) * transform;
}

void Node2D::_bind_methods() {
	ClassDB::bind_method({ "set_position", "position" }, &Node2D::set_position);
	ClassDB::bind_method({ "set_rotation", "radians" }, &Node2D::set_rotation);
	ClassDB::bind_method({ "set_rotation_degrees", "degrees" }, &Node2D::set_rotation_degrees);
	ClassDB::bind_method({ "set_scale", "scale" }, &Node2D::set_scale);
	ClassDB::bind_method({ "get_position" }, &Node2D::get_position);
	ClassDB::bind_method({ "get_rotation" }, &Node2D::get_rotation);
	ClassDB::bind_method({ "get_rotation_degrees" }, &Node2D::get_rotation_degrees);
	ClassDB::bind_method({ "get_scale" }, &Node2D::get_scale);
	ClassDB::bind_method({ "rotate", "radians" }, &Node2D::rotate);
	// The value at the end is the default for scaled, so scripts may leave it out.
	ClassDB::bind_method({ "move_local_x", "delta", "scaled" }, &Node2D::move_local_x, false);
	ClassDB::bind_method({ "move_local_y", "delta", "scaled" }, &Node2D::move_local_y, false);
	ClassDB::bind_method({ "translate", "offset" }, &Node2D::translate);
	ClassDB::bind_method({ "global_translate", "offset" }, &Node2D::global_translate);
	ClassDB::bind_method({ "apply_scale", "ratio" }, &Node2D::apply_scale);
	ClassDB::bind_method({ "set_global_position", "position" }, &Node2D::set_global_position);
	ClassDB::bind_method({ "get_global_position" }, &Node2D::get_global_position);
	ClassDB::bind_method({ "set_global_rotation", "radians" }, &Node2D::set_global_rotation);
	ClassDB::bind_method({ "get_global_rotation" }, &Node2D::get_global_rotation);
	ClassDB::bind_method({ "set_global_rotation_degrees", "degrees" }, &Node2D::set_global_rotation_degrees);
	ClassDB::bind_method({ "get_global_rotation_degrees" }, &Node2D::get_global_rotation_degrees);
	ClassDB::bind_method({ "set_global_scale", "scale" }, &Node2D::set_global_scale);
	ClassDB::bind_method({ "get_global_scale" }, &Node2D::get_global_scale);
	ClassDB::bind_method({ "set_transform", "xform" }, &Node2D::set_transform);
	ClassDB::bind_method({ "set_global_transform", "xform" }, &Node2D::set_global_transform);
	ClassDB::bind_method({ "look_at", "point" }, &Node2D::look_at);
	ClassDB::bind_method({ "get_angle_to", "point" }, &Node2D::get_angle_to);
	ClassDB::bind_method({ "to_local", "global_point" }, &Node2D::to_local);
	ClassDB::bind_method({ "to_global", "local_point" }, &Node2D::to_global);
	ClassDB::bind_method({ "set_z_index", "z_index" }, &Node2D::set_z_index);
	ClassDB::bind_method({ "get_z_index" }, &Node2D::get_z_index);
	ClassDB::bind_method({ "set_z_as_relative", "enable" }, &Node2D::set_z_as_relative);
	ClassDB::bind_method({ "is_z_relative" }, &Node2D::is_z_relative);
	ClassDB::bind_method({ "get_relative_transform_to_parent", "parent" }, &Node2D::get_relative_transform_to_parent);

	BIND_GROUP("Transform", "");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "position"), "set_position", "get_position");
	// Saved in radians but hidden in the editor, while rotation_degrees is shown there and not
	// saved. The one angle is thus stored only once.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "rotation", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR), "set_rotation", "get_rotation");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "rotation_degrees", PROPERTY_HINT_RANGE, "-360,360,0.1,or_lesser,or_greater",
						  PROPERTY_USAGE_EDITOR),
			"set_rotation_degrees", "get_rotation_degrees");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "scale"), "set_scale", "get_scale");
	// Usage 0 means neither saved nor shown. This and the global properties follow from position,
	// rotation and scale, together with the parent, and are there for scripts.
	BIND_PROPERTY(PropertyInfo(Variant::TRANSFORM2D, "transform", PROPERTY_HINT_NONE, "", 0), "set_transform", "get_transform");
	BIND_PROPERTY(
			PropertyInfo(Variant::VECTOR2, "global_position", PROPERTY_HINT_NONE, "", 0), "set_global_position", "get_global_position");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "global_rotation", PROPERTY_HINT_NONE, "", 0), "set_global_rotation", "get_global_rotation");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "global_rotation_degrees", PROPERTY_HINT_NONE, "", 0), "set_global_rotation_degrees",
			"get_global_rotation_degrees");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "global_scale", PROPERTY_HINT_NONE, "", 0), "set_global_scale", "get_global_scale");
	BIND_PROPERTY(PropertyInfo(Variant::TRANSFORM2D, "global_transform", PROPERTY_HINT_NONE, "", 0), "set_global_transform",
			"get_global_transform");

	BIND_GROUP("Z Index", "");
	// The same limits that set_z_index checks, so the editor offers no value that would be
	// refused.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "z_index", PROPERTY_HINT_RANGE,
						  itos(VisualServer::CANVAS_ITEM_Z_MIN) + "," + itos(VisualServer::CANVAS_ITEM_Z_MAX) + ",1"),
			"set_z_index", "get_z_index");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "z_as_relative"), "set_z_as_relative", "is_z_relative");
}
