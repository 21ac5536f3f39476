// Regular expressions over text, compiled and matched by PCRE2. Offsets count characters; a group that took no part in a match
// has the offsets -1.
//
//	RegEx expression("(?<day>\\d+)\\.(?<month>\\d+)\\.");
//	if (Ref<RegExMatch> match = expression.search(text); match.is_valid()) ... match->get_string("day")
//
// One `RegEx` may search on several threads at once while nobody compiles it.
#pragma once

#include "core/containers/map.h"
#include "core/object/reference.h"

// What a successful search found; never changes afterwards.
class RegExMatch : public Reference {
	OBJECT_CLASS(RegExMatch, Reference);

	friend class RegEx;

	struct Range {
		int start = -1;
		int end = -1;
	};

	String subject;
	// Group 0 is the whole match.
	Vector<Range> data;
	Map<String, int> names;

	// Null for a group that there is not.
	const Range *_find(const Variant &p_name) const;
	String _get_text(const Range &p_range) const;

protected:
	static void _bind_methods();

public:
	String get_subject() const { return subject; }
	int get_group_count() const { return MAX(data.size() - 1, 0); }
	Dictionary get_names() const;
	Array get_strings() const;
	// Groups go by number or name.
	String get_string(const Variant &p_name) const;
	int get_start(const Variant &p_name) const;
	int get_end(const Variant &p_name) const;
};

class RegEx : public Reference {
	OBJECT_CLASS(RegEx, Reference);

	// The library's own types are known in the source file only.
	void *general_ctx;
	void *code = nullptr;
	String pattern;

	template <typename Visit>
	void _visit_names(Visit p_visit) const;

protected:
	static void _bind_methods();

public:
	RegEx();
	explicit RegEx(const String &p_pattern);
	~RegEx() override;

	Error compile(const String &p_pattern);
	void clear();
	bool is_valid() const { return code != nullptr; }
	String get_pattern() const { return pattern; }
	int get_group_count() const;
	Array get_names() const;

	// The text ends for the search at `p_end`, unless that is negative. Null when nothing matches.
	Ref<RegExMatch> search(const String &p_subject, int p_offset = 0, int p_end = -1) const;
	// Stops at a match that ends where the one before it did.
	Array search_all(const String &p_subject, int p_offset = 0, int p_end = -1) const;
	// "$1" and "$name" stand for groups. Empty when the replacement is at fault.
	String sub(const String &p_subject, const String &p_replacement, bool p_all = false, int p_offset = 0, int p_end = -1) const;
};
