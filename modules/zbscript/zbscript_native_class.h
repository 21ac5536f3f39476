// Stands for an engine class in scripts: `Node.new()`.
#pragma once

#include "core/object/reference.h"

class ZBScriptNativeClass : public Reference {
	OBJECT_CLASS(ZBScriptNativeClass, Reference);

	StringName name;

protected:
	// Returns false and leaves r_ret untouched when the class has no integer constant of that
	// name.
	bool _get(const StringName &p_name, Variant &r_ret) const;
	static void _bind_methods();

public:
	// The name is the key for ClassDB.
	explicit ZBScriptNativeClass(const StringName &p_name);
	const StringName &get_name() const { return name; }
	Variant _new();
};
