/*
 * Opens a font at one size, draws a character into a texture when it is first needed, and
 * afterwards measures and draws from the kept record. Measuring and drawing pass through
 * `_is_usable`, which opens the face; `_cache_char` relies on that. A known character is read
 * through atomics without a lock, while new ones are made under `glyph_mutex` and published after
 * their data is written. Records keep their address until the object dies, so references to them
 * can be handed out.
 */
#include "scene/fonts/dynamic_font_at_size.h"

#include "core/base/patient_lock.h"

// Of textures; glyphs have at least one free pixel on each side.
static constexpr int MAX_SIDE = 4096;
static_assert(FontFace::MAX_GLYPH_SIDE == MAX_SIDE - 2);

// Shown for what no font has.
static constexpr CharType REPLACEMENT = 0xFFFD;

// The font data holds just a plain pointer to this object, which has to leave its table before the
// memory goes.
DynamicFontAtSize::~DynamicFontAtSize() {
	for (const std::atomic<Page *> &page : pages) {
		memdelete(page.load());
	}
	if (font_data.is_valid()) {
		font_data->_forget_size(cache_id, this);
	}
}

Error DynamicFontAtSize::_open_face() {
	FAIL_IF_V(font_data.is_null(), ERR_UNCONFIGURED);
	if (const Error err = font_data->_load_bytes()) {
		return err;
	}
	face.reset(memnew(FontFace));
	// Size 16 at an oversampling of 2 opens the face at 32; with a face scale of 1, an ascent of
	// 30 there becomes 15 canvas pixels.
	const Error err = face->open(font_data->font_bytes, font_data->font_bytes_size, cache_id.size * cache_id.oversampling);
	if (err == OK) {
		ascent = face->get_ascent() * face->get_scale() / cache_id.oversampling;
		descent = face->get_descent() * face->get_scale() / cache_id.oversampling;
	}
	return err;
}

Error DynamicFontAtSize::_load() {
	const PatientLock lock(glyph_mutex);
	if (is_loaded) {
		return valid ? OK : FAILED;
	}
	const Error err = _open_face();
	valid = err == OK;
	// Set after a failure too, so opening is tried once and later calls get `FAILED`, whatever the
	// first error was. The release store lets threads that read the flag with acquire see the
	// face, its measures and `valid`.
	is_loaded.store(true, std::memory_order_release);
	return err;
}

bool DynamicFontAtSize::_is_usable() {
	if (unlikely(!is_loaded.load(std::memory_order_acquire))) {
		_load();
	}
	return valid;
}

Ref<DynamicFontAtSize> DynamicFontAtSize::get_oversampled(float p_oversampling) {
	if (is_loaded.load(std::memory_order_acquire) && !valid) {
		return Ref<DynamicFontAtSize>(this);
	}
	DynamicFontData::CacheID id = cache_id;
	id.oversampling = p_oversampling;
	return font_data->_get_font_at_size(id);
}

String DynamicFontAtSize::get_available_chars() {
	if (!_is_usable()) {
		return String();
	}
	// Other threads may be drawing with the same face, which they do under this lock.
	const PatientLock lock(glyph_mutex);
	return face->get_available_chars();
}

// Character 65 is entry 1 of page 1. The face must be open already, as an unknown character is
// drawn at once.
const DynamicFontAtSize::Character &DynamicFontAtSize::_cache_char(CharType p_char) {
	std::atomic<Page *> &slot = pages[p_char / PAGE_LENGTH];
	Page *page = slot.load(std::memory_order_acquire);
	if (likely(page && page->characters[p_char % PAGE_LENGTH].state.load(std::memory_order_acquire) != Character::UNKNOWN)) {
		return page->characters[p_char % PAGE_LENGTH];
	}
	const PatientLock lock(glyph_mutex);
	// Page and state are looked at again: another thread may have filled them while this one
	// waited for the lock.
	page = slot;
	if (!page) {
		page = memnew(Page);
		slot.store(page, std::memory_order_release);
	}
	Character &character = page->characters[p_char % PAGE_LENGTH];
	if (character.state == Character::UNKNOWN) {
		_draw_character(p_char, character);
	}
	return character;
}

void DynamicFontAtSize::_draw_character(CharType p_char, Character &r_character) {
	FontFace::GlyphStyle style;
	style.stroke = cache_id.outline_size * cache_id.oversampling;
	static_assert(int(DynamicFontData::HINTING_NORMAL) == int(FontFace::GlyphStyle::HINTING_NORMAL));
	style.hinting = FontFace::GlyphStyle::Hinting(font_data->hinting);
	style.antialiased = font_data->antialiased;
	style.force_autohint = font_data->force_autohint;
	FontFace::Glyph glyph;
	const bool is_found = face->draw_glyph(p_char, style, glyph);
	// A blank is found but has no picture: it gets an advance and no texture. A missing character
	// is remembered as well, so the face is not asked again.
	if (is_found) {
		const float scale = face->get_scale() / cache_id.oversampling;
		r_character.glyph.advance = glyph.advance * scale;
		if (glyph.image.is_valid()) {
			// A stretched canvas often puts a character right between two pixels, where a row of it would get lost.
			const float nudge = cache_id.oversampling == 1 ? 0 : 1 / (64 * cache_id.oversampling);
			r_character.glyph.rect = Rect2(Vector2(glyph.offset) * scale + Vector2(nudge, nudge), glyph.image->get_size() * scale);
			r_character.glyph.has_color = face->has_color();
			_store_image(glyph.image, r_character.glyph);
		}
	}
	// From here on others read the record.
	r_character.state.store(is_found ? Character::FOUND : Character::MISSING, std::memory_order_release);
}

// The margin is an eighth of the em with mipmaps, 2 pixels for 16, and 1 without. Its upper limit
// leaves room for the largest glyph: 4094 pixels and 1 on each side make 4096.
void DynamicFontAtSize::_store_image(const Ref<Image> &p_image, Glyph &r_glyph) {
	const Size2i size(p_image->get_width(), p_image->get_height());
	const float pixels_per_em = cache_id.size * cache_id.oversampling;
	// In mipmaps neighbours come closer: as long as one can read the letters, they must not touch.
	const int margin = cache_id.use_mipmaps ? CLAMP(int(pixels_per_em / 8), 1, (MAX_SIDE - MAX(size.x, size.y)) / 2) : 1;
	const Size2i size_with_margin = size + Size2i(margin, margin) * 2;
	Ref<ImageTexture> texture;
	Point2i position;
	for (CharTexture &other : textures) {
		// The format comes first, so that no room is asked for in a texture that can't take the
		// picture.
		if (other.texture->get_format() == p_image->get_format() && other.places.place(size_with_margin, position)) {
			texture = other.texture;
			break;
		}
	}
	if (texture.is_null()) {
		// Room for some sixty characters.
		const float wanted = MAX(pixels_per_em * 8, 256.0f);
		// An em of 40 pixels wants 320 and gets 512; one of 600 wants 4800 and is held to 4096.
		const int side =
				int(MIN(next_power_of_2(MAX(uint32_t(wanted), uint32_t(MAX(size_with_margin.x, size_with_margin.y)))), uint32_t(MAX_SIDE)));
		const Ref<Image> image(memnew(Image(side, side, false, p_image->get_format())));
		// Transparent, yet white: a filter mixes these pixels into the edges of glyphs, where
		// black would leave a dark rim.
		image->fill(Color(1, 1, 1, 0));
		texture.instance();
		const uint32_t flags = cache_id.use_filter ? Texture::FLAG_FILTER : 0;
		// A video surface takes parts at any time, but has no mipmaps.
		texture->create_from_image(image, Texture::FLAG_VIDEO_SURFACE | flags);
		if (cache_id.use_mipmaps) {
			texture->set_flags(Texture::FLAG_MIPMAPS | flags);
		}
		textures.push_back({ GlyphAtlas(side), texture });
		// The new side is at least as long as the glyph with its margins, so the first place is
		// there.
		textures[textures.size() - 1].places.place(size_with_margin, position);
	}
	// From the corner of the reserved place to that of the picture; `atlas_rect` leaves the margin
	// out.
	position = position + Point2i(margin, margin);
	if (VisualServer *server = VisualServer::get_singleton()) {
		server->texture_set_data_partial(texture->get_rid(), p_image, 0, 0, size.x, size.y, position.x, position.y, 0);
	}
	r_glyph.texture = texture->get_rid();
	r_glyph.atlas_rect = Rect2(position, size);
}

// The glyph may belong to a fallback, so the caller has to keep `p_fallbacks` while using it. Each
// lock is released before the next font is asked, so two fonts can be each other's fallbacks
// without a deadlock. If the replacement is missing too, its record is empty, with an advance of
// 0.
const DynamicFontAtSize::Glyph &DynamicFontAtSize::_get_glyph(CharType p_char, const Vector<Ref<DynamicFontAtSize>> &p_fallbacks) {
	const Character &own = _cache_char(p_char);
	if (likely(own.state == Character::FOUND)) {
		return own.glyph;
	}
	for (const Ref<DynamicFontAtSize> &fallback : p_fallbacks) {
		if (fallback.is_null() || !fallback->_is_usable()) {
			continue;
		}
		if (const Character &character = fallback->_cache_char(p_char); character.state == Character::FOUND) {
			return character.glyph;
		}
	}
	return _cache_char(REPLACEMENT).glyph;
}

Size2 DynamicFontAtSize::get_char_size(CharType p_char, const Vector<Ref<DynamicFontAtSize>> &p_fallbacks) {
	return _is_usable() ? Size2(_get_glyph(p_char, p_fallbacks).advance, ascent + descent) : Size2(1, 1);
}

float DynamicFontAtSize::draw_char(const RID &p_canvas_item, const Point2 &p_position, CharType p_char, const Color &p_modulate,
		const Vector<Ref<DynamicFontAtSize>> &p_fallbacks) {
	if (!_is_usable()) {
		return 0;
	}
	const Glyph &glyph = _get_glyph(p_char, p_fallbacks);
	draw_glyph(p_canvas_item, p_position, glyph, p_modulate);
	return glyph.advance;
}

// For glyphs with their own colours only the alpha of `p_modulate` counts.
void DynamicFontAtSize::draw_glyph(const RID &p_canvas_item, const Point2 &p_position, const Glyph &p_glyph, const Color &p_modulate) {
	if (p_glyph.texture.is_valid()) {
		VisualServer::get_singleton()->canvas_item_add_texture_rect_region(p_canvas_item,
				Rect2(p_position + p_glyph.rect.position, p_glyph.rect.size), p_glyph.texture, p_glyph.atlas_rect,
				p_glyph.has_color ? Color(1, 1, 1, p_modulate.a) : p_modulate, false, RID(), false);
	}
}
