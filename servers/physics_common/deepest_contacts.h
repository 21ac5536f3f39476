// Contacts that are told to others, when there may be more than they have room for: the deepest stay.
#pragma once

#include "core/containers/rid.h"
#include "core/object/object.h"

// A contact as a body's owner hears of it.
template <typename V>
struct ReportedContact {
	V local_pos;
	V local_normal;
	real_t depth = 0;
	int local_shape = 0;
	V collider_pos;
	int collider_shape = 0;
	ObjectID collider_instance_id = 0;
	RID collider;
	V collider_velocity_at_pos;
};

// Where the next contact goes: behind the others while there is room, then in the place of the shallowest. -1 when that is deeper.
template <typename Contact>
int find_contact_place(const Contact *p_contacts, int &r_count, int p_max, real_t p_depth) {
	if (r_count < p_max) {
		return r_count++;
	}
	int shallowest = 0;
	for (int i = 1; i < r_count; ++i) {
		if (p_contacts[i].depth < p_contacts[shallowest].depth) {
			shallowest = i;
		}
	}
	return p_contacts[shallowest].depth < p_depth ? shallowest : -1;
}

// The same for what a collision test finds, pairs of points that lie side by side. Returns whether the pair was stored.
template <typename V>
bool store_contact_pair(V *r_pairs, int &r_count, int p_max, const V &p_point_a, const V &p_point_b) {
	int index = r_count;
	if (r_count < p_max) {
		++r_count;
	} else {
		real_t least = 1e20;
		for (int i = 0; i < r_count; ++i) {
			const real_t stored = r_pairs[2 * i].distance_squared_to(r_pairs[2 * i + 1]);
			if (stored < least) {
				least = stored;
				index = i;
			}
		}
		if (index == r_count || p_point_a.distance_squared_to(p_point_b) < least) {
			return false;
		}
	}
	r_pairs[2 * index] = p_point_a;
	r_pairs[2 * index + 1] = p_point_b;
	return true;
}
