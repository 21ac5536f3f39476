/*
 * Hands out one `DynamicFontAtSize` per `CacheID` and provides the bytes they open. The table
 * holds plain pointers, so it keeps no size alive; the sizes hold the data and take themselves out
 * through `_forget_size` when they die. Both sides use `mutex`, so an object found in the table
 * can't be freed during the lookup.
 */
#include "scene/fonts/dynamic_font_data.h"

#include "core/object/class_db.h"
#include "scene/fonts/dynamic_font.h"
#include "scene/fonts/dynamic_font_at_size.h"

void DynamicFontData::set_font_bytes(const uint8_t *p_bytes, int p_size) {
	font_bytes = p_bytes;
	font_bytes_size = p_size;
}

// Bytes given by `set_font_bytes` win over the path. After a failed read `font_bytes` is still
// null, so the next size that opens tries again.
Error DynamicFontData::_load_bytes() {
	const MutexLock lock(mutex);
	if (!font_bytes && !font_path.empty()) {
		shared_bytes = DynamicFont::hvk_register_shared_font_data(font_path);
		FAIL_IF_V(shared_bytes.empty(), ERR_CANT_OPEN, "Cannot open font file '" + font_path + "'.");
		set_font_bytes(shared_bytes.ptr(), shared_bytes.size());
	}
	FAIL_IF_V(!font_bytes, ERR_UNCONFIGURED, "DynamicFont uninitialized.");
	return OK;
}

Ref<DynamicFontAtSize> DynamicFontData::_get_font_at_size(const CacheID &p_id) {
	const MutexLock lock(mutex);
	// Size 16 with an outline of 2 has 0x20010 in the lower half of its key; the upper half is the
	// oversampling, bit for bit.
	if (DynamicFontAtSize *const *known = sized_fonts.getptr(p_id.get_key())) {
		// Empty when another thread is just dropping its last handle.
		if (const Ref<DynamicFontAtSize> font(*known); font.is_valid()) {
			return font;
		}
	}
	const Ref<DynamicFontAtSize> font(memnew(DynamicFontAtSize(this, p_id)));
	sized_fonts[p_id.get_key()] = font.ptr();
	return font;
}

void DynamicFontData::_forget_size(const CacheID &p_id, const DynamicFontAtSize *p_font) {
	const MutexLock lock(mutex);
	// A dying font may already have been replaced under the same key; without comparing pointers
	// it would erase its successor.
	if (DynamicFontAtSize *const *known = sized_fonts.getptr(p_id.get_key()); known && *known == p_font) {
		sized_fonts.erase(p_id.get_key());
	}
}

void DynamicFontData::_bind_methods() {
	ClassDB::bind_method({ "set_antialiased", "antialiased" }, &DynamicFontData::set_antialiased);
	ClassDB::bind_method({ "is_antialiased" }, &DynamicFontData::is_antialiased);
	ClassDB::bind_method({ "set_font_path", "path" }, &DynamicFontData::set_font_path);
	ClassDB::bind_method({ "get_font_path" }, &DynamicFontData::get_font_path);
	ClassDB::bind_method({ "set_hinting", "mode" }, &DynamicFontData::set_hinting);
	ClassDB::bind_method({ "get_hinting" }, &DynamicFontData::get_hinting);

	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "antialiased"), "set_antialiased", "is_antialiased");
	// The names must stand in the order of `Hinting`, as their position is the value.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "hinting", PROPERTY_HINT_ENUM, "None,Light,Normal"), "set_hinting", "get_hinting");
	BIND_ENUM_CONSTANT(HINTING_NONE);
	BIND_ENUM_CONSTANT(HINTING_LIGHT);
	BIND_ENUM_CONSTANT(HINTING_NORMAL);
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "font_path", PROPERTY_HINT_FILE, "*.ttf,*.otf"), "set_font_path", "get_font_path");
}
