#include "scene/fonts/dynamic_font_at_size.h"

// Of textures; glyphs have a free pixel on each side.
static constexpr int MAX_SIDE = 4096;
static_assert(FontFace::MAX_GLYPH_SIDE == MAX_SIDE - 2);

// Shown for what no font has.
static constexpr CharType REPLACEMENT = 0xFFFD;

DynamicFontAtSize::~DynamicFontAtSize() {
	_clear();
	if (font_data.is_valid()) {
		font_data->_forget_size(cache_id, this);
	}
}

void DynamicFontAtSize::_clear() {
	for (std::atomic<Page *> &page : pages) {
		memdelete(page.exchange(nullptr));
	}
	textures.clear();
	face.reset();
	valid = false;
}

Error DynamicFontAtSize::_open_face() {
	FAIL_IF_V(font_data.is_null(), ERR_UNCONFIGURED);
	if (const Error err = font_data->_load_bytes()) {
		return err;
	}
	face.reset(memnew(FontFace));
	const Error err = face->open(font_data->font_bytes, font_data->font_bytes_size, cache_id.size * oversampling);
	if (err == OK) {
		ascent = face->get_ascent() * face->get_scale() / oversampling;
		descent = face->get_descent() * face->get_scale() / oversampling;
	}
	return err;
}

Error DynamicFontAtSize::_load() {
	const MutexLock lock(glyph_mutex);
	if (is_loaded) {
		return valid ? OK : FAILED;
	}
	const Error err = _open_face();
	valid = err == OK;
	is_loaded.store(true, std::memory_order_release);
	return err;
}

bool DynamicFontAtSize::_is_usable() {
	if (unlikely(!is_loaded.load(std::memory_order_acquire))) {
		_load();
	}
	return valid;
}

void DynamicFontAtSize::refresh_oversampling() {
	if (oversampling == global_oversampling || (is_loaded && !valid)) {
		return;
	}
	oversampling = global_oversampling;
	if (is_loaded) {
		_clear();
		is_loaded = false;
		_load();
	}
}

String DynamicFontAtSize::get_available_chars() {
	if (!_is_usable()) {
		return String();
	}
	const MutexLock lock(glyph_mutex);
	return face->get_available_chars();
}

const DynamicFontAtSize::Character &DynamicFontAtSize::_cache_char(CharType p_char) {
	std::atomic<Page *> &slot = pages[p_char / PAGE_LENGTH];
	Page *page = slot.load(std::memory_order_acquire);
	if (likely(page && page->characters[p_char % PAGE_LENGTH].state.load(std::memory_order_acquire) != Character::UNKNOWN)) {
		return page->characters[p_char % PAGE_LENGTH];
	}
	const MutexLock lock(glyph_mutex);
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
	style.stroke = cache_id.outline_size * oversampling;
	style.hinting = FontFace::GlyphStyle::Hinting(font_data->hinting);
	style.antialiased = font_data->antialiased;
	style.force_autohint = font_data->force_autohint;
	FontFace::Glyph glyph;
	const bool is_found = face->draw_glyph(p_char, style, glyph);
	if (is_found) {
		const float scale = face->get_scale() / oversampling;
		r_character.advance = glyph.advance * scale;
		if (glyph.image.is_valid()) {
			r_character.rect = Rect2(Vector2(glyph.offset) * scale, glyph.image->get_size() * scale);
			_store_image(glyph.image, r_character);
		}
	}
	// From here on others read the record.
	r_character.state.store(is_found ? Character::FOUND : Character::MISSING, std::memory_order_release);
}

void DynamicFontAtSize::_store_image(const Ref<Image> &p_image, Character &r_character) {
	const Size2i size(p_image->get_width(), p_image->get_height());
	const Size2i size_with_margin = size + Size2i(2, 2);
	Ref<ImageTexture> texture;
	Point2i position;
	for (CharTexture &other : textures) {
		if (other.texture->get_format() == p_image->get_format() && other.places.place(size_with_margin, position)) {
			texture = other.texture;
			break;
		}
	}
	if (texture.is_null()) {
		// Room for some sixty characters.
		const float wanted = MAX(cache_id.size * oversampling * 8, 256.0f);
		const int side =
				int(MIN(next_power_of_2(MAX(uint32_t(wanted), uint32_t(MAX(size_with_margin.x, size_with_margin.y)))), uint32_t(MAX_SIDE)));
		const Ref<Image> image(memnew(Image(side, side, false, p_image->get_format())));
		image->fill(Color(1, 1, 1, 0));
		texture.instance();
		texture->create_from_image(image,
				Texture::FLAG_VIDEO_SURFACE | (cache_id.use_mipmaps ? Texture::FLAG_MIPMAPS : 0) |
						(cache_id.use_filter ? Texture::FLAG_FILTER : 0));
		textures.push_back({ GlyphAtlas(side), texture });
		textures[textures.size() - 1].places.place(size_with_margin, position);
	}
	position = position + Point2i(1, 1);
	if (VisualServer *server = VisualServer::get_singleton()) {
		server->texture_set_data_partial(texture->get_rid(), p_image, 0, 0, size.x, size.y, position.x, position.y, 0);
	}
	r_character.texture = texture->get_rid();
	r_character.atlas_rect = Rect2(position, size);
}

const DynamicFontAtSize::Character &DynamicFontAtSize::_find_char_with_font(
		CharType p_char, const Vector<Ref<DynamicFontAtSize>> &p_fallbacks, DynamicFontAtSize *&r_font) {
	const Character &own = _cache_char(p_char);
	r_font = this;
	if (likely(own.state == Character::FOUND)) {
		return own;
	}
	for (const Ref<DynamicFontAtSize> &fallback : p_fallbacks) {
		if (fallback.is_null() || !fallback->_is_usable()) {
			continue;
		}
		if (const Character &character = fallback->_cache_char(p_char); character.state == Character::FOUND) {
			r_font = fallback.ptr();
			return character;
		}
	}
	return _cache_char(REPLACEMENT);
}

Size2 DynamicFontAtSize::get_char_size(CharType p_char, const Vector<Ref<DynamicFontAtSize>> &p_fallbacks) {
	if (!_is_usable()) {
		return Size2(1, 1);
	}
	DynamicFontAtSize *font;
	return Size2(_find_char_with_font(p_char, p_fallbacks, font).advance, ascent + descent);
}

float DynamicFontAtSize::draw_char(const RID &p_canvas_item, const Point2 &p_position, CharType p_char, const Color &p_modulate,
		const Vector<Ref<DynamicFontAtSize>> &p_fallbacks) {
	if (!_is_usable()) {
		return 0;
	}
	DynamicFontAtSize *font;
	const Character &character = _find_char_with_font(p_char, p_fallbacks, font);
	if (character.texture.is_valid()) {
		const Color modulate = font->face->has_color() ? Color(1, 1, 1, p_modulate.a) : p_modulate;
		// A stretched canvas often puts a character right between two pixels, where a row of it would get lost.
		const float nudge = font->oversampling == 1 ? 0 : 1 / (64 * font->oversampling);
		VisualServer::get_singleton()->canvas_item_add_texture_rect_region(p_canvas_item,
				Rect2(p_position + character.rect.position + Vector2(nudge, nudge), character.rect.size), character.texture,
				character.atlas_rect, modulate, false, RID(), false);
	}
	return character.advance;
}
