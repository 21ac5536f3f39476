// Names that the core compares against all the time, interned once. Made right after `StringName::setup` and released before
// `StringName::cleanup`:
//
//	if (p_name == CoreNames::get_singleton()->script) ...
#pragma once

#include "core/text/string_name.h"

// Holds one `StringName` per field, and the field initializers fill them all through `_name` while
// `create` constructs the only instance. No name exists before that or after `release`, and
// `get_singleton` returns null then, so code that runs outside this span must not reach for a
// field. The fields are const, so reading them needs no lock as long as the instance lives.
class CoreNames {
	static CoreNames *singleton;

	static StringName _name(const char *p_name) { return StringName::create_static(p_name); }

public:
	static CoreNames *get_singleton() { return singleton; }
	static void create();
	static void release();

	const StringName free = _name("free");
	const StringName changed = _name("changed");
	// Field and text differ here, as they do for `pdcdata` and `getvar` below: this one equals
	// `__meta__`, not `meta`. The other fields are spelled like their text.
	const StringName meta = _name("__meta__");
	const StringName script = _name("script");
	const StringName script_changed = _name("script_changed");
	const StringName pdcdata = _name("___pdcdata");
	const StringName getvar = _name("__getvar");
	const StringName _iter_init = _name("_iter_init");
	const StringName _iter_next = _name("_iter_next");
	const StringName _iter_get = _name("_iter_get");
	const StringName get_rid = _name("get_rid");
	const StringName _to_string = _name("_to_string");
	const StringName _custom_features = _name("_custom_features");

	// Members of the built-in values.
	const StringName x = _name("x");
	const StringName y = _name("y");
	const StringName z = _name("z");
	const StringName w = _name("w");
	const StringName r = _name("r");
	const StringName g = _name("g");
	const StringName b = _name("b");
	const StringName a = _name("a");
	const StringName position = _name("position");
	const StringName size = _name("size");
	const StringName end = _name("end");
	const StringName basis = _name("basis");
	const StringName origin = _name("origin");
	const StringName normal = _name("normal");
	const StringName d = _name("d");
	const StringName h = _name("h");
	const StringName s = _name("s");
	const StringName v = _name("v");
	const StringName r8 = _name("r8");
	const StringName g8 = _name("g8");
	const StringName b8 = _name("b8");
	const StringName a8 = _name("a8");
};
