/*
 * Draws and measures text with glyphs from font files at a chosen size, with optional outlines and
 * with fallbacks for missing characters. What a font needs for that is gathered in one Glyphs
 * object. Setters change the ids or lists and then open a new object that takes the place of the
 * old one. Readers look under the lock for glyphs that are ready, or hold the object and do the
 * slower work without the lock. A list of fonts lets a change of the global oversampling reach
 * them; it has to be created before the fonts that are to be in it.
 */
#include "scene/fonts/dynamic_font.h"

#include "core/files/file_access.h"
#include "core/object/class_db.h"

SelfList<DynamicFont>::List *DynamicFont::font_list = nullptr;
Mutex DynamicFont::font_list_mutex;

// Font, fallbacks and outlines, opened together at one resolution. It is built apart and exchanged
// as a whole, so a thread that holds it goes on with matching parts while another puts a new one
// in place.
struct DynamicFont::Glyphs : Reference {
	// Taken once, when the object is made. If the global value changes during the opening, the
	// parts still agree, and _renew_glyphs sees the difference afterwards.
	float oversampling = DynamicFontAtSize::global_oversampling;
	Ref<DynamicFontAtSize> font;
	// By fallback. They open their files when the first character needs them.
	Vector<Ref<DynamicFontAtSize>> fallbacks;
	// The same for outlines; none while these have no width.
	Ref<DynamicFontAtSize> outline;
	// Either empty or in step with the fallbacks: the same index stands for the same font data.
	Vector<Ref<DynamicFontAtSize>> outline_fallbacks;
};

static HashMap<String, Vector<uint8_t>> shared_font_data;
static Mutex shared_font_data_mutex;

Vector<uint8_t> DynamicFont::hvk_register_shared_font_data(const String &p_path) {
	// Held through the reading as well, so two threads that want the same file read it once.
	const MutexLock lock(shared_font_data_mutex);
	if (const Vector<uint8_t> *known = shared_font_data.getptr(p_path)) {
		return *known;
	}
	const FileAccessRef file = FileAccess::open(p_path, FileAccess::READ);
	if (!file) {
		FAIL_NOW_V({}, "Cannot open font file '" + p_path + "'.");
	}
	const uint64_t length = file->get_len();
	Vector<uint8_t> bytes;
	FAIL_IF_V(length > INT32_MAX || bytes.resize(int(length)) != OK, {}, "Font file '" + p_path + "' is too large.");
	FAIL_IF_V(file->get_buffer(bytes.ptrw(), int(length)) != int(length), {}, "Cannot read font file '" + p_path + "'.");
	// Stored after the whole file has been read, so no partial one gets in and a failed read is
	// tried again next time.
	shared_font_data[p_path] = bytes;
	return bytes;
}

void DynamicFont::hvk_clear_shared_font_data() {
	const MutexLock lock(shared_font_data_mutex);
	shared_font_data.clear();
}

void DynamicFont::create_font_list() { font_list = memnew(SelfList<DynamicFont>::List); }

// Fonts that outlive the list belong to none from now on.
void DynamicFont::destroy_font_list() {
	const MutexLock lock(font_list_mutex);
	if (font_list) {
		// Unlinks the entries before the list goes; otherwise the destructor of a font would reach
		// into freed memory.
		font_list->clear();
		memdelete(std::exchange(font_list, nullptr));
	}
}

DynamicFont::DynamicFont() {
	const MutexLock lock(font_list_mutex);
	if (font_list) {
		font_list->add(&font_list_entry);
	}
}

DynamicFont::~DynamicFont() {
	// Waits while apply_oversampling walks the list, so an entry can't vanish under it.
	const MutexLock lock(font_list_mutex);
	font_list_entry.remove_from_list();
}

void DynamicFont::apply_oversampling() {
	// Outlives the locked block. If a handle here turns out to be the last, the font dies after
	// the walk, when its destructor can take the lock and unlink the entry.
	Vector<Ref<DynamicFont>> fonts;
	{
		const MutexLock lock(font_list_mutex);
		for (SelfList<DynamicFont> *entry = font_list ? font_list->first() : nullptr; entry; entry = entry->next()) {
			// One that another thread is just making belongs to nobody yet, and a handle would take it over. It has no glyphs.
			if (entry->self()->is_referenced()) {
				// Empty when the font is just dying.
				fonts.push_back(Ref<DynamicFont>(entry->self()));
			}
		}
	}
	Vector<Ref<DynamicFont>> changed;
	for (const Ref<DynamicFont> &font : fonts) {
		// Fonts without glyphs are passed over; they take the new resolution when they open some.
		if (font.is_valid() && font->_hold(font->glyphs).is_valid()) {
			font->_renew_glyphs();
			changed.push_back(font);
		}
	}
	// Signals wait until the renewing is done, so a listener that measures with several of these
	// fonts doesn't meet one that still has its old glyphs.
	for (const Ref<DynamicFont> &font : changed) {
		font->emit_changed();
	}
}

// At a size that was refused the font stays as it is.
void DynamicFont::_open_glyphs() {
	if (cache_id.size < 1) {
		return;
	}
	Ref<Glyphs> opened;
	if (font_data.is_valid()) {
		opened.instance();
		// The id comes by value, so the oversampling goes into the copy and the font's own ids
		// stay as they are.
		const auto open = [&](const Ref<DynamicFontData> &p_data, DynamicFontData::CacheID p_id) {
			p_id.oversampling = opened->oversampling;
			return p_data->_get_font_at_size(p_id);
		};
		opened->font = open(font_data, cache_id);
		// Loaded at once, as get_height and its like read the metrics under the lock. Fallbacks
		// and outlines can wait.
		opened->font->_load();
		if (has_outline()) {
			opened->outline = open(font_data, outline_id);
		}
		for (const Ref<DynamicFontData> &fallback : fallbacks) {
			opened->fallbacks.push_back(open(fallback, cache_id));
			if (has_outline()) {
				opened->outline_fallbacks.push_back(open(fallback, outline_id));
			}
		}
	}
	// The old ones go last: glyphs that are needed again stay.
	_replace(glyphs, opened);
	// The resolution may have changed meanwhile.
	_renew_glyphs();
}

// Opens the same at the resolution that counts now.
void DynamicFont::_renew_glyphs() {
	// Builds without the lock and then puts the result in place if `glyphs` is still the object it
	// started from. Otherwise the work is dropped and begun again with what is there now.
	while (true) {
		const Ref<Glyphs> old = _hold(glyphs);
		if (old.is_null() || old->oversampling == DynamicFontAtSize::global_oversampling) {
			return;
		}
		Ref<Glyphs> renewed;
		renewed.instance();
		const auto renew = [&](const Vector<Ref<DynamicFontAtSize>> &p_fonts) {
			Vector<Ref<DynamicFontAtSize>> fonts;
			for (const Ref<DynamicFontAtSize> &font : p_fonts) {
				fonts.push_back(font->get_oversampled(renewed->oversampling));
			}
			return fonts;
		};
		renewed->font = old->font->get_oversampled(renewed->oversampling);
		renewed->font->_load();
		if (old->outline.is_valid()) {
			renewed->outline = old->outline->get_oversampled(renewed->oversampling);
		}
		renewed->fallbacks = renew(old->fallbacks);
		renewed->outline_fallbacks = renew(old->outline_fallbacks);
		const MutexLock lock(glyphs_lock);
		// `old` is held all the while, so no new object can have its address and the comparison is
		// reliable.
		if (glyphs == old) {
			// The lock was declared last and is released first; the old glyphs go after that.
			SWAP(glyphs, renewed);
			return;
		}
		// Another thread has opened something else.
	}
}

void DynamicFont::_reload_cache() {
	FAIL_IF(cache_id.size < 1);
	if (font_data.is_null()) {
		// Without data the fallbacks are emptied whenever this runs. A change of size, outline
		// width, mipmaps or filter therefore drops fallbacks that were added before the data.
		_replace(fallbacks, {});
	}
	_open_glyphs();
	if (font_data.is_valid()) {
		emit_changed();
	}
}

void DynamicFont::set_font_data(const Ref<DynamicFontData> &p_data) {
	_replace(font_data, p_data);
	_reload_cache();
	emit_changed();
}

void DynamicFont::set_size(int p_size) {
	if (cache_id.size != p_size) {
		cache_id.size = outline_id.size = uint16_t(p_size);
		_reload_cache();
	}
}

void DynamicFont::set_outline_size(int p_size) {
	if (outline_id.outline_size != p_size) {
		// Has to fit into the uint8_t: 256 would be stored as 0.
		FAIL_IF(p_size < 0 || p_size > 0xff);
		outline_id.outline_size = uint8_t(p_size);
		_reload_cache();
	}
}

void DynamicFont::set_outline_color(const Color &p_color) {
	if (outline_color != p_color) {
		// The colour is mixed in while drawing, so no glyphs have to be opened again.
		outline_color = p_color;
		emit_changed();
	}
}

void DynamicFont::set_use_mipmaps(bool p_enable) {
	if (cache_id.use_mipmaps != p_enable) {
		cache_id.use_mipmaps = outline_id.use_mipmaps = p_enable;
		_reload_cache();
	}
}

void DynamicFont::set_use_filter(bool p_enable) {
	if (cache_id.use_filter != p_enable) {
		cache_id.use_filter = outline_id.use_filter = p_enable;
		_reload_cache();
	}
}

void DynamicFont::set_spacing(int p_type, int p_value) {
	// Guards the array index. Spacing is added when sizes are asked for, so the glyphs can stay.
	if (p_type >= SPACING_TOP && p_type <= SPACING_SPACE) {
		spacing[p_type] = p_value;
	}
	emit_changed();
}

int DynamicFont::get_spacing(int p_type) const { return p_type >= SPACING_TOP && p_type <= SPACING_SPACE ? spacing[p_type] : 0; }

void DynamicFont::add_fallback(const Ref<DynamicFontData> &p_data) {
	FAIL_IF(p_data.is_null());
	// Changes a copy and puts it in place whole, so a reader in another thread has either the old
	// list or the new one.
	Vector<Ref<DynamicFontData>> changed = fallbacks;
	changed.push_back(p_data);
	_replace(fallbacks, changed);
	_open_glyphs();
	emit_changed();
}

void DynamicFont::set_fallback(int p_idx, const Ref<DynamicFontData> &p_data) {
	FAIL_IF(p_data.is_null());
	FAIL_INDEX(p_idx, fallbacks.size());
	Vector<Ref<DynamicFontData>> changed = fallbacks;
	changed.set(p_idx, p_data);
	_replace(fallbacks, changed);
	_open_glyphs();
}

Ref<DynamicFontData> DynamicFont::get_fallback(int p_idx) const {
	// Holds the list under the member's own name, so the check and the access below use the same
	// one even if it is replaced in between.
	const Vector<Ref<DynamicFontData>> fallbacks = _hold(this->fallbacks);
	FAIL_INDEX_V(p_idx, fallbacks.size(), Ref<DynamicFontData>());
	return fallbacks[p_idx];
}

void DynamicFont::remove_fallback(int p_idx) {
	FAIL_INDEX(p_idx, fallbacks.size());
	Vector<Ref<DynamicFontData>> changed = fallbacks;
	changed.remove(p_idx);
	_replace(fallbacks, changed);
	_open_glyphs();
	emit_changed();
}

String DynamicFont::get_available_chars() const {
	const Ref<Glyphs> held = _hold(glyphs);
	if (held.is_null()) {
		return String();
	}
	String chars = held->font->get_available_chars();
	LocalVector<bool> known;
	known.resize(0x10000);
	std::fill(known.begin(), known.end(), false);
	for (int i = 0; i < chars.length(); ++i) {
		known[chars[i]] = true;
	}
	for (const Ref<DynamicFontAtSize> &fallback : held->fallbacks) {
		const String others = fallback->get_available_chars();
		for (int i = 0; i < others.length(); ++i) {
			// Tests and marks in one step. "ABC" with the fallbacks "BCD" and "DE" gives "ABCDE".
			if (!std::exchange(known[others[i]], true)) {
				chars += others[i];
			}
		}
	}
	return chars;
}

float DynamicFont::get_height() const {
	const MutexLock lock(glyphs_lock);
	// An ascent of 12, a descent of 4 and spacings of 2 and 1 make 19, which is also the sum of 14
	// from get_ascent and 5 from get_descent.
	return glyphs.is_null() ? 1 : glyphs->font->get_ascent() + glyphs->font->get_descent() + spacing[SPACING_TOP] + spacing[SPACING_BOTTOM];
}

float DynamicFont::get_ascent() const {
	const MutexLock lock(glyphs_lock);
	return glyphs.is_null() ? 1 : glyphs->font->get_ascent() + spacing[SPACING_TOP];
}

float DynamicFont::get_descent() const {
	const MutexLock lock(glyphs_lock);
	return glyphs.is_null() ? 1 : glyphs->font->get_descent() + spacing[SPACING_BOTTOM];
}

Size2 DynamicFont::get_char_size(CharType p_char, CharType p_next) const {
	Size2 size;
	{
		const MutexLock lock(glyphs_lock);
		if (glyphs.is_null()) {
			return Size2(1, 1);
		}
		if (const DynamicFontAtSize::Glyph *known = glyphs->font->find_glyph(p_char)) {
			size = Size2(known->advance, glyphs->font->get_ascent() + glyphs->font->get_descent());
		}
	}
	// A height of 0 marks that the glyph wasn't ready. The slower way holds the object and works
	// without the lock, so other threads aren't kept waiting while fallbacks open their files.
	if (unlikely(size.y == 0)) {
		if (const Ref<Glyphs> held = _hold(glyphs); held.is_valid()) {
			size = held->font->get_char_size(p_char, held->fallbacks);
		}
	}
	size.x += _get_spacing_between(p_char, p_next);
	return size;
}

Size2 DynamicFont::get_string_size(const String &p_string) const {
	// One object serves the whole string, so a change in between doesn't mix two sizes in the
	// width.
	const Ref<Glyphs> held = _hold(glyphs);
	if (held.is_null()) {
		return Font::get_string_size(p_string);
	}
	float width = 0;
	for (int i = 0; i < p_string.length(); ++i) {
		const CharType character = p_string[i];
		width += held->font->get_char_size(character, held->fallbacks).x + _get_spacing_between(character, p_string[i + 1]);
	}
	return Size2(width, get_height());
}

// Copies instead of pointing, since the glyph may go with its object once the lock is released.
// False sends draw_char the slower way; an outline without its plain glyph counts as not ready.
bool DynamicFont::_copy_glyph(CharType p_char, bool p_outline, DynamicFontAtSize::Glyph &r_glyph) const {
	const MutexLock lock(glyphs_lock);
	const Ref<DynamicFontAtSize> *drawn = glyphs.is_null() ? nullptr : p_outline ? &glyphs->outline : &glyphs->font;
	const DynamicFontAtSize::Glyph *glyph = drawn && drawn->is_valid() ? (*drawn)->find_glyph(p_char) : nullptr;
	const DynamicFontAtSize::Glyph *plain = glyph && p_outline ? glyphs->font->find_glyph(p_char) : glyph;
	if (!plain) {
		return false;
	}
	r_glyph = *glyph;
	// If the plain glyph advances by 8 and its outline by 10, both passes use 8 and the outline
	// stays with its text.
	r_glyph.advance = plain->advance;
	return true;
}

float DynamicFont::draw_char(const RID &p_canvas_item, const Vector2 &p_position, CharType p_char, CharType p_next, const Color &p_modulate,
		bool p_outline) const {
	if (DynamicFontAtSize::Glyph glyph; likely(_copy_glyph(p_char, p_outline, glyph))) {
		DynamicFontAtSize::draw_glyph(p_canvas_item, p_position, glyph, p_outline ? p_modulate * outline_color : p_modulate);
		return glyph.advance + _get_spacing_after(p_char);
	}
	const Ref<Glyphs> held = _hold(glyphs);
	if (held.is_null()) {
		return 0;
	}
	float advance;
	if (p_outline) {
		if (held->outline.is_valid()) {
			held->outline->draw_char(p_canvas_item, p_position, p_char, p_modulate * outline_color, held->outline_fallbacks);
		}
		advance = held->font->get_char_size(p_char, held->fallbacks).x;
	} else {
		advance = held->font->draw_char(p_canvas_item, p_position, p_char, p_modulate, held->fallbacks);
	}
	return advance + _get_spacing_after(p_char);
}

// The number in "fallback/2"; -1 for other properties.
static int get_fallback_index(const String &p_property) {
	return p_property.begins_with("fallback/") ? p_property.get_slicec('/', 1).to_int() : -1;
}

bool DynamicFont::_set(const StringName &p_name, const Variant &p_value) {
	const int index = get_fallback_index(p_name);
	// One past the end is allowed and adds a fallback, so "fallback/0" and "fallback/1" fill an
	// empty list in that order. Null removes an entry and is refused at the end, which leaves no
	// gaps.
	if (index < 0 || index > fallbacks.size()) {
		return false;
	}
	const Ref<DynamicFontData> data = p_value;
	if (index == fallbacks.size()) {
		if (data.is_null()) {
			return false;
		}
		add_fallback(data);
	} else if (data.is_valid()) {
		set_fallback(index, data);
	} else {
		remove_fallback(index);
	}
	return true;
}

bool DynamicFont::_get(const StringName &p_name, Variant &r_value) const {
	const int index = get_fallback_index(p_name);
	const Vector<Ref<DynamicFontData>> fallbacks = _hold(this->fallbacks);
	if (index < 0 || index > fallbacks.size()) {
		return false;
	}
	r_value = index < fallbacks.size() ? fallbacks[index] : Ref<DynamicFontData>();
	return true;
}

void DynamicFont::_get_property_list(List<PropertyInfo> *p_list) const {
	const int count = get_fallback_count();
	// With two fallbacks this lists "fallback/0" to "fallback/2". The last is an empty slot, for
	// which _get gives null and _set adds a fallback.
	for (int i = 0; i <= count; ++i) {
		p_list->push_back(PropertyInfo(Variant::OBJECT, "fallback/" + itos(i), PROPERTY_HINT_RESOURCE_TYPE, "DynamicFontData"));
	}
}

void DynamicFont::_bind_methods() {
	ClassDB::bind_method({ "set_font_data", "data" }, &DynamicFont::set_font_data);
	ClassDB::bind_method({ "get_font_data" }, &DynamicFont::get_font_data);
	ClassDB::bind_method({ "get_available_chars" }, &DynamicFont::get_available_chars);
	ClassDB::bind_method({ "set_size", "data" }, &DynamicFont::set_size);
	ClassDB::bind_method({ "get_size" }, &DynamicFont::get_size);
	ClassDB::bind_method({ "set_outline_size", "size" }, &DynamicFont::set_outline_size);
	ClassDB::bind_method({ "get_outline_size" }, &DynamicFont::get_outline_size);
	ClassDB::bind_method({ "set_outline_color", "color" }, &DynamicFont::set_outline_color);
	ClassDB::bind_method({ "get_outline_color" }, &DynamicFont::get_outline_color);
	ClassDB::bind_method({ "set_use_mipmaps", "enable" }, &DynamicFont::set_use_mipmaps);
	ClassDB::bind_method({ "get_use_mipmaps" }, &DynamicFont::get_use_mipmaps);
	ClassDB::bind_method({ "set_use_filter", "enable" }, &DynamicFont::set_use_filter);
	ClassDB::bind_method({ "get_use_filter" }, &DynamicFont::get_use_filter);
	ClassDB::bind_method({ "set_spacing", "type", "value" }, &DynamicFont::set_spacing);
	ClassDB::bind_method({ "get_spacing", "type" }, &DynamicFont::get_spacing);
	ClassDB::bind_method({ "add_fallback", "data" }, &DynamicFont::add_fallback);
	ClassDB::bind_method({ "set_fallback", "idx", "data" }, &DynamicFont::set_fallback);
	ClassDB::bind_method({ "get_fallback", "idx" }, &DynamicFont::get_fallback);
	ClassDB::bind_method({ "remove_fallback", "idx" }, &DynamicFont::remove_fallback);
	ClassDB::bind_method({ "get_fallback_count" }, &DynamicFont::get_fallback_count);

	BIND_GROUP("Settings", "");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "size", PROPERTY_HINT_RANGE, "1,1024,1"), "set_size", "get_size");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "outline_size", PROPERTY_HINT_RANGE, "0,1024,1"), "set_outline_size", "get_outline_size");
	BIND_PROPERTY(PropertyInfo(Variant::COLOR, "outline_color"), "set_outline_color", "get_outline_color");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "use_mipmaps"), "set_use_mipmaps", "get_use_mipmaps");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "use_filter"), "set_use_filter", "get_use_filter");
	BIND_GROUP("Extra Spacing", "extra_spacing");
	// The four spacings share one setter and getter; the last argument is passed to them as the
	// type.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "extra_spacing_top"), "set_spacing", "get_spacing", SPACING_TOP);
	BIND_PROPERTY(PropertyInfo(Variant::INT, "extra_spacing_bottom"), "set_spacing", "get_spacing", SPACING_BOTTOM);
	BIND_PROPERTY(PropertyInfo(Variant::INT, "extra_spacing_char"), "set_spacing", "get_spacing", SPACING_CHAR);
	BIND_PROPERTY(PropertyInfo(Variant::INT, "extra_spacing_space"), "set_spacing", "get_spacing", SPACING_SPACE);
	BIND_GROUP("Font", "");
	// Stands behind the settings: set in this order on a new font, they find no data to open, and
	// the glyphs are opened once, here.
	BIND_PROPERTY(
			PropertyInfo(Variant::OBJECT, "font_data", PROPERTY_HINT_RESOURCE_TYPE, "DynamicFontData"), "set_font_data", "get_font_data");

	BIND_ENUM_CONSTANT(SPACING_TOP);
	BIND_ENUM_CONSTANT(SPACING_BOTTOM);
	BIND_ENUM_CONSTANT(SPACING_CHAR);
	BIND_ENUM_CONSTANT(SPACING_SPACE);
}

Ref<Resource> ResourceFormatLoaderDynamicFont::load(const String &p_path, const String &p_original_path, Error *r_error) {
	const Ref<DynamicFontData> data(memnew(DynamicFontData));
	// Hands on just the path; this method doesn't look at the file and reports OK.
	data->set_font_path(p_path);
	if (r_error) {
		*r_error = OK;
	}
	return data;
}

void ResourceFormatLoaderDynamicFont::get_recognized_extensions(List<String> *p_extensions) const {
	p_extensions->push_back("ttf");
	p_extensions->push_back("otf");
}

String ResourceFormatLoaderDynamicFont::get_resource_type(const String &p_path) const {
	const String extension = p_path.get_extension().to_lower();
	return extension == "ttf" || extension == "otf" ? "DynamicFontData" : "";
}
