// Turns the contacts that a physics server reports of a rigid body into the signals of its node: what began and what ended since the
// last step, by bodies and by pairs of shapes. Exists while the node's contact monitoring is on.
#pragma once

#include "core/containers/local_vector.h"
#include "scene/physics/touch_records.h"

class ContactMonitor {
	struct Contact {
		ObjectID id = 0;
		TouchRecords::ShapePair pair;
	};

	TouchRecords bodies;
	// Kept from step to step, so that contacts take no memory of their own.
	LocalVector<Contact> contacts;
	LocalVector<Contact> ended;
	// Above 0 while signals are told.
	int lock_count = 0;

	bool _begin_pair(const Contact &p_contact);
	bool _end_pair(const Contact &p_contact);
	bool _tell_changes();

public:
	explicit ContactMonitor(Object *p_node) : bodies(p_node, TouchRecords::BODIES) {}

	bool is_locked() const { return lock_count > 0; }
	Array get_bodies() const { return bodies.get_objects(); }
	// Before the monitor is deleted while its node lives on.
	void disconnect_all();

	// With the direct state of the body, which may show another one as soon as a handler runs: it is read before that. Returns false
	// when a handler freed the node.
	template <typename State>
	bool update(const State *p_state) {
		if (is_locked()) {
			return true;
		}
		contacts.clear();
		for (int i = 0, count = p_state->get_contact_count(); i < count; ++i) {
			contacts.push_back({ p_state->get_contact_collider_id(i),
					{ p_state->get_contact_collider_shape(i), p_state->get_contact_local_shape(i) } });
		}
		return _tell_changes();
	}

	// A touching node has entered the tree, or is about to leave it.
	void follow(ObjectID p_id, bool p_enters);
};
