// What scripts know as `Marshalls`: values, bytes and text as base64 and back. There is one, which the core makes; its calls keep no
// state and may run on any thread.
#pragma once

#include "core/object/object.h"

class _Marshalls : public Object {
	OBJECT_CLASS(_Marshalls, Object);

protected:
	static void _bind_methods();

public:
	String variant_to_base64(const Variant &p_variant, bool p_full_objects = false);
	Variant base64_to_variant(const String &p_base64_str, bool p_allow_objects = false);
	String raw_to_base64(const PoolByteArray &p_array);
	PoolByteArray base64_to_raw(const String &p_base64_str);
	String utf8_to_base64(const String &p_utf8_str);
	String base64_to_utf8(const String &p_base64_str);
};
