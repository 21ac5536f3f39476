#pragma once

#include "core/object/class_db.h"
#include "scene/tree/node.h"

// Counts signals.
class SignalCounter : public Node {
	OBJECT_CLASS(SignalCounter, Node);

protected:
	static void _bind_methods() { ClassDB::bind_method({ "count" }, &SignalCounter::count_one); }

public:
	int count = 0;

	// Tests make some of them without `memnew`.
	SignalCounter() { initialize_class(); }
	void count_one() { ++count; }
	int take() { return std::exchange(count, 0); }
};
