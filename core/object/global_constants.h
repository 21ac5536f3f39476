// The integer constants that scripts use without naming a class, in an order that never changes: saved resources refer to a
// constant by its index.
#pragma once

class GlobalConstants {
public:
	static int get_global_constant_count();
	// Null and 0, after a report, for an index out of range.
	static const char *get_global_constant_name(int p_index);
	static int get_global_constant_value(int p_index);
};
