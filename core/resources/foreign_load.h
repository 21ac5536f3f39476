// Saved games, settings and formulas may come from anybody, and so may the files that they name. While a restriction exists, what this
// thread makes of them brings no scripts of its own and takes nobody's path: files from outside of the project that try, and those that
// refer to such files, are refused as a whole with ERR_UNAUTHORIZED. What a delivered game has beside its packs is outside, too.
//
//	const ForeignLoad restriction(true);
//	resource = ResourceLoader::load(path_in_saved_game);
//
// What the game has loaded already is given all the same, so that modifications in "user://" go on. The project's own files and scripts may
// name anything, also when somebody else's text has named them: for them `ResourceLoader` and the functions of scripts lift the
// restriction.
#pragma once

class Object;
class StringName;
class Variant;

class ForeignLoad {
	static inline constinit thread_local bool _is_restricted = false;
	const bool outer = _is_restricted;

public:
	explicit ForeignLoad(bool p_is_restricted) { _is_restricted = p_is_restricted; }
	~ForeignLoad() { _is_restricted = outer; }
	ForeignLoad(const ForeignLoad &) = delete;
	ForeignLoad &operator=(const ForeignLoad &) = delete;

	static bool is_restricted() { return _is_restricted; }
	// Whether an object of this class may be made now. Scripts run code; of the other classes that are neither nodes nor references there
	// is mostly one object, on which the setters of a second one act.
	static bool may_make(const StringName &p_class);
	// For what a text or file says of its objects: none of them takes the path of another resource.
	static void set_property(Object *p_object, const StringName &p_name, const Variant &p_value);
};
