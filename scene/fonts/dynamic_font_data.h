// A font file with outlines, TrueType or OpenType, and how it is to be drawn. The file is read when a font first needs it; all that
// name the same path share its bytes.
//
// Each size, each width of an outline and each resolution of the canvas has its own glyphs in a `DynamicFontAtSize`, which lives as long as
// a font uses it.
#pragma once

#include "core/base/mutex.h"
#include "core/object/resource.h"

#include <bit>

class DynamicFontAtSize;

class DynamicFontData : public Resource {
	OBJECT_CLASS(DynamicFontData, Resource);

public:
	enum Hinting : int {
		HINTING_NONE,
		HINTING_LIGHT,
		HINTING_NORMAL,
	};

	// What the glyphs of one and the same file differ in.
	struct CacheID {
		// In pixels.
		uint16_t size = 0;
		uint8_t outline_size = 0;
		bool use_mipmaps = false;
		bool use_filter = false;
		// Pixels of a glyph's picture for each of the canvas.
		float oversampling = 1;

		uint64_t get_key() const {
			return uint64_t(std::bit_cast<uint32_t>(oversampling)) << 32 | size | outline_size << 16 | use_mipmaps << 24 | use_filter << 25;
		}
	};

private:
	friend class DynamicFontAtSize;

	const uint8_t *font_bytes = nullptr;
	int font_bytes_size = 0;
	// Holds the bytes when they come from a file.
	Vector<uint8_t> shared_bytes;
	String font_path;
	Hinting hinting = HINTING_NORMAL;
	bool antialiased = true;
	bool force_autohint = false;

	// By the key of their `CacheID`.
	HashMap<uint64_t, DynamicFontAtSize *> sized_fonts;
	// Held while sizes come and go and while the file is read: scenes are loaded on any thread.
	Mutex mutex;

	// Reads the file unless that was done.
	Error _load_bytes();
	void _forget_size(const CacheID &p_id, const DynamicFontAtSize *p_font);

protected:
	static void _bind_methods();

public:
	// The caller keeps the bytes alive. No file is read then.
	void set_font_bytes(const uint8_t *p_bytes, int p_size);
	void set_font_path(const String &p_path) { font_path = p_path; }
	String get_font_path() const { return font_path; }

	// Settings act on glyphs that nobody has asked for yet.
	void set_antialiased(bool p_antialiased) { antialiased = p_antialiased; }
	bool is_antialiased() const { return antialiased; }
	void set_hinting(Hinting p_mode) { hinting = p_mode; }
	Hinting get_hinting() const { return hinting; }
	void set_force_autohint(bool p_enable) { force_autohint = p_enable; }

	Ref<DynamicFontAtSize> _get_font_at_size(const CacheID &p_id);
};
