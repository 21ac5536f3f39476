// What a custom mouse cursor was made of, so that whoever asks for the same one again gets it without making it anew.
//
// Hears when the texture, or the one that it shows a part of, gets another picture; that may happen on any thread.
#pragma once

#include "core/object/core_string_names.h"
#include "core/object/resource.h"

#include <atomic>

class CursorSource : public Reference {
	const Ref<Resource> texture;
	const Vector2 hotspot;
	std::atomic<bool> is_changed = false;

public:
	CursorSource(const Ref<Resource> &p_texture, const Vector2 &p_hotspot) : texture(p_texture), hotspot(p_hotspot) {
		Object *const textures[] = { texture.ptr(), texture->get("atlas") };
		for (Object *watched : textures) {
			if (watched) {
				watched->connect(CoreNames::get_singleton()->changed, this, "texture_changed");
			}
		}
	}

	bool matches(const Ref<Resource> &p_texture, const Vector2 &p_hotspot) const {
		return texture == p_texture && hotspot == p_hotspot && !is_changed;
	}
	Variant call(const StringName &p_method, const Variant **p_args, int p_argcount, Variant::CallError &r_error) override {
		is_changed = true;
		r_error.error = Variant::CallError::CALL_OK;
		return Variant();
	}
};
