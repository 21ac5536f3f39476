/*
 * Fills a font with glyphs from textures, then measures and draws it one character at a time. The
 * loader makes an empty font and has create_from_fnt read the file; each line becomes a
 * FontFileLine, whose values go through the same add methods that scripts may call. A saved font
 * comes back through property setters instead, from flat lists of numbers whose order has to match
 * what the getters write. Measuring and drawing look a character up here first and hand it on to
 * the next font if it is missing.
 */
#include "scene/fonts/bitmap_font.h"

#include "core/files/file_access.h"
#include "core/math/truncation.h"
#include "core/object/class_db.h"
#include "scene/textures/named_picture.h"

void BitmapFont::clear() {
	textures.clear();
	characters.clear();
	kerning_pairs.clear();
	height = 1;
	ascent = 0;
	distance_field = false;
}

void BitmapFont::add_kerning_pair(CharType p_a, CharType p_b, int p_kerning) {
	const KerningPairKey key{ p_a, p_b };
	if (p_kerning == 0 && kerning_pairs.has(key)) {
		kerning_pairs.erase(key);
	} else {
		kerning_pairs[key] = p_kerning;
	}
}

int BitmapFont::get_kerning_pair(CharType p_a, CharType p_b) const {
	const auto *pair = kerning_pairs.find(KerningPairKey{ p_a, p_b });
	return pair ? pair->get() : 0;
}

void BitmapFont::add_texture(const Ref<Texture> &p_texture) {
	FAIL_IF(p_texture.is_null(), "It's not a reference to a valid Texture object.");
	textures.push_back(p_texture);
}

Ref<Texture> BitmapFont::get_texture(int p_idx) const {
	FAIL_INDEX_V(p_idx, textures.size(), Ref<Texture>());
	return textures[p_idx];
}

void BitmapFont::add_char(CharType p_char, int p_texture_idx, const Rect2 &p_rect, const Vector2 &p_align, float p_advance) {
	// The page isn't checked here, so characters may come before their textures; draw_char checks
	// it. With a width of 12, an advance of -1 is stored as 12.
	characters[p_char] = { p_texture_idx, p_rect, p_align, p_advance < 0 ? p_rect.size.x : p_advance };
}

void BitmapFont::set_distance_field_hint(bool p_enable) {
	distance_field = p_enable;
	emit_changed();
}

void BitmapFont::set_fallback(const Ref<BitmapFont> &p_fallback) {
	// Walks the chain that the new fallback brings along. If A falls back to B, then
	// B.set_fallback(A) visits A, meets B and is refused, and the old fallback stays. Null skips
	// the loop and removes the fallback.
	for (const BitmapFont *fallback_child = p_fallback.ptr(); fallback_child; fallback_child = fallback_child->fallback.ptr()) {
		FAIL_IF(fallback_child == this, "Can't set as fallback one of its parents to prevent crashes due to recursive loop.");
	}
	fallback = p_fallback;
}

float BitmapFont::_get_advance(const Character &p_character, CharType p_char, CharType p_next) const {
	// 0 as the next character means that none follows. Kerning is subtracted: an advance of 10
	// with a kerning of 2 gives 8, with -3 it gives 13.
	return p_character.advance - (p_next != 0 && !kerning_pairs.empty() ? get_kerning_pair(p_char, p_next) : 0);
}

Size2 BitmapFont::get_char_size(CharType p_char, CharType p_next) const {
	if (const Character *c = characters.getptr(p_char)) {
		return Size2(_get_advance(*c, p_char, p_next), c->rect.size.y);
	}
	const Font *next = _get_next_font();
	return next ? next->get_char_size(p_char, p_next) : Size2();
}

float BitmapFont::draw_char(const RID &p_canvas_item, const Vector2 &p_position, CharType p_char, CharType p_next, const Color &p_modulate,
		bool p_outline) const {
	const Character *c = characters.getptr(p_char);
	if (!c) {
		const Font *next = _get_next_font();
		return next ? next->draw_char(p_canvas_item, p_position, p_char, p_next, p_modulate, p_outline) : 0;
	}
	// -1 passes, as such characters still move the pen. A page without a texture draws nothing and
	// moves nothing.
	FAIL_IF_V(c->texture_idx < -1 || c->texture_idx >= textures.size(), 0);
	// These glyphs have no outline: that pass leaves no mark but returns the advance, so both
	// passes keep the pen in step.
	if (!p_outline && c->texture_idx != -1) {
		// The position lies on the baseline. With the pen at (10, 50), an ascent of 12 and an
		// align of (1, 3), the top left corner lands at (11, 41).
		VisualServer::get_singleton()->canvas_item_add_texture_rect_region(p_canvas_item,
				Rect2(p_position + c->align - Vector2(0, ascent), c->rect.size), textures[c->texture_idx]->get_rid(), c->rect, p_modulate,
				false, RID(), false);
	}
	return _get_advance(*c, p_char, p_next);
}

// A line of the file: a word, then keys with values.
struct FontFileLine {
	String type;
	HashMap<String, String> keys;

	// The line "char id=65 x=2" gives the type "char" and the keys id and x with "65" and "2".
	// Reading stops when no '=' follows or a quote isn't closed; the keys found before that stay.
	explicit FontFileLine(const String &p_line) {
		const int length = p_line.length();
		// The position may reach the length but not pass it, so reading there must yield something
		// other than a blank.
		const auto skip_blanks = [&p_line](int p_at) {
			while (p_line[p_at] == ' ') {
				++p_at;
			}
			return p_at;
		};
		const int type_end = p_line.find_char(' ');
		type = p_line.substr(0, type_end);
		for (int at = type_end == -1 ? 0 : skip_blanks(type_end); at < length; at = skip_blanks(at)) {
			const int equals = p_line.find_char('=', at);
			if (equals == -1) {
				return;
			}
			const bool is_quoted = p_line[equals + 1] == '"';
			// Two steps past the '=' for a quoted value, whose blanks are kept and whose quotes
			// are dropped.
			const int begin = equals + (is_quoted ? 2 : 1);
			int end = p_line.find_char(is_quoted ? '"' : ' ', begin);
			if (end == -1) {
				if (is_quoted) {
					return;
				}
				end = length;
			}
			keys[p_line.substr(at, equals - at)] = p_line.substr(begin, end - begin);
			at = end + is_quoted;
		}
	}

	int get(const char *p_key, int p_default = 0) const {
		const String *value = keys.getptr(p_key);
		return value ? value->to_int() : p_default;
	}
};

Error BitmapFont::create_from_fnt(const String &p_path) {
	const FileAccessRef f = FileAccess::open(p_path, FileAccess::READ);
	FAIL_IF_V(!f, ERR_FILE_NOT_FOUND, "Can't open font: " + p_path + ".");
	// Comes after the opening, so a file that can't be opened leaves the font untouched.
	clear();
	do {
		const FontFileLine line(f->get_line());
		if (line.type == "info") {
			if (const String *face = line.keys.getptr("face")) {
				set_name(*face);
			}
		} else if (line.type == "common") {
			// Without the key the value stays: after clear that is 1 here and 0 for the ascent.
			height = line.get("lineHeight", truncate_to_int(height));
			ascent = line.get("base", truncate_to_int(ascent));
		} else if (line.type == "page") {
			if (const String *file = line.keys.getptr("file")) {
				const Ref<Texture> texture = load_named_picture(p_path.get_base_dir().plus_file(*file));
				if (texture.is_valid()) {
					add_texture(texture);
				} else {
					PRINT_ERROR("Can't load font texture!");
				}
			}
		} else if (line.type == "char") {
			add_char(CharType(line.get("id")), line.get("page"), Rect2(line.get("x"), line.get("y"), line.get("width"), line.get("height")),
					Vector2(line.get("xoffset"), line.get("yoffset")), line.get("xadvance", -1));
		} else if (line.type == "kerning") {
			// The file tells by how much the second character moves away.
			const int64_t amount = line.get("amount");
			// Turned round, as kernings here say how much closer the character comes: -2 in the
			// file is stored as 2. In 64 bits the lowest int can be negated too; its 2147483648 is
			// then cut to 2147483647.
			add_kerning_pair(CharType(line.get("first")), CharType(line.get("second")), int(MIN<int64_t>(-amount, INT32_MAX)));
		}
	} while (!f->eof_reached());
	return OK;
}

// For a character: code, page, x, y, width, height, the two numbers of the align, advance.
// _set_chars and _get_chars both depend on this order, and so do saved fonts.
static constexpr int NUMBERS_OF_CHAR = 9;
static constexpr int NUMBERS_OF_PAIR = 3;

void BitmapFont::_set_chars(const PoolIntArray &p_chars) {
	const int len = p_chars.size();
	FAIL_IF(len % 9);
	const PoolIntArray::Read r = p_chars.read();
	for (int i = 0; i < len; i += NUMBERS_OF_CHAR) {
		const int *c = r.ptr() + i;
		add_char(CharType(c[0]), c[1], Rect2(c[2], c[3], c[4], c[5]), Vector2(c[6], c[7]), c[8]);
	}
}

PoolIntArray BitmapFont::_get_chars() const {
	PoolIntArray numbers;
	// Sized in full first, since the loop writes through a bare pointer: 2 characters take 18
	// numbers.
	numbers.resize(characters.size() * NUMBERS_OF_CHAR);
	const PoolIntArray::Write w = numbers.write();
	int *out = w.ptr();
	for (const auto &[code, c] : characters) {
		*out++ = code;
		*out++ = c.texture_idx;
		// Fractions are cut off, so 7.9 is saved as 7. Converting a float beyond the range of int
		// is undefined, so NaN and values of 2^30 or more, in either direction, become 0.
		for (const float value : { c.rect.position.x, c.rect.position.y, c.rect.size.x, c.rect.size.y, c.align.x, c.align.y, c.advance }) {
			*out++ = std::abs(value) < 1 << 30 ? int(value) : 0;
		}
	}
	return numbers;
}

void BitmapFont::_set_kernings(const PoolIntArray &p_kernings) {
	const int len = p_kernings.size();
	FAIL_IF(len % 3);
	const PoolIntArray::Read r = p_kernings.read();
	for (int i = 0; i < len; i += NUMBERS_OF_PAIR) {
		add_kerning_pair(CharType(r[i]), CharType(r[i + 1]), r[i + 2]);
	}
}

PoolIntArray BitmapFont::_get_kernings() const {
	PoolIntArray numbers;
	for (const auto &[pair, amount] : kerning_pairs) {
		numbers.push_back(int(pair.char_a));
		numbers.push_back(int(pair.char_b));
		numbers.push_back(amount);
	}
	return numbers;
}

void BitmapFont::_set_textures(const Array &p_textures) {
	// Unlike the other two tables this one starts empty; adding to it would shift the page numbers
	// that the characters use.
	textures.clear();
	for (int i = 0; i < p_textures.size(); ++i) {
		const Ref<Texture> tex = p_textures[i];
		CONTINUE_IF(!tex.is_valid());
		textures.push_back(tex);
	}
}

Array BitmapFont::_get_textures() const {
	Array result;
	for (const Ref<Texture> &texture : textures) {
		result.push_back(texture);
	}
	return result;
}

void BitmapFont::_bind_methods() {
	ClassDB::bind_method({ "create_from_fnt", "path" }, &BitmapFont::create_from_fnt);
	ClassDB::bind_method({ "set_height", "px" }, &BitmapFont::set_height);
	ClassDB::bind_method({ "set_ascent", "px" }, &BitmapFont::set_ascent);
	ClassDB::bind_method({ "add_kerning_pair", "char_a", "char_b", "kerning" }, &BitmapFont::add_kerning_pair);
	ClassDB::bind_method({ "get_kerning_pair", "char_a", "char_b" }, &BitmapFont::get_kerning_pair);
	ClassDB::bind_method({ "add_texture", "texture" }, &BitmapFont::add_texture);
	ClassDB::bind_method({ "add_char", "character", "texture", "rect", "align", "advance" }, &BitmapFont::add_char, Vector2(), -1);
	ClassDB::bind_method({ "get_texture_count" }, &BitmapFont::get_texture_count);
	ClassDB::bind_method({ "get_texture", "idx" }, &BitmapFont::get_texture);
	ClassDB::bind_method({ "set_distance_field_hint", "enable" }, &BitmapFont::set_distance_field_hint);
	ClassDB::bind_method({ "clear" }, &BitmapFont::clear);
	ClassDB::bind_method({ "_set_chars" }, &BitmapFont::_set_chars);
	ClassDB::bind_method({ "_get_chars" }, &BitmapFont::_get_chars);
	ClassDB::bind_method({ "_set_kernings" }, &BitmapFont::_set_kernings);
	ClassDB::bind_method({ "_get_kernings" }, &BitmapFont::_get_kernings);
	ClassDB::bind_method({ "_set_textures" }, &BitmapFont::_set_textures);
	ClassDB::bind_method({ "_get_textures" }, &BitmapFont::_get_textures);
	ClassDB::bind_method({ "set_fallback", "fallback" }, &BitmapFont::set_fallback);
	ClassDB::bind_method({ "get_fallback" }, &BitmapFont::get_fallback);

	// Keeps the tables out of the inspector while they are still written to the resource.
	constexpr uint32_t SAVED = PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL;
	BIND_PROPERTY(PropertyInfo(Variant::ARRAY, "textures", PROPERTY_HINT_NONE, "", SAVED), "_set_textures", "_get_textures");
	BIND_PROPERTY(PropertyInfo(Variant::POOL_INT_ARRAY, "chars", PROPERTY_HINT_NONE, "", SAVED), "_set_chars", "_get_chars");
	BIND_PROPERTY(PropertyInfo(Variant::POOL_INT_ARRAY, "kernings", PROPERTY_HINT_NONE, "", SAVED), "_set_kernings", "_get_kernings");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "height", PROPERTY_HINT_RANGE, "1,1024,1"), "set_height", "get_height");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "ascent", PROPERTY_HINT_RANGE, "0,1024,1"), "set_ascent", "get_ascent");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "distance_field"), "set_distance_field_hint", "is_distance_field_hint");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "fallback", PROPERTY_HINT_RESOURCE_TYPE, "BitmapFont"), "set_fallback", "get_fallback");
}

Ref<Resource> ResourceFormatLoaderBMFont::load(const String &p_path, const String &p_original_path, Error *r_error) {
	const Ref<BitmapFont> font(memnew(BitmapFont));
	const Error err = font->create_from_fnt(p_path);
	if (r_error) {
		*r_error = err;
	}
	return err == OK ? Ref<Resource>(font) : Ref<Resource>();
}

String ResourceFormatLoaderBMFont::get_resource_type(const String &p_path) const {
	// The extension alone decides, in upper or lower case; the file isn't opened.
	return p_path.get_extension().to_lower() == "fnt" ? "BitmapFont" : "";
}
