// A node with a place in space, relative to its parent when that is a `Spatial`, too. It is in the 3D world of the nearest viewport
// above it.
//
// The transform and its rotation and scale are two forms of one value, each worked out from the other when somebody asks. Global
// transforms are, too. Who wants to hear of changes gets NOTIFICATION_TRANSFORM_CHANGED from the tree, once however often things
// moved.
//
// Sources: spatial.cpp, spatial_movement.cpp (what turns and moves it without transforms), spatial_binding.cpp.
#pragma once

#include "core/math/color.h"
#include "core/math/transform.h"
#include "scene/tree/node.h"

class World;

// A tool's handles on a node. Here nobody makes any.
class SpatialGizmo : public Reference {
	OBJECT_CLASS(SpatialGizmo, Reference);
};

class Spatial : public Node {
	OBJECT_CLASS(Spatial, Node);

	enum : uint32_t {
		// Never both of these.
		DIRTY_EULER_SCALE = 1,
		DIRTY_LOCAL_BASIS = 2,
		DIRTY_GLOBAL_TRANSFORM = 4,
	};

	mutable Transform global_transform;
	mutable Transform local_transform;
	// Radians; about y, then x, then z.
	mutable Vector3 rotation;
	mutable Vector3 scale = Vector3(1, 1, 1);
	mutable uint32_t dirty = 0;
	Viewport *viewport = nullptr;
	bool inside_world = false;
	bool toplevel = false;
	// Inside the tree.
	bool toplevel_in_effect = false;
	// It left the tree as a top-level node, and nobody has moved it since: it comes back to the same place in the world.
	bool has_global_transform = false;
	bool ignore_transform_notification = false;
	bool notify_local_transform = false;
	bool notify_transform = false;
	bool visible = true;
	bool disable_scale = false;
	// Parent and children are set inside the tree only.
	Spatial *parent = nullptr;
	List<Spatial *> children;
	List<Spatial *>::Element *child_entry = nullptr;

	void _enter_tree();
	void _exit_tree();
	void _enter_world();
	void _exit_world();
	void _refresh_euler_scale() const;
	void _announce_transform_change();
	void _propagate_transform_change();
	void _queue_notification();
	void _propagate_visibility_change();
	void _change_visible(bool p_visible);
	const Spatial *_get_reference() const { return toplevel_in_effect ? nullptr : parent; }

protected:
	static void _bind_methods();
	void _notification(int p_what);
	uint32_t get_switched_functions() const override { return SWITCHES_VISIBLE; }

	bool is_back_in_place() const { return has_global_transform; }
	// Where bodies move and where instances are drawn. A viewport may have no world: then these are empty.
	RID get_space_rid() const;
	RID get_scenario_rid() const;

public:
	enum {
		NOTIFICATION_ENTER_WORLD = 41,
		NOTIFICATION_EXIT_WORLD = 42,
		NOTIFICATION_VISIBILITY_CHANGED = 43,
		// At once, to those that asked for it.
		NOTIFICATION_LOCAL_TRANSFORM_CHANGED = 44,
	};

	Spatial *get_parent_spatial() const { return parent; }
	bool is_inside_world() const { return inside_world; }
	// Null when the viewport has none and, after a report, outside of any viewport.
	Ref<World> get_world() const;

	void set_transform(const Transform &p_local);
	Transform get_transform() const;
	void set_translation(const Vector3 &p_translation);
	Vector3 get_translation() const { return local_transform.origin; }
	void set_rotation(const Vector3 &p_euler);
	Vector3 get_rotation() const;
	void set_rotation_degrees(const Vector3 &p_euler_degrees) { set_rotation(p_euler_degrees * Math_PI / 180); }
	Vector3 get_rotation_degrees() const { return get_rotation() * 180 / Math_PI; }
	void set_scale(const Vector3 &p_scale);
	Vector3 get_scale() const;

	// The local transform in parts, to change some of them at once. What only its transform shows to be mirrored is so along x here, not
	// along all axes as in `get_scale`: so it looks where its rotation does.
	struct Parts {
		Vector3 translation;
		Vector3 rotation;
		Vector3 scale;
	};
	Parts get_parts() const;
	void set_parts(const Parts &p_parts);
	// With this rotation the node looks along the -z axis of a basis in its parent's space, upright as that, whatever the parent's scale.
	Vector3 get_rotation_along(const Basis &p_basis) const;

	void set_global_transform(const Transform &p_global);
	Transform get_global_transform() const;
	Transform to_parent_space(const Transform &p_global) const;
	// From this node's space to that of an ancestor.
	Transform get_relative_transform(const Node *p_ancestor) const;

	// Relative to the world, wherever the parent is.
	void set_as_toplevel(bool p_enable);
	bool is_set_as_toplevel() const { return toplevel; }
	Variant get_stored_value(const StringName &p_property, Receiver p_receiver) const override;
	// Of the global transform.
	void set_disable_scale(bool p_disable) { disable_scale = p_disable; }
	bool is_scale_disabled() const { return disable_scale; }

	void set_visible(bool p_visible);
	bool is_visible() const { return visible; }
	bool is_visible_in_tree() const;
	void show() { _change_visible(true); }
	void hide() { _change_visible(false); }

	void set_ignore_transform_notification(bool p_enabled) { ignore_transform_notification = p_enabled; }
	void set_notify_local_transform(bool p_enable) { notify_local_transform = p_enable; }
	bool is_local_transform_notification_enabled() const { return notify_local_transform; }
	void set_notify_transform(bool p_enable) { notify_transform = p_enable; }
	bool is_transform_notification_enabled() const { return notify_transform; }
	void force_update_transform();

	// Axes and offsets are those of the parent's space, of the world, or of the node's own, scaled space.
	void rotate(const Vector3 &p_axis, float p_angle);
	void global_rotate(const Vector3 &p_axis, float p_angle);
	void global_scale(const Vector3 &p_scale);
	void global_translate(const Vector3 &p_offset);
	void rotate_object_local(const Vector3 &p_axis, float p_angle);
	void scale_object_local(const Vector3 &p_scale);
	void translate(const Vector3 &p_offset);
	void rotate_x(float p_angle) { rotate(Vector3(1, 0, 0), p_angle); }
	void rotate_y(float p_angle) { rotate(Vector3(0, 1, 0), p_angle); }
	void rotate_z(float p_angle) { rotate(Vector3(0, 0, 1), p_angle); }
	void orthonormalize() { set_transform(get_transform().orthonormalized()); }
	void set_identity() { set_transform(Transform()); }

	// Turns -Z to the target; the scale stays. All in global coordinates.
	void look_at(const Vector3 &p_target, const Vector3 &p_up);
	void look_at_from_position(const Vector3 &p_pos, const Vector3 &p_target, const Vector3 &p_up);
	Vector3 to_local(const Vector3 &p_global_point) const { return get_global_transform().affine_inverse().xform(p_global_point); }
	Vector3 to_global(const Vector3 &p_local_point) const { return get_global_transform().xform(p_local_point); }
	void set_global_translation(const Vector3 &p_global);
	Vector3 get_global_translation() const { return get_global_transform().origin; }
	void set_global_rotation_degree(const Vector3 &p_euler_degrees);
	Vector3 get_global_rotation_degree() const { return get_global_transform().basis.get_rotation_euler() * 180 / Math_PI; }

	// For nodes that can be drawn with one.
	virtual void enable_outline(bool p_enable) {}
	virtual void set_outline_color(const Color &p_color) {}

	void set_gizmo(const Ref<SpatialGizmo> &p_gizmo) {}
	Ref<SpatialGizmo> get_gizmo() const { return Ref<SpatialGizmo>(); }
	void update_gizmo() {}
};
