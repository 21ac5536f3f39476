// A font whose glyphs are rectangles of textures, with distances for pairs of characters. What it lacks is taken from its fallback.
//
// It comes from a text file in the BMFont format, is saved as a resource, or is filled character by character. A page is the number of
// one of its textures.
#pragma once

#include "core/resources/resource_loader.h"
#include "scene/fonts/font.h"
#include "scene/textures/texture.h"

class BitmapFont : public Font {
	OBJECT_CLASS(BitmapFont, Font);
	RESOURCE_EXTENSION("font");

	struct Character {
		// -1 for what leaves no mark.
		int texture_idx = -1;
		// In the texture.
		Rect2 rect;
		// From the pen, and from the top of the line.
		Vector2 align;
		float advance = 0;
	};

	// Ordered by the second character, then by the first.
	struct KerningPairKey {
		uint32_t char_a;
		uint32_t char_b;
		bool operator<(const KerningPairKey &p_key) const { return char_b == p_key.char_b ? char_a < p_key.char_a : char_b < p_key.char_b; }
	};

	Vector<Ref<Texture>> textures;
	HashMap<CharType, Character> characters;
	// By how much the second character moves closer.
	Map<KerningPairKey, int> kerning_pairs;
	float height = 1;
	float ascent = 0;
	bool distance_field = false;
	// Chains of them never lead back to this font.
	Ref<BitmapFont> fallback;
	// Of any kind, for what the font lacks when it has no fallback. It isn't saved.
	Ref<Font> substitute;

	// How tables are saved: numbers, nine for a character and three for a pair.
	void _set_chars(const PoolIntArray &p_chars);
	PoolIntArray _get_chars() const;
	void _set_kernings(const PoolIntArray &p_kernings);
	PoolIntArray _get_kernings() const;
	void _set_textures(const Array &p_textures);
	Array _get_textures() const;

	const Font *_get_next_font() const { return fallback.is_valid() ? fallback.ptr() : substitute.ptr(); }
	float _get_advance(const Character &p_character, CharType p_char, CharType p_next) const;

protected:
	static void _bind_methods();

public:
	// Begins anew with what the file says. What can't be used is left out.
	Error create_from_fnt(const String &p_path);
	// The fallback stays.
	void clear();

	void set_height(float p_height) { height = p_height; }
	void set_ascent(float p_ascent) { ascent = p_ascent; }
	// 0 removes a pair that is there.
	void add_kerning_pair(CharType p_a, CharType p_b, int p_kerning);
	int get_kerning_pair(CharType p_a, CharType p_b) const;
	void add_texture(const Ref<Texture> &p_texture);
	int get_texture_count() const { return textures.size(); }
	Ref<Texture> get_texture(int p_idx) const;
	// `p_align` moves the glyph from the pen and from the top of the line. A negative advance stands for the width.
	void add_char(CharType p_char, int p_texture_idx, const Rect2 &p_rect, const Vector2 &p_align = Vector2(), float p_advance = -1);
	void set_distance_field_hint(bool p_enable);
	void set_fallback(const Ref<BitmapFont> &p_fallback);
	Ref<BitmapFont> get_fallback() const { return fallback; }
	void set_substitute(const Ref<Font> &p_substitute) { substitute = p_substitute; }

	float get_height() const override { return height; }
	float get_ascent() const override { return ascent; }
	float get_descent() const override { return height - ascent; }
	Size2 get_char_size(CharType p_char, CharType p_next = 0) const override;
	bool is_distance_field_hint() const override { return distance_field; }
	float draw_char(const RID &p_canvas_item, const Vector2 &p_position, CharType p_char, CharType p_next = 0,
			const Color &p_modulate = Color(1, 1, 1), bool p_outline = false) const override;
};

class ResourceFormatLoaderBMFont : public ResourceFormatLoader {
	OBJECT_CLASS(ResourceFormatLoaderBMFont, ResourceFormatLoader);

public:
	Ref<Resource> load(const String &p_path, const String &p_original_path = "", Error *r_error = nullptr) override;
	void get_recognized_extensions(List<String> *p_extensions) const override { p_extensions->push_back("fnt"); }
	bool handles_type(const String &p_type) const override { return p_type == "BitmapFont"; }
	String get_resource_type(const String &p_path) const override;
};
