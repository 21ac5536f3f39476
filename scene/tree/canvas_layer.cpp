/*
 * Owns a canvas on the rendering server and attaches it to one viewport at a time: the custom one,
 * or else the one that the node is in. Entering the tree attaches the canvas and sends its
 * stacking, transform and parent; leaving detaches it. Outside the tree the setters only store
 * their values, which are sent on entering. The transform is what the server gets, while offset,
 * rotation and scale are parts of it that are worked out on demand and can be set one by one.
 */
#include "scene/tree/canvas_layer.h"

#include "core/object/class_db.h"
#include "scene/gui/viewport_gui.h"
#include "scene/viewport/viewport.h"
#include "scene/worlds/world_2d.h"
#include "servers/visual/visual_server.h"

CanvasLayer::CanvasLayer() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		canvas = server->canvas_create();
	}
}

CanvasLayer::~CanvasLayer() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		server->free(canvas);
	}
}

// Looked up by id at each use, so a viewport that has been freed gives null and not a dangling
// pointer.
Viewport *CanvasLayer::_get_current_viewport() const { return cast_to<Viewport>(ObjectDB::get_instance(current_viewport_id)); }

RID CanvasLayer::get_viewport_rid() const {
	const Viewport *viewport = _get_current_viewport();
	return viewport ? viewport->get_viewport_rid() : RID();
}

Vector2 CanvasLayer::get_viewport_visible_size() const {
	const Viewport *viewport = _get_current_viewport();
	return viewport ? viewport->get_visible_rect().size : Vector2(1, 1);
}

void CanvasLayer::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE: {
			// Null when no custom viewport was set or when it has been freed since; the layer then
			// falls back on the viewport that it is in.
			Viewport *custom = cast_to<Viewport>(get_custom_viewport());
			_enter_viewport(custom ? custom : get_viewport());
			update_follow_viewport();
		} break;
		case NOTIFICATION_EXIT_TREE: _exit_viewport(); break;
		// The index among siblings is part of the stacking, so a new place has to be sent even
		// though the layer number is the same.
		case NOTIFICATION_MOVED_IN_PARENT: _send_stacking(); break;
	}
}

void CanvasLayer::_enter_viewport(Viewport *p_viewport) {
	FAIL_IF(!p_viewport);
	// Has to be stored before the two sends below, which find the viewport through this id and do
	// nothing without it. The canvas is attached before them too, since they set values for this
	// canvas within this viewport.
	current_viewport_id = p_viewport->get_instance_id();
	p_viewport->register_canvas_layer(this);
	VisualServer::get_singleton()->viewport_attach_canvas(p_viewport->get_viewport_rid(), canvas);
	_send_stacking();
	_send_transform();
}

// A viewport that is gone has let go of the canvas.
void CanvasLayer::_exit_viewport() {
	if (Viewport *viewport = _get_current_viewport()) {
		viewport->unregister_canvas_layer(this);
		VisualServer::get_singleton()->viewport_remove_canvas(viewport->get_viewport_rid(), canvas);
	}
	// Cleared even when the viewport is already gone, so that setters called outside the tree send
	// nothing.
	current_viewport_id = 0;
}

void CanvasLayer::_send_transform() {
	if (const RID viewport = get_viewport_rid(); viewport.is_valid()) {
		VisualServer::get_singleton()->viewport_set_canvas_transform(viewport, canvas, transform);
	}
}

void CanvasLayer::_send_stacking() {
	if (const RID viewport = get_viewport_rid(); viewport.is_valid()) {
		VisualServer::get_singleton()->viewport_set_canvas_stacking(viewport, canvas, layer, get_index());
	}
}

// When following, the canvas of the viewport's 2D world becomes the parent of this one, with the
// chosen scale. Otherwise an empty RID takes the parent away and the scale goes back to 1. The
// parent depends on the world, so the call has to be repeated when the viewport gets another.
void CanvasLayer::update_follow_viewport() {
	const Viewport *viewport = _get_current_viewport();
	if (viewport && canvas.is_valid()) {
		VisualServer::get_singleton()->canvas_set_parent(
				canvas, follow_viewport ? viewport->get_world_2d()->get_canvas() : RID(), follow_viewport ? follow_viewport_scale : 1);
	}
}

void CanvasLayer::set_layer(int p_layer) {
	layer = p_layer;
	_send_stacking();
	if (is_inside_tree()) {
		get_viewport()->get_gui()._gui_set_order_dirty();
	}
}

// Splits the transform only when a part is needed after set_transform; until the next one, further
// calls cost a single test. The parts are mutable because the const getters come through here as
// well.
void CanvasLayer::_update_parts() const {
	if (are_parts_stale) {
		offset = transform.get_origin();
		rotation = transform.get_rotation();
		scale = transform.get_scale();
		are_parts_stale = false;
	}
}

void CanvasLayer::_update_transform() {
	// The second axis is the first one turned by a quarter, so the two are always perpendicular,
	// and a skew that came with set_transform is lost once a single part is set. For a rotation of
	// a quarter turn and a scale of (2, 3), the columns are (0, 2) and (-3, 0), give or take
	// rounding.
	const Vector2 x_axis(std::cos(rotation), std::sin(rotation));
	transform = Transform2D(x_axis * scale.x, Vector2(-x_axis.y, x_axis.x) * scale.y, offset);
	_send_transform();
}

void CanvasLayer::set_transform(const Transform2D &p_transform) {
	transform = p_transform;
	are_parts_stale = true;
	_send_transform();
}

Transform2D CanvasLayer::get_final_transform() const {
	// A layer that doesn't follow, or has no viewport at the moment, ends with its own transform
	// alone.
	const Viewport *viewport = follow_viewport ? _get_current_viewport() : nullptr;
	if (!viewport) {
		return transform;
	}
	Transform2D final_transform = viewport->get_canvas_transform() * transform;
	if (follow_viewport_scale != 1) {
		// Around the middle of the picture.
		const Vector2 middle = viewport->get_final_transform().affine_inverse().xform(viewport->get_size() / 2);
		// Scaling multiplies the origin as well, so the middle is moved to zero first and back
		// afterwards. With the middle at (400, 300) and a scale of 0.5, an origin of (500, 300)
		// becomes (100, 0), then (50, 0) and at last (450, 300).
		final_transform.set_origin(final_transform.get_origin() - middle);
		final_transform.scale(Size2(follow_viewport_scale, follow_viewport_scale));
		final_transform.set_origin(final_transform.get_origin() + middle);
	}
	return final_transform;
}

void CanvasLayer::set_offset(const Vector2 &p_offset) {
	// Needed before any single part is changed: after set_transform the other parts may be old,
	// and _update_transform would write them back over the new transform. The setters for rotation
	// and scale do the same.
	_update_parts();
	offset = p_offset;
	_update_transform();
}

Vector2 CanvasLayer::get_offset() const {
	_update_parts();
	return offset;
}

void CanvasLayer::set_rotation(float p_radians) {
	_update_parts();
	rotation = p_radians;
	_update_transform();
}

float CanvasLayer::get_rotation() const {
	_update_parts();
	return rotation;
}

// Converted in double precision and rounded to float only when handed on; the getter below does
// likewise.
void CanvasLayer::set_rotation_degrees(float p_degrees) { set_rotation(Math::deg2rad(double(p_degrees))); }

float CanvasLayer::get_rotation_degrees() const { return Math::rad2deg(double(get_rotation())); }

void CanvasLayer::set_scale(const Vector2 &p_scale) {
	_update_parts();
	scale = p_scale;
	_update_transform();
}

Vector2 CanvasLayer::get_scale() const {
	_update_parts();
	return scale;
}

void CanvasLayer::set_follow_viewport(bool p_enable) {
	if (follow_viewport != p_enable) {
		follow_viewport = p_enable;
		update_follow_viewport();
	}
}

void CanvasLayer::set_follow_viewport_scale(float p_scale) {
	// Kept while following is off as well, when update_follow_viewport sends 1 in its place; the
	// stored scale takes effect once following is turned on.
	follow_viewport_scale = p_scale;
	update_follow_viewport();
}

void CanvasLayer::set_custom_viewport(Node *p_viewport) {
	// Null is refused and changes nothing. To go back to the layer's own viewport, pass a node
	// that is not a viewport, which sets the id to 0.
	FAIL_NULL(p_viewport);
	Viewport *viewport = cast_to<Viewport>(p_viewport);
	custom_viewport_id = viewport ? viewport->get_instance_id() : 0;
	if (is_inside_tree()) {
		// Has to come before entering, as it finds the old viewport through current_viewport_id,
		// which _enter_viewport overwrites.
		_exit_viewport();
		_enter_viewport(viewport ? viewport : get_viewport());
		update_follow_viewport();
	}
}

Node *CanvasLayer::get_custom_viewport() const { return cast_to<Viewport>(ObjectDB::get_instance(custom_viewport_id)); }

void CanvasLayer::_bind_methods() {
	ClassDB::bind_method({ "set_layer", "layer" }, &CanvasLayer::set_layer);
	ClassDB::bind_method({ "get_layer" }, &CanvasLayer::get_layer);
	ClassDB::bind_method({ "set_transform", "transform" }, &CanvasLayer::set_transform);
	ClassDB::bind_method({ "get_transform" }, &CanvasLayer::get_transform);
	ClassDB::bind_method({ "set_offset", "offset" }, &CanvasLayer::set_offset);
	ClassDB::bind_method({ "get_offset" }, &CanvasLayer::get_offset);
	ClassDB::bind_method({ "set_rotation", "radians" }, &CanvasLayer::set_rotation);
	ClassDB::bind_method({ "get_rotation" }, &CanvasLayer::get_rotation);
	ClassDB::bind_method({ "set_rotation_degrees", "degrees" }, &CanvasLayer::set_rotation_degrees);
	ClassDB::bind_method({ "get_rotation_degrees" }, &CanvasLayer::get_rotation_degrees);
	ClassDB::bind_method({ "set_scale", "scale" }, &CanvasLayer::set_scale);
	ClassDB::bind_method({ "get_scale" }, &CanvasLayer::get_scale);
	ClassDB::bind_method({ "set_follow_viewport", "enable" }, &CanvasLayer::set_follow_viewport);
	ClassDB::bind_method({ "is_following_viewport" }, &CanvasLayer::is_following_viewport);
	ClassDB::bind_method({ "set_follow_viewport_scale", "scale" }, &CanvasLayer::set_follow_viewport_scale);
	ClassDB::bind_method({ "get_follow_viewport_scale" }, &CanvasLayer::get_follow_viewport_scale);
	ClassDB::bind_method({ "set_custom_viewport", "viewport" }, &CanvasLayer::set_custom_viewport);
	ClassDB::bind_method({ "get_custom_viewport" }, &CanvasLayer::get_custom_viewport);
	ClassDB::bind_method({ "get_canvas" }, &CanvasLayer::get_canvas);

	BIND_GROUP("Layer", "");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "layer", PROPERTY_HINT_RANGE, "-128,128,1"), "set_layer", "get_layer");
	BIND_GROUP("Transform", "");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "offset"), "set_offset", "get_offset");
	// Rotation is bound twice: in degrees for the editor only, and in radians below for saving, so
	// that a scene stores one of them.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "rotation_degrees", PROPERTY_HINT_RANGE, "-1080,1080,0.1,or_lesser,or_greater",
						  PROPERTY_USAGE_EDITOR),
			"set_rotation_degrees", "get_rotation_degrees");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "rotation", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR), "set_rotation", "get_rotation");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "scale"), "set_scale", "get_scale");
	BIND_PROPERTY(PropertyInfo(Variant::TRANSFORM2D, "transform"), "set_transform", "get_transform");
	BIND_GROUP("", "");
	// With a usage of 0 the property is neither saved nor shown in the editor, though scripts can
	// still use it.
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "custom_viewport", PROPERTY_HINT_RESOURCE_TYPE, "Viewport", 0), "set_custom_viewport",
			"get_custom_viewport");
	BIND_GROUP("Follow Viewport", "follow_viewport");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "follow_viewport_enable"), "set_follow_viewport", "is_following_viewport");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "follow_viewport_scale", PROPERTY_HINT_RANGE, "0.001,1000,0.001,or_greater,or_lesser"),
			"set_follow_viewport_scale", "get_follow_viewport_scale");
}
