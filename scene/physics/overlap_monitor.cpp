/*
 * Counts the pairs of shapes by which each body or area overlaps, and tells of a thing when its
 * first pair begins and its last one ends. Reports about a thing that is still settling are summed
 * up instead, and settle() plays them back through _report(). Handlers may free the node at any
 * signal; a false then travels up the calls, and nobody on the way touches a member again.
 */
#include "scene/physics/overlap_monitor.h"

#include "scene/tree/node.h"
#include "scene/tree/scene_tree.h"

void OverlapMonitor::_report(
		TouchRecords &p_records, const Habits &p_habits, bool p_begins, ObjectID p_id, const TouchRecords::ShapePair &p_pair) {
	TouchRecords::Records::Element *E = p_records.records.find(p_id);
	if (!p_begins && !E) {
		return;
	}
	// A begin adds 1 and an end takes 1 away, so a pair that ends and begins again sums to 0 and
	// is never told.
	if (E && E->value().steps_to_settle > 0) {
		E->value().late_reports[p_pair] += p_begins ? 1 : -1;
		return;
	}
	++lock_count;
	if (!(p_begins ? _tell_begin : _tell_end)(p_records, p_habits, p_id, p_pair)) {
		return;
	}
	--lock_count;
	// A clear() that a handler asked for was refused then and is made up for here, once the
	// outermost report is done.
	if (is_clear_due && lock_count == 0) {
		clear();
	}
}

bool OverlapMonitor::_tell_begin(TouchRecords &p_records, const Habits &p_habits, ObjectID p_id, const TouchRecords::ShapePair &p_pair) {
	TouchRecords::Records::Element *E = p_records.records.find(p_id);
	if (!E) {
		p_records.forget_freed();
		E = p_records.add(p_id);
		if (E->value().in_tree && !p_records.tell_entered(p_id)) {
			return false;
		}
		// The handler may have changed the records, so the old element can't be relied on. True
		// means only that the node still lives, and the caller must lower its lock.
		E = p_records.records.find(p_id);
		FAIL_IF_V(!E, true);
	}
	// What has no node is counted as well, but its pairs aren't kept, and the habits decide
	// whether its shapes are told of.
	++E->value().count;
	const bool is_node = TouchRecords::find_node(p_id);
	if (is_node) {
		E->value().pairs.insert(p_pair);
	}
	return !(is_node ? E->value().is_told : p_habits.tells_shape_entered) || p_records.tell_shape_entered(p_id, p_pair);
}

bool OverlapMonitor::_tell_end(TouchRecords &p_records, const Habits &p_habits, ObjectID p_id, const TouchRecords::ShapePair &p_pair) {
	// _report() has made sure that there is a record.
	TouchRecords::Records::Element *E = p_records.records.find(p_id);
	const bool is_node = TouchRecords::find_node(p_id);
	const bool is_told = is_node ? E->value().is_told : p_habits.tells_shape_exited;
	if (is_node) {
		E->value().pairs.erase(p_pair);
	}
	if (--E->value().count == 0) {
		// Erased before the signals, so handlers no longer find it; whatever they need from it was
		// read above.
		p_records.records.erase(E);
		if (is_node) {
			p_records.unwatch(p_id);
			if (is_told && !p_records.tell_exited(p_id)) {
				return false;
			}
		}
	}
	return !is_told || p_records.tell_shape_exited(p_id, p_pair);
}

void OverlapMonitor::_follow(TouchRecords &p_records, ObjectID p_id, bool p_enters) {
	const ObjectGuard guard(p_records.get_node());
	p_records.follow(p_id, p_enters);
	// Keeps the steps coming until settle() finds nothing unsettled among bodies and areas.
	if (guard && p_records.has_unsettled()) {
		static_cast<Node *>(p_records.get_node())->set_physics_process_internal(true);
	}
}

void OverlapMonitor::settle() {
	Node *node = static_cast<Node *>(bodies.get_node());
	// In a pause the servers rest, too.
	if (!node->get_tree()->is_paused() && _settle(bodies, body_habits) && _settle(areas, area_habits)) {
		node->set_physics_process_internal(bodies.has_unsettled() || areas.has_unsettled());
	}
}

bool OverlapMonitor::_settle(TouchRecords &p_records, const Habits &p_habits) {
	const ObjectGuard guard(p_records.get_node());
	for (const ObjectID id : p_records.take_settled()) {
		TouchRecords::Records::Element *E = p_records.records.find(id);
		if (!E) {
			continue;
		}
		TouchRecords::Record &record = E->value();
		// Taken out first, because the signals below can erase the record or collect new late
		// reports in it.
		const VMap<TouchRecords::ShapePair, int> reports = std::exchange(record.late_reports, {});
		if (record.is_told && !record.in_tree && TouchRecords::find_node(id) && !p_records.tell_tree_change(id, false)) {
			return false;
		}
		// Beginnings first: who has only got other pairs hasn't gone. What has ended and begun again is as it was.
		for (const int change : { 1, -1 }) {
			// With one pair swapped for another the count goes 1, 2, 1 and never reaches 0.
			for (const auto &[pair, sum] : reports) {
				if (sum == change) {
					_report(p_records, p_habits, change > 0, id, pair);
				}
				if (!guard) {
					return false;
				}
			}
		}
	}
	return true;
}

void OverlapMonitor::clear() {
	const bool locked = is_locked();
	is_clear_due = locked;
	FAIL_IF(locked, "This function can't be used during the in/out signal.");
	if (_clear(bodies)) {
		_clear(areas);
	}
}

bool OverlapMonitor::_clear(TouchRecords &p_records) {
	// Walks a map of its own that handlers can't change, and stops watching everything before the
	// first of them runs. Here the shapes are told before their body or area.
	const TouchRecords::Records records = std::move(p_records.records);
	for (const auto &[id, record] : records) {
		p_records.unwatch(id);
	}
	for (const auto &[id, record] : records) {
		if (!record.is_told) {
			continue;
		}
		for (const TouchRecords::ShapePair &pair : record.pairs) {
			if (TouchRecords::find_node(id) && !p_records.tell_shape_exited(id, pair)) {
				return false;
			}
		}
		if (TouchRecords::find_node(id) && !p_records.tell_exited(id)) {
			return false;
		}
	}
	return true;
}

// A record can outlast its object's stay in the tree, so being on record isn't enough. The object
// must not be null.
static bool has_in_tree(const TouchRecords &p_records, const Object *p_object) {
	const TouchRecords::Records::Element *E = p_records.records.find(p_object->get_instance_id());
	return E && E->value().in_tree;
}

bool OverlapMonitor::has_body(const Object *p_body) const { return has_in_tree(bodies, p_body); }
bool OverlapMonitor::has_area(const Object *p_area) const { return has_in_tree(areas, p_area); }
