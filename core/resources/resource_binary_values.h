// Writes values the way binary resources hold them. Whoever derives from it decides how resources are named.
#pragma once

#include "core/object/resource.h"
#include "core/resources/resource_binary_streams.h"

class BinaryValueWriter {
protected:
	BinaryOutput out;
	// Some value was nested more deeply than can be read again.
	bool too_deep = false;

	virtual void write_object(const Ref<Resource> &p_resource) = 0;
	// In place, unless there is a table of names.
	virtual void write_name(const StringName &p_name);
	void write_value(const Variant &p_value);

	~BinaryValueWriter() = default;
};
