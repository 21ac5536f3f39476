// What rays of both dimensions have in common: whom they look for, and what they hit last. What reports is in the classes themselves.
//
// `Self` is the node's class, `Base` its parent, `Target` the collision objects of its dimension, `V` the vector.
#pragma once

#include "core/containers/set.h"
#include "scene/physics/collision_bits.h"
#include "scene/tree/inherited_method_binder.h"

// Holds a ray's settings and last result, while `Self` decides when to cast. Setters for the mask,
// the target and the collide flags only store their value: a change shows in the results after the
// next `_cast`, not at once.
template <typename Self, typename Base, typename Target, typename V>
class RayCastNode : public Base {
	bool exclude_parent = true;
	bool collide_with_areas = false;
	bool collide_with_bodies = true;
	uint32_t collision_mask = 1;
	// Holds the parent's RID beside those that scripts add, with no note of who put one there.
	// Nothing is counted: an RID added twice is gone after one removal.
	Set<RID> exceptions;

	// An id and not a pointer, since the collider may be freed between the cast and the question.
	ObjectID hit_id = 0;
	int hit_shape = 0;
	// A miss leaves these two as they were.
	V hit_point;
	V hit_normal;

protected:
	bool enabled = false;
	bool hit = false;
	V cast_to;

	explicit RayCastNode(const V &p_cast_to) : cast_to(p_cast_to) {}

	virtual void _update_raycast_state() = 0;

	// Brings the set in line with `exclude_parent`. Needs the parent to be there already, and does
	// nothing if that is no collision object of this dimension.
	void _except_parent() {
		const Target *parent = Object::cast_to<Target>(this->get_parent());
		if (!parent) {
			return;
		}
		if (exclude_parent) {
			exceptions.insert(parent->get_rid());
		} else {
			exceptions.erase(parent->get_rid());
		}
	}

	// `p_from` goes to the query as it is, while `cast_to` first passes through `p_transform`; so
	// the caller must give the start in the space that the transform leads to. `p_state` must not
	// be null.
	template <typename SpaceState, typename Placement>
	void _cast(SpaceState *p_state, const Placement &p_transform, const V &p_from) {
		// A ray has to go somewhere.
		V end = cast_to;
		if (end == V()) {
			// Changes only the local copy, so `get_cast_to` still returns zero. In 2D, a target of
			// (0, 0) is cast to (0, 0.01), and the transform then turns and scales that as well.
			end.y = 0.01f;
		}
		typename SpaceState::RayResult result;
		// Bodies come before areas here, the reverse of the fields' order. Both are bools, so a
		// swap would compile unnoticed.
		hit = p_state->intersect_ray(
				p_from, p_transform.xform(end), result, exceptions, collision_mask, collide_with_bodies, collide_with_areas);
		// Reset on a miss, or `get_collider` would go on returning the object of an earlier hit.
		hit_id = hit ? result.collider_id : 0;
		hit_shape = hit ? result.shape : 0;
		if (hit) {
			hit_point = result.position;
			hit_normal = result.normal;
		}
	}

	// Outside the tree only the flag is kept, and the internal physics process is left as it was.
	void _switch(bool p_enabled) {
		enabled = p_enabled;
		if (this->is_inside_tree()) {
			this->set_physics_process_internal(p_enabled);
		}
		// No cast may follow to correct an old hit, so `is_colliding` has to turn false right
		// here.
		if (!p_enabled) {
			hit = false;
		}
	}

	// The vector's type and the layer hint are what differs between the dimensions, so the caller
	// passes them in.
	static void _bind_ray_cast(Variant::Type p_vector_type, PropertyHint p_layers) {
		constexpr InheritedMethodBinder<Self> bind;
		// This one, `add_exception` and `remove_exception` are not defined in the template: `Self`
		// has to offer them, or the binding does not compile.
		bind({ "set_enabled", "enabled" }, &Self::set_enabled);
		bind({ "is_enabled" }, &Self::is_enabled);
		bind({ "set_cast_to", "local_point" }, &Self::set_cast_to);
		bind({ "get_cast_to" }, &Self::get_cast_to);
		bind({ "is_colliding" }, &Self::is_colliding);
		bind({ "force_raycast_update" }, &Self::force_raycast_update);
		bind({ "get_collider" }, &Self::get_collider);
		bind({ "get_collider_shape" }, &Self::get_collider_shape);
		bind({ "get_collision_point" }, &Self::get_collision_point);
		bind({ "get_collision_normal" }, &Self::get_collision_normal);
		bind({ "add_exception_rid", "rid" }, &Self::add_exception_rid);
		bind({ "add_exception", "node" }, &Self::add_exception);
		bind({ "remove_exception_rid", "rid" }, &Self::remove_exception_rid);
		bind({ "remove_exception", "node" }, &Self::remove_exception);
		bind({ "clear_exceptions" }, &Self::clear_exceptions);
		bind({ "set_collision_mask", "mask" }, &Self::set_collision_mask);
		bind({ "get_collision_mask" }, &Self::get_collision_mask);
		bind({ "set_collision_mask_bit", "bit", "value" }, &Self::set_collision_mask_bit);
		bind({ "get_collision_mask_bit", "bit" }, &Self::get_collision_mask_bit);
		bind({ "set_exclude_parent_body", "mask" }, &Self::set_exclude_parent_body);
		bind({ "get_exclude_parent_body" }, &Self::get_exclude_parent_body);
		bind({ "set_collide_with_areas", "enable" }, &Self::set_collide_with_areas);
		bind({ "is_collide_with_areas_enabled" }, &Self::is_collide_with_areas_enabled);
		bind({ "set_collide_with_bodies", "enable" }, &Self::set_collide_with_bodies);
		bind({ "is_collide_with_bodies_enabled" }, &Self::is_collide_with_bodies_enabled);

		using self_type = Self;
		BIND_PROPERTY(PropertyInfo(Variant::BOOL, "enabled"), "set_enabled", "is_enabled");
		BIND_PROPERTY(PropertyInfo(Variant::BOOL, "exclude_parent"), "set_exclude_parent_body", "get_exclude_parent_body");
		BIND_PROPERTY(PropertyInfo(p_vector_type, "cast_to"), "set_cast_to", "get_cast_to");
		BIND_PROPERTY(PropertyInfo(Variant::INT, "collision_mask", p_layers), "set_collision_mask", "get_collision_mask");
		BIND_GROUP("Collide With", "collide_with");
		BIND_PROPERTY(PropertyInfo(Variant::BOOL, "collide_with_areas", PROPERTY_HINT_LAYERS_3D_PHYSICS), "set_collide_with_areas",
				"is_collide_with_areas_enabled");
		BIND_PROPERTY(PropertyInfo(Variant::BOOL, "collide_with_bodies", PROPERTY_HINT_LAYERS_3D_PHYSICS), "set_collide_with_bodies",
				"is_collide_with_bodies_enabled");
	}

public:
	bool is_enabled() const { return enabled; }
	// From the node's origin to this, in its own space.
	V get_cast_to() const { return cast_to; }
	// Works while disabled, too.
	void force_raycast_update() { _update_raycast_state(); }

	bool is_colliding() const { return hit; }
	// Looked up anew at each call, so it gives null once the collider has been freed, even while
	// `is_colliding` is still true.
	Object *get_collider() const { return ObjectDB::get_instance(hit_id); }
	int get_collider_shape() const { return hit_shape; }
	// Ask `is_colliding` first: after a miss this is still the point of an earlier hit.
	V get_collision_point() const { return hit_point; }
	V get_collision_normal() const { return hit_normal; }

	void add_exception_rid(const RID &p_rid) { exceptions.insert(p_rid); }
	void remove_exception_rid(const RID &p_rid) { exceptions.erase(p_rid); }
	// The parent is seen then, too.
	void clear_exceptions() { exceptions.clear(); }
	// An unchanged value does nothing. After `clear_exceptions`, setting true again therefore does
	// not bring the parent back; it takes false and then true, inside the tree.
	void set_exclude_parent_body(bool p_exclude) {
		if (exclude_parent != p_exclude) {
			exclude_parent = p_exclude;
			if (this->is_inside_tree()) {
				_except_parent();
			}
		}
	}
	bool get_exclude_parent_body() const { return exclude_parent; }

	void set_collision_mask(uint32_t p_mask) { collision_mask = p_mask; }
	uint32_t get_collision_mask() const { return collision_mask; }
	void set_collision_mask_bit(int p_bit, bool p_value) { set_collision_mask(with_bit(collision_mask, p_bit, p_value)); }
	bool get_collision_mask_bit(int p_bit) const { return has_bit(collision_mask, p_bit); }
	void set_collide_with_areas(bool p_enable) { collide_with_areas = p_enable; }
	bool is_collide_with_areas_enabled() const { return collide_with_areas; }
	void set_collide_with_bodies(bool p_enable) { collide_with_bodies = p_enable; }
	bool is_collide_with_bodies_enabled() const { return collide_with_bodies; }
};
