// Turns the reports of a physics server about what overlaps an area into the signals of its node, for bodies and for other areas.
//
// While a report is told, nothing of the monitoring may be switched. When the area leaves the tree by a handler of its own signals, the
// records go as soon as the report has ended.
#pragma once

#include "scene/physics/touch_records.h"

class OverlapMonitor {
public:
	// What is told of objects that are gone, or no nodes.
	struct Habits {
		bool tells_shape_entered = false;
		bool tells_shape_exited = false;
	};

private:
	TouchRecords bodies;
	TouchRecords areas;
	const Habits body_habits;
	const Habits area_habits;
	int lock_count = 0;
	bool is_clear_due = false;

	void _report(TouchRecords &p_records, const Habits &p_habits, bool p_begins, ObjectID p_id, const TouchRecords::ShapePair &p_pair);
	static bool _tell_begin(TouchRecords &p_records, const Habits &p_habits, ObjectID p_id, const TouchRecords::ShapePair &p_pair);
	static bool _tell_end(TouchRecords &p_records, const Habits &p_habits, ObjectID p_id, const TouchRecords::ShapePair &p_pair);
	static bool _clear(TouchRecords &p_records);
	static void _follow(TouchRecords &p_records, ObjectID p_id, bool p_enters);
	bool _settle(TouchRecords &p_records, const Habits &p_habits);

public:
	OverlapMonitor(Object *p_node, const Habits &p_body_habits, const Habits &p_area_habits) :
			bodies(p_node, TouchRecords::BODIES), areas(p_node, TouchRecords::AREAS), body_habits(p_body_habits),
			area_habits(p_area_habits) {}

	bool is_locked() const { return lock_count > 0; }

	// The server's reports: a pair of shapes began or ceased to overlap.
	void report_body(bool p_begins, ObjectID p_id, int p_other_shape, int p_own_shape) {
		_report(bodies, body_habits, p_begins, p_id, { p_other_shape, p_own_shape });
	}
	void report_area(bool p_begins, ObjectID p_id, int p_other_shape, int p_own_shape) {
		_report(areas, area_habits, p_begins, p_id, { p_other_shape, p_own_shape });
	}
	void follow_body(ObjectID p_id, bool p_enters) { _follow(bodies, p_id, p_enters); }
	void follow_area(ObjectID p_id, bool p_enters) { _follow(areas, p_id, p_enters); }
	// The node's internal physics process, which runs while somebody is unsettled.
	void settle();

	// Tells that everything has gone.
	void clear();

	Array get_bodies() const { return bodies.get_objects(); }
	Array get_areas() const { return areas.get_objects(); }
	// Whether it is inside, and in the tree.
	bool has_body(const Object *p_body) const;
	bool has_area(const Object *p_area) const;
};
