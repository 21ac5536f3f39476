// Finds the shapes whose upright rectangles overlap. A space owns one broad phase and enters each enabled shape of its bodies and
// areas as an element, numbered from 1 on; numbers are never used again.
//
// Callbacks run inside `move`, `set_static` and `remove`, and must not call the broad phase.
#pragma once

#include "core/math/rect2.h"

class CollisionObject2DSW;

class BroadPhase2DSW {
public:
	using ID = uint32_t;

	// Two shapes begin to overlap, or their layers begin to match while they do. What it returns is kept with the pair; null says
	// that nothing came of it.
	using PairCallback = void *(*)(CollisionObject2DSW *p_object_a, int p_subindex_a, CollisionObject2DSW *p_object_b, int p_subindex_b,
			void *p_userdata);
	using UnpairCallback = void (*)(CollisionObject2DSW *p_object_a, int p_subindex_a, CollisionObject2DSW *p_object_b, int p_subindex_b,
			void *p_pair_data, void *p_userdata);

	// Makes the broad phase of a new space. The server sets it.
	static BroadPhase2DSW *(*factory)();

	virtual ~BroadPhase2DSW() = default;

	// The element is nowhere until it is moved.
	virtual ID create(CollisionObject2DSW *p_object, int p_subindex) = 0;
	// All zeros take the element out.
	virtual void move(ID p_id, const Rect2 &p_aabb) = 0;
	// Static elements are not paired with each other.
	virtual void set_static(ID p_id, bool p_static) = 0;
	virtual void remove(ID p_id) = 0;

	virtual CollisionObject2DSW *get_object(ID p_id) const = 0;
	virtual bool is_static(ID p_id) const = 0;
	virtual int get_subindex(ID p_id) const = 0;

	// Fill both arrays side by side and return how many they found, p_max_results at most.
	virtual int query_segment(
			const Vector2 &p_from, const Vector2 &p_to, CollisionObject2DSW **r_objects, int p_max_results, int *r_subindices) = 0;
	virtual int query_rect(const Rect2 &p_aabb, CollisionObject2DSW **r_objects, int p_max_results, int *r_subindices) = 0;

	virtual void set_pair_callback(PairCallback p_callback, void *p_userdata) = 0;
	virtual void set_unpair_callback(UnpairCallback p_callback, void *p_userdata) = 0;

	virtual void update() = 0;
};
