// The glyphs of one font file at one size and resolution. They are drawn when they are first asked for, and kept in square textures.
//
// On a stretched canvas glyphs are drawn larger by `global_oversampling`, so that they stay sharp; whatever is told here is in the
// canvas's own pixels.
//
// Any thread may measure and draw. A glyph that is there is found without a lock.
#pragma once

#include "core/base/scoped_ptr.h"
#include "scene/fonts/dynamic_font_data.h"
#include "scene/fonts/font_face.h"
#include "scene/fonts/glyph_atlas.h"
#include "scene/textures/texture.h"

#include <atomic>

class DynamicFontAtSize : public Reference {
	OBJECT_CLASS(DynamicFontAtSize, Reference);

public:
	struct Glyph {
		// Empty for what leaves no mark.
		RID texture;
		// In the texture.
		Rect2 atlas_rect;
		// From the pen on the baseline.
		Rect2 rect;
		float advance = 0;
		// Whether the picture brings its own colours.
		bool has_color = false;
	};

private:
	struct Character {
		enum State : uint8_t {
			UNKNOWN,
			MISSING,
			FOUND,
		};
		std::atomic<State> state = UNKNOWN;
		// Written before the state says that it is there.
		Glyph glyph;
	};
	static constexpr int PAGE_LENGTH = 64;
	struct Page {
		Character characters[PAGE_LENGTH];
	};

	struct CharTexture {
		GlyphAtlas places;
		Ref<ImageTexture> texture;
	};

	const Ref<DynamicFontData> font_data;
	const DynamicFontData::CacheID cache_id;
	ScopedPtr<FontFace> face;
	// By character; made as they are needed.
	std::atomic<Page *> pages[0x10000 / PAGE_LENGTH] = {};
	LocalVector<CharTexture> textures;
	float ascent = 1;
	float descent = 1;
	bool valid = false;
	// Set after all of the above.
	std::atomic<bool> is_loaded = false;
	// Held while the file is opened and while a glyph is drawn.
	Mutex glyph_mutex;

	Error _open_face();
	// Opens the file at the first call.
	bool _is_usable();
	const Character &_cache_char(CharType p_char);
	void _draw_character(CharType p_char, Character &r_character);
	void _store_image(const Ref<Image> &p_image, Glyph &r_glyph);
	// What the font lacks is taken from the first of the others that has it.
	const Glyph &_get_glyph(CharType p_char, const Vector<Ref<DynamicFontAtSize>> &p_fallbacks);

public:
	// Of all fonts. `DynamicFont::apply_oversampling` carries a change out.
	static inline std::atomic<float> global_oversampling = 1;

	DynamicFontAtSize(DynamicFontData *p_data, const DynamicFontData::CacheID &p_id) : font_data(p_data), cache_id(p_id) {}
	~DynamicFontAtSize() override;

	// Without it the file is opened when the first character is needed.
	Error _load();
	// Known once the file is open.
	float get_ascent() const { return ascent; }
	float get_descent() const { return descent; }
	String get_available_chars();

	// The same for another resolution. A font that can't be opened stays as it is.
	Ref<DynamicFontAtSize> get_oversampled(float p_oversampling);

	// Only what the font has itself and has drawn before; null for all else.
	const Glyph *find_glyph(CharType p_char) const {
		const Page *page = pages[p_char / PAGE_LENGTH].load(std::memory_order_acquire);
		const Character *character = page ? &page->characters[p_char % PAGE_LENGTH] : nullptr;
		return character && character->state.load(std::memory_order_acquire) == Character::FOUND ? &character->glyph : nullptr;
	}
	static void draw_glyph(const RID &p_canvas_item, const Point2 &p_position, const Glyph &p_glyph, const Color &p_modulate);
	// How far the next character is, and the height of a line.
	Size2 get_char_size(CharType p_char, const Vector<Ref<DynamicFontAtSize>> &p_fallbacks);
	// Returns how far the next character is.
	float draw_char(const RID &p_canvas_item, const Point2 &p_position, CharType p_char, const Color &p_modulate,
			const Vector<Ref<DynamicFontAtSize>> &p_fallbacks);
};
