// Text of font files at any size, with an outline if wanted. What the font's own file lacks is taken from its fallbacks; lines are as
// high as the font itself says.
//
// Fonts of the same file and size share their glyphs: spacing and colours cost nothing. A new resolution of the canvas reaches all
// fonts through `apply_oversampling`.
//
// One thread may change a font while others measure and draw with it, or copy it.
#pragma once

#include "core/base/spin_lock.h"
#include "core/containers/self_list.h"
#include "core/resources/resource_loader.h"
#include "scene/fonts/dynamic_font_at_size.h"
#include "scene/fonts/font.h"

class DynamicFont : public Font {
	OBJECT_CLASS(DynamicFont, Font);

public:
	// Additional pixels: above and below a line, after each character, and after each blank on top of that.
	enum SpacingType : int {
		SPACING_TOP,
		SPACING_BOTTOM,
		SPACING_CHAR,
		SPACING_SPACE,
	};

private:
	// Every font, for `apply_oversampling`. Fonts come and go on any thread.
	static SelfList<DynamicFont>::List *font_list;
	static Mutex font_list_mutex;
	SelfList<DynamicFont> font_list_entry{ this };

	// These three are replaced, never changed: whoever holds one may go on with it.
	Ref<DynamicFontData> font_data;
	Vector<Ref<DynamicFontData>> fallbacks;
	// What the font has opened; null without font data.
	struct Glyphs;
	Ref<Glyphs> glyphs;
	// Held to replace one of them, and by other threads also to look at them.
	SpinLock glyphs_lock;
	// Glyphs and outlines differ in the outline's width.
	DynamicFontData::CacheID cache_id{ .size = 16 };
	DynamicFontData::CacheID outline_id{ .size = 16 };
	// By `SpacingType`.
	int spacing[4] = {};
	Color outline_color = Color(1, 1, 1);

	template <typename T>
	T _hold(const T &p_member) const {
		const MutexLock lock(glyphs_lock);
		return p_member;
	}
	// The old value goes when the lock is free again.
	template <typename T>
	void _replace(T &r_member, T p_value) {
		const MutexLock lock(glyphs_lock);
		SWAP(r_member, p_value);
	}
	// A copy of what the font itself has drawn before, with the advance of its character. That is quicker than to hold all.
	bool _copy_glyph(CharType p_char, bool p_outline, DynamicFontAtSize::Glyph &r_glyph) const;
	void _open_glyphs();
	void _renew_glyphs();
	void _reload_cache();
	float _get_spacing_after(CharType p_char) const { return float(spacing[SPACING_CHAR] + (p_char == ' ' ? spacing[SPACING_SPACE] : 0)); }
	// The last character keeps no distance, except for a blank.
	float _get_spacing_between(CharType p_char, CharType p_next) const {
		return p_next != 0 || p_char == ' ' ? _get_spacing_after(p_char) : 0;
	}

protected:
	static void _bind_methods();
	// Fallbacks are properties: "fallback/0". The one after the last adds another.
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

public:
	DynamicFont();
	~DynamicFont() override;

	// Without data there are no fallbacks either.
	void set_font_data(const Ref<DynamicFontData> &p_data);
	Ref<DynamicFontData> get_font_data() const { return _hold(font_data); }
	void set_size(int p_size);
	int get_size() const { return cache_id.size; }
	// In pixels, 0 to 255.
	void set_outline_size(int p_size);
	int get_outline_size() const { return outline_id.outline_size; }
	void set_outline_color(const Color &p_color);
	Color get_outline_color() const { return outline_color; }
	void set_use_mipmaps(bool p_enable);
	bool get_use_mipmaps() const { return cache_id.use_mipmaps; }
	void set_use_filter(bool p_enable);
	bool get_use_filter() const { return cache_id.use_filter; }
	void set_spacing(int p_type, int p_value);
	int get_spacing(int p_type) const;

	void add_fallback(const Ref<DynamicFontData> &p_data);
	void set_fallback(int p_idx, const Ref<DynamicFontData> &p_data);
	Ref<DynamicFontData> get_fallback(int p_idx) const;
	void remove_fallback(int p_idx);
	int get_fallback_count() const { return _hold(fallbacks).size(); }

	// Each once, those of the fallbacks last.
	String get_available_chars() const;

	float get_height() const override;
	float get_ascent() const override;
	float get_descent() const override;
	Size2 get_char_size(CharType p_char, CharType p_next = 0) const override;
	Size2 get_string_size(const String &p_string) const override;
	bool is_distance_field_hint() const override { return false; }
	bool has_outline() const override { return outline_id.outline_size > 0; }
	float draw_char(const RID &p_canvas_item, const Vector2 &p_position, CharType p_char, CharType p_next = 0,
			const Color &p_modulate = Color(1, 1, 1), bool p_outline = false) const override;

	// When the scene's types come and go.
	static void create_font_list();
	static void destroy_font_list();
	// Has all fonts draw their glyphs anew after a change of `DynamicFontAtSize::global_oversampling`.
	static void apply_oversampling();

	// The bytes of a font file, read once for all that name the same path; empty after a report. Any thread.
	static Vector<uint8_t> hvk_register_shared_font_data(const String &p_path);
	// Files in use stay until the last font drops them.
	static void hvk_clear_shared_font_data();
};

class ResourceFormatLoaderDynamicFont : public ResourceFormatLoader {
	OBJECT_CLASS(ResourceFormatLoaderDynamicFont, ResourceFormatLoader);

public:
	// The file is opened when somebody uses the font.
	Ref<Resource> load(const String &p_path, const String &p_original_path = "", Error *r_error = nullptr) override;
	void get_recognized_extensions(List<String> *p_extensions) const override;
	bool handles_type(const String &p_type) const override { return p_type == "DynamicFontData"; }
	String get_resource_type(const String &p_path) const override;
};
