/*
 * Compares a step's contacts with the pairs on record and tells the ends before the beginnings.
 * Both lists are complete before the first signal, so handlers can't disturb the comparison.
 * Meanwhile lock_count is above 0, which makes update() do nothing. After a false the node is
 * gone, so the count is left as it is.
 */
#include "scene/physics/contact_monitor.h"

void ContactMonitor::disconnect_all() {
	for (const auto &[id, record] : bodies.records) {
		bodies.unwatch(id);
	}
}

void ContactMonitor::follow(ObjectID p_id, bool p_enters) {
	const ObjectGuard guard(bodies.get_node());
	++lock_count;
	bodies.follow(p_id, p_enters);
	if (guard) {
		--lock_count;
	}
}

bool ContactMonitor::_tell_changes() {
	bodies.take_settled();
	for (auto &[id, record] : bodies.records) {
		for (const TouchRecords::ShapePair &pair : record.pairs) {
			pair.is_seen = false;
		}
	}
	// New ones move to the front.
	uint32_t begun_count = 0;
	for (const Contact &contact : contacts) {
		const TouchRecords::Records::Element *E = bodies.records.find(contact.id);
		const int index = E ? E->value().pairs.find(contact.pair) : -1;
		if (index >= 0) {
			E->value().pairs[index].is_seen = true;
		} else {
			// Writing never overtakes reading: of A, B and C with B known, A and C end up in front
			// and the count is 2.
			contacts[begun_count++] = contact;
		}
	}
	ended.clear();
	for (const auto &[id, record] : bodies.records) {
		for (const TouchRecords::ShapePair &pair : record.pairs) {
			// An unsettled body keeps its pairs even when the server reports none of them.
			if (!pair.is_seen && record.steps_to_settle == 0) {
				ended.push_back({ id, pair });
			}
		}
	}

	++lock_count;
	for (const Contact &contact : ended) {
		if (!_end_pair(contact)) {
			return false;
		}
	}
	for (uint32_t i = 0; i < begun_count; ++i) {
		if (!_begin_pair(contacts[i])) {
			return false;
		}
	}
	--lock_count;
	return true;
}

bool ContactMonitor::_begin_pair(const Contact &p_contact) {
	TouchRecords::Records::Element *E = bodies.records.find(p_contact.id);
	if (!E) {
		E = bodies.add(p_contact.id);
		if (E->value().is_told && !bodies.tell_entered(p_contact.id)) {
			return false;
		}
	}
	E->value().pairs.insert(p_contact.pair);
	return !E->value().is_told || bodies.tell_shape_entered(p_contact.id, p_contact.pair);
}

bool ContactMonitor::_end_pair(const Contact &p_contact) {
	TouchRecords::Records::Element *E = bodies.records.find(p_contact.id);
	E->value().pairs.erase(p_contact.pair);
	const bool is_told = E->value().is_told && TouchRecords::find_node(p_contact.id);
	// If two pairs end, the first call tells only of the shapes; the second empties the record and
	// tells of the body first. The record outlasts that handler.
	if (E->value().pairs.empty()) {
		bodies.unwatch(p_contact.id);
		if (is_told && !bodies.tell_exited(p_contact.id)) {
			return false;
		}
		bodies.records.erase(E);
	}
	return !is_told || !TouchRecords::find_node(p_contact.id) || bodies.tell_shape_exited(p_contact.id, p_contact.pair);
}
