// A path through a node tree, with an optional path of property names behind it: "/root/Level/Hero:position:x". A value that
// shares its data with its copies; the empty path has none. Copies may live on different threads.
#pragma once

#include "core/containers/vector.h"
#include "core/text/string_name.h"

class NodePath {
	struct Data;
	Data *_data = nullptr;

	void _ref(const NodePath &p_path);
	void _unref();
	// Data of this path's own with other names and the same subnames: what other paths share never changes.
	void _replace_names(Vector<StringName> p_names);

public:
	NodePath() = default;
	NodePath(const String &p_path);
	NodePath(const char *p_path) : NodePath(String(p_path)) {}
	NodePath(const Vector<StringName> &p_path, bool p_absolute);
	NodePath(const Vector<StringName> &p_path, const Vector<StringName> &p_subpath, bool p_absolute);
	NodePath(const NodePath &p_path) { _ref(p_path); }
	NodePath(NodePath &&p_path) noexcept : _data(std::exchange(p_path._data, nullptr)) {}
	~NodePath() { _unref(); }
	NodePath &operator=(const NodePath &p_path);
	NodePath &operator=(NodePath &&p_path) noexcept {
		SWAP(_data, p_path._data);
		return *this;
	}

	bool is_empty() const { return _data == nullptr; }
	bool is_absolute() const;
	int get_name_count() const;
	StringName get_name(int p_idx) const;
	int get_subname_count() const;
	StringName get_subname(int p_idx) const;
	Vector<StringName> get_names() const;
	Vector<StringName> get_subnames() const;
	// The subnames joined by ":".
	StringName get_concatenated_subnames() const;
	// Everything as property names: "a/b:c" becomes ":a/b:c".
	NodePath get_as_property_path() const;

	NodePath rel_path_to(const NodePath &p_np) const;
	NodePath hvk_abs_path_from(const NodePath &p_np) const;
	NodePath simplified() const;
	void simplify();
	void prepend_dot();

	operator String() const;
	uint32_t hash() const;
	bool operator==(const NodePath &p_path) const;
};
