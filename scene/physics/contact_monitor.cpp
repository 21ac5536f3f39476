#include "scene/physics/contact_monitor.h"

void ContactMonitor::disconnect_all() {
	for (const auto &[id, record] : _bodies.records) {
		_bodies.unwatch(id);
	}
}

void ContactMonitor::follow(ObjectID p_id, bool p_enters) {
	const ObjectGuard guard(_bodies.get_node());
	++_lock_count;
	_bodies.follow(p_id, p_enters);
	if (guard) {
		--_lock_count;
	}
}

bool ContactMonitor::_tell_changes() {
	for (auto &[id, record] : _bodies.records) {
		for (const TouchRecords::ShapePair &pair : record.pairs) {
			pair.is_seen = false;
		}
	}
	// New ones move to the front.
	uint32_t begun_count = 0;
	for (const Contact &contact : _contacts) {
		const TouchRecords::Records::Element *E = _bodies.records.find(contact.id);
		const int index = E ? E->value().pairs.find(contact.pair) : -1;
		if (index >= 0) {
			E->value().pairs[index].is_seen = true;
		} else {
			_contacts[begun_count++] = contact;
		}
	}
	_ended.clear();
	for (const auto &[id, record] : _bodies.records) {
		for (const TouchRecords::ShapePair &pair : record.pairs) {
			if (!pair.is_seen) {
				_ended.push_back({ id, pair });
			}
		}
	}

	++_lock_count;
	for (const Contact &contact : _ended) {
		if (!_end_pair(contact)) {
			return false;
		}
	}
	for (uint32_t i = 0; i < begun_count; ++i) {
		if (!_begin_pair(_contacts[i])) {
			return false;
		}
	}
	--_lock_count;
	return true;
}

bool ContactMonitor::_begin_pair(const Contact &p_contact) {
	TouchRecords::Records::Element *E = _bodies.records.find(p_contact.id);
	if (!E) {
		E = _bodies.add(p_contact.id);
		if (E->value().in_tree && !_bodies.tell_entered(p_contact.id)) {
			return false;
		}
	}
	E->value().pairs.insert(p_contact.pair);
	return !E->value().in_tree || _bodies.tell_shape_entered(p_contact.id, p_contact.pair);
}

bool ContactMonitor::_end_pair(const Contact &p_contact) {
	TouchRecords::Records::Element *E = _bodies.records.find(p_contact.id);
	E->value().pairs.erase(p_contact.pair);
	const bool is_told = E->value().in_tree;
	if (E->value().pairs.empty()) {
		_bodies.unwatch(p_contact.id);
		if (is_told && !_bodies.tell_exited(p_contact.id)) {
			return false;
		}
		_bodies.records.erase(E);
	}
	return !is_told || !TouchRecords::find_node(p_contact.id) || _bodies.tell_shape_exited(p_contact.id, p_contact.pair);
}
