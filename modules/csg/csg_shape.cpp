/*
 * Joins a tree of shapes into one brush and keeps a physics body for the topmost one. A change
 * calls _mark_dirty, which climbs to the root and defers a single _update_shape. From there
 * _gather_brush goes down again through the marked shapes and reuses the brushes of the others.
 * The parent is looked up on entering the tree and forgotten on leaving it. A valid
 * root_collision_instance tells setters and notifications that there is a body to keep up to date.
 */
#include "modules/csg/csg_shape.h"

#include "core/object/class_db.h"
#include "scene/3d/drawing/outline_material.h"
#include "scene/worlds/world.h"

static PhysicsServer *server() { return PhysicsServer::get_singleton(); }

// Without this no NOTIFICATION_LOCAL_TRANSFORM_CHANGED would come, and a moved child would stay
// where it was in the solid.
CSGShape::CSGShape() { set_notify_local_transform(true); }

CSGShape::~CSGShape() = default;

void CSGShape::_mark_dirty() {
	if (!is_inside_tree()) {
		return;
	}
	dirty = true;
	if (parent) {
		parent->_mark_dirty();
	} else if (!is_update_queued) {
		// Ten changes in a row still make one update, since the flag falls only when _update_shape
		// runs.
		is_update_queued = true;
		call_deferred("_update_shape");
	}
}

// The result is in the shape's own space and stays owned by the shape. Null means that neither the
// shape nor a child it took in has a brush, whereas a brush without faces is a valid result.
const CSGBrush *CSGShape::_gather_brush() {
	if (!dirty) {
		return brush.get();
	}
	brush = _build_brush();
	// A hidden root keeps its parts, for it goes on colliding. One that only gathers them is switched off as a whole.
	const bool has_parts = parent || is_visible() || (brush && !brush->faces.empty());
	for (int i = 0; has_parts && i < get_child_count(); ++i) {
		CSGShape *child = cast_to<CSGShape>(get_child(i));
		// A hidden child isn't gathered and keeps its mark, so its work is put off. It is skipped
		// whatever its operation: a hidden intersection leaves the solid as it is.
		const CSGBrush *child_brush = child && child->is_visible() ? child->_gather_brush() : nullptr;
		if (!child_brush) {
			continue;
		}
		auto placed = std::make_unique<CSGBrush>();
		// The child keeps its brush in its own space, so that moving it needs just a new copy
		// here.
		placed->copy_transformed(*child_brush, child->get_transform());
		if (brush) {
			// The result replaces the left operand, so each child works on what the earlier ones
			// left: after a union with A, subtracting B cuts into A too. The snap is that of the
			// joining shape, not the child's.
			CSGBrushOperation::combine_brushes(child->operation, *brush, *placed, *brush, snap);
		} else {
			// Nothing to join with yet, so the first brush is taken as it is, even if its
			// operation is a subtraction.
			brush = std::move(placed);
		}
	}
	node_aabb = AABB();
	if (brush && !brush->faces.empty()) {
		// Starting from the empty box would pull the origin in: faces from x = 5 to 6 would get
		// bounds from 0 to 6.
		node_aabb = brush->faces[0].bounds;
		for (const CSGBrush::Face &face : brush->faces) {
			node_aabb.merge_with(face.bounds);
		}
	}
	dirty = false;
	return brush.get();
}

void CSGShape::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			parent = cast_to<CSGShape>(get_parent());
			if (parent) {
				set_base(RID());
				root_mesh.unref();
			} else if (use_collision) {
				_create_collision();
			}
			_mark_dirty();
			break;
		case NOTIFICATION_EXIT_TREE:
			if (parent) {
				// Has to come before the link is cut, as that is the only way up to the old root.
				parent->_mark_dirty();
				parent = nullptr;
			}
			_free_collision();
			_mark_dirty();
			break;
		// The viewport may get another world.
		case NOTIFICATION_ENTER_WORLD:
			if (root_collision_instance.is_valid()) {
				server()->body_set_space(root_collision_instance, get_space_rid());
			}
			break;
		case NOTIFICATION_VISIBILITY_CHANGED:
		case NOTIFICATION_LOCAL_TRANSFORM_CHANGED:
			if (parent) {
				// The brush of a part depends neither on its place nor on whether it is seen, so
				// just the parent has to join anew.
				parent->_mark_dirty();
			}
			break;
		case NOTIFICATION_TRANSFORM_CHANGED:
			if (root_collision_instance.is_valid()) {
				server()->body_set_state(root_collision_instance, PhysicsServer::BODY_STATE_TRANSFORM, get_global_transform());
			}
			break;
	}
}

void CSGShape::validate_property_info(PropertyInfo &r_property) const {
	const bool is_detail = r_property.name.begins_with("collision_");
	if (!is_detail && !r_property.name.begins_with("use_collision")) {
		return;
	}
	if (parent) {
		r_property.usage = PROPERTY_USAGE_NOEDITOR;
	} else if (is_detail && !use_collision) {
		r_property.usage = PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL;
	}
}

void CSGShape::set_operation(Operation p_operation) {
	// The parent reads this when it joins the shape. A root's own operation has no effect.
	operation = p_operation;
	_mark_dirty();
}

void CSGShape::set_calculate_tangents(bool p_enabled) {
	calculate_tangents = p_enabled;
	_mark_dirty();
}

// What collides.

void CSGShape::_create_collision() {
	root_collision_shape.instance();
	root_collision_instance = server()->body_create(PhysicsServer::BODY_MODE_STATIC);
	server()->body_set_state(root_collision_instance, PhysicsServer::BODY_STATE_TRANSFORM, get_global_transform());
	// The shape is still empty here. Its faces come with the next _update_shape, which is why the
	// callers mark the solid dirty afterwards.
	server()->body_add_shape(root_collision_instance, root_collision_shape->get_rid());
	server()->body_set_space(root_collision_instance, get_space_rid());
	server()->body_attach_object_instance_id(root_collision_instance, get_instance_id());
	set_collision_layer(collision_layer);
	set_collision_mask(collision_mask);
}

void CSGShape::_free_collision() {
	if (root_collision_instance.is_valid()) {
		server()->free(root_collision_instance);
		root_collision_instance = RID();
		root_collision_shape.unref();
	}
}

void CSGShape::set_use_collision(bool p_enable) {
	// Creating twice would overwrite the RID of the first body, and nothing could free that one
	// any more.
	if (use_collision == p_enable) {
		return;
	}
	use_collision = p_enable;
	if (!is_inside_tree() || parent) {
		return;
	}
	if (use_collision) {
		_create_collision();
		_mark_dirty();
	} else {
		_free_collision();
	}
}

void CSGShape::set_collision_layer(uint32_t p_layer) {
	collision_layer = p_layer;
	if (root_collision_instance.is_valid()) {
		server()->body_set_collision_layer(root_collision_instance, collision_layer);
	}
}

void CSGShape::set_collision_mask(uint32_t p_mask) {
	collision_mask = p_mask;
	if (root_collision_instance.is_valid()) {
		server()->body_set_collision_mask(root_collision_instance, collision_mask);
	}
}

// Bit 32 is bit 0 again.
static uint32_t get_bit(int p_bit) { return 1u << (p_bit & 31); }

void CSGShape::set_collision_layer_bit(int p_bit, bool p_value) {
	// Goes through the setter for the whole layer, so that the body hears of it: layer 1 with bit
	// 2 set becomes 5, and clearing bit 0 then leaves 4.
	set_collision_layer(p_value ? collision_layer | get_bit(p_bit) : collision_layer & ~get_bit(p_bit));
}

bool CSGShape::get_collision_layer_bit(int p_bit) const { return collision_layer & get_bit(p_bit); }

void CSGShape::set_collision_mask_bit(int p_bit, bool p_value) {
	set_collision_mask(p_value ? collision_mask | get_bit(p_bit) : collision_mask & ~get_bit(p_bit));
}

bool CSGShape::get_collision_mask_bit(int p_bit) const { return collision_mask & get_bit(p_bit); }

// The outline.

void CSGShape::enable_outline(bool p_enable) {
	// Made once and kept when the outline is switched off, so that later color changes go to the
	// same material.
	if (p_enable && outline_material.is_null()) {
		outline_material = make_outline_material(outline_color);
		VisualServer::get_singleton()->hvk_instance_set_additional_material(get_instance(), outline_material->get_rid());
	}
	VisualServer::get_singleton()->hvk_instance_set_outline(get_instance(), p_enable);
}

void CSGShape::set_outline_color(const Color &p_color) {
	outline_color = p_color;
	if (outline_material.is_valid()) {
		outline_material->set_albedo(p_color);
	}
}

void CSGShape::_bind_methods() {
	// Bound because call_deferred finds the method by its name.
	ClassDB::bind_method({ "_update_shape" }, &CSGShape::_update_shape);
	ClassDB::bind_method({ "is_root_shape" }, &CSGShape::is_root_shape);
	ClassDB::bind_method({ "set_operation", "operation" }, &CSGShape::set_operation);
	ClassDB::bind_method({ "get_operation" }, &CSGShape::get_operation);
	ClassDB::bind_method({ "set_snap", "snap" }, &CSGShape::set_snap);
	ClassDB::bind_method({ "get_snap" }, &CSGShape::get_snap);
	ClassDB::bind_method({ "set_use_collision", "operation" }, &CSGShape::set_use_collision);
	ClassDB::bind_method({ "is_using_collision" }, &CSGShape::is_using_collision);
	ClassDB::bind_method({ "set_collision_layer", "layer" }, &CSGShape::set_collision_layer);
	ClassDB::bind_method({ "get_collision_layer" }, &CSGShape::get_collision_layer);
	ClassDB::bind_method({ "set_collision_mask", "mask" }, &CSGShape::set_collision_mask);
	ClassDB::bind_method({ "get_collision_mask" }, &CSGShape::get_collision_mask);
	ClassDB::bind_method({ "set_collision_mask_bit", "bit", "value" }, &CSGShape::set_collision_mask_bit);
	ClassDB::bind_method({ "get_collision_mask_bit", "bit" }, &CSGShape::get_collision_mask_bit);
	ClassDB::bind_method({ "set_collision_layer_bit", "bit", "value" }, &CSGShape::set_collision_layer_bit);
	ClassDB::bind_method({ "get_collision_layer_bit", "bit" }, &CSGShape::get_collision_layer_bit);
	ClassDB::bind_method({ "set_calculate_tangents", "enabled" }, &CSGShape::set_calculate_tangents);
	ClassDB::bind_method({ "is_calculating_tangents" }, &CSGShape::is_calculating_tangents);
	ClassDB::bind_method({ "get_meshes" }, &CSGShape::get_meshes);

	BIND_PROPERTY(PropertyInfo(Variant::INT, "operation", PROPERTY_HINT_ENUM, "Union,Intersection,Subtraction"), "set_operation",
			"get_operation");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "snap", PROPERTY_HINT_RANGE, "0.0001,1,0.001"), "set_snap", "get_snap");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "calculate_tangents"), "set_calculate_tangents", "is_calculating_tangents");
	BIND_GROUP("Collision", "collision_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "use_collision"), "set_use_collision", "is_using_collision");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "collision_layer", PROPERTY_HINT_LAYERS_3D_PHYSICS), "set_collision_layer", "get_collision_layer");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "collision_mask", PROPERTY_HINT_LAYERS_3D_PHYSICS), "set_collision_mask", "get_collision_mask");

	BIND_ENUM_CONSTANT(OPERATION_UNION);
	BIND_ENUM_CONSTANT(OPERATION_INTERSECTION);
	BIND_ENUM_CONSTANT(OPERATION_SUBTRACTION);
}
