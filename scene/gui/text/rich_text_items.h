// What marked-up text is made of: a tree of items. Texts, images and line breaks are its leaves, all others apply to what they hold.
//
// Every item knows what applies to it (`look`) from the moment it is attached, so nothing has to search its parents.
#pragma once

#include "core/containers/local_vector.h"
#include "scene/fonts/font.h"
#include "scene/gui/text/rich_text_effect.h"
#include "scene/gui/text/rich_text_label.h"
#include "scene/textures/texture.h"

struct RichTextLabel::Look {
	const ItemFont *font = nullptr;
	const ItemColor *color = nullptr;
	const ItemAlign *align = nullptr;
	const ItemIndent *indent = nullptr;
	ItemMeta *meta = nullptr;
	const ItemFade *fade = nullptr;
	// The nearest one; its parent knows the next.
	ItemFX *effect = nullptr;
	bool underline = false;
	bool strikethrough = false;
};

struct RichTextLabel::Item {
	const ItemType type;
	// Grows in the order of the text.
	int index = 0;
	int child_count = 0;
	Item *parent = nullptr;
	Item *first_child = nullptr;
	Item *last_child = nullptr;
	Item *previous = nullptr;
	Item *next = nullptr;
	Look look;

	explicit Item(ItemType p_type) : type(p_type) {}
	virtual ~Item() = default;
	Item(const Item &) = delete;
	Item &operator=(const Item &) = delete;
};

// A paragraph: up to the first item of the next line. It may take several rows.
struct RichTextLabel::Line {
	struct Row {
		// Before the text, or for filled rows what its blanks share.
		int offset = 0;
		int height = 0;
		int ascent = 0;
		int descent = 0;
		int spaces = 0;
	};

	Item *first_item = nullptr;
	// A break ends the line before, not just an item that takes a line for itself.
	bool follows_break = false;
	LocalVector<Row> rows;
	// One row of text at the left: any width that holds `max_width` leaves it as it is.
	bool is_simple = false;
	int line_height = 0;
	// The sums are those of this line and all before it.
	int height_sum = 0;
	int character_count = 0;
	int character_sum = 0;
	int min_width = 0;
	int max_width = 0;
};

// The whole text, or a cell of a table.
struct RichTextLabel::ItemFrame : Item {
	LocalVector<Line> lines;
	// The last one was removed, but not the break before: what comes next begins it anew. If that is a break, it is the same one.
	bool is_line_due = false;
	// The one that the table is in; null for the whole text.
	ItemFrame *outer_frame = nullptr;

	ItemFrame() : Item(ITEM_FRAME) { lines.push_back(Line()); }
	Line &get_last_line() { return lines[lines.size() - 1]; }
	void begin_line_after_break() {
		lines.push_back(Line());
		get_last_line().follows_break = true;
	}
};

struct RichTextLabel::ItemText : Item {
	String text;
	ItemText() : Item(ITEM_TEXT) {}
};

struct RichTextLabel::ItemImage : Item {
	Ref<Texture> image;
	Size2 size;
	ItemImage() : Item(ITEM_IMAGE) {}
};

struct RichTextLabel::ItemFont : Item {
	Ref<Font> font;
	ItemFont() : Item(ITEM_FONT) {}
};

struct RichTextLabel::ItemColor : Item {
	Color color;
	ItemColor() : Item(ITEM_COLOR) {}
};

struct RichTextLabel::ItemMeta : Item {
	Variant meta;
	ItemMeta() : Item(ITEM_META) {}
};

struct RichTextLabel::ItemAlign : Item {
	Align align = ALIGN_LEFT;
	ItemAlign() : Item(ITEM_ALIGN) {}
};

struct RichTextLabel::ItemIndent : Item {
	int level = 0;
	ItemIndent() : Item(ITEM_INDENT) {}
};

struct RichTextLabel::ItemList : Item {
	ListType list_type = LIST_NUMBERS;
	ItemList() : Item(ITEM_LIST) {}
};

struct RichTextLabel::ItemTable : Item {
	struct Column {
		bool expand = false;
		int ratio = 1;
		int min_width = 0;
		int max_width = 0;
		int width = 0;
	};
	int column_count = 1;
	// As far as there are cells for them.
	LocalVector<Column> columns;
	int total_width = 0;
	ItemTable() : Item(ITEM_TABLE) {}
};

struct RichTextLabel::ItemFade : Item {
	int start = 0;
	int length = 0;
	ItemFade() : Item(ITEM_FADE) {}
};

struct RichTextLabel::ItemFX : Item {
	// In seconds. A float would stand still after some days.
	double elapsed_time = 0;
	using Item::Item;
};

struct RichTextLabel::ItemShake : ItemFX {
	int level = 5;
	float rate = 20;
	uint64_t current_random = 0;
	uint64_t previous_random = 0;
	ItemShake() : ItemFX(ITEM_SHAKE) {}
};

struct RichTextLabel::ItemWave : ItemFX {
	float frequency = 5;
	float amplitude = 20;
	ItemWave() : ItemFX(ITEM_WAVE) {}
};

struct RichTextLabel::ItemTornado : ItemFX {
	float radius = 10;
	float frequency = 1;
	ItemTornado() : ItemFX(ITEM_TORNADO) {}
};

struct RichTextLabel::ItemRainbow : ItemFX {
	float saturation = 0.8f;
	float value = 0.8f;
	float frequency = 1;
	ItemRainbow() : ItemFX(ITEM_RAINBOW) {}
};

struct RichTextLabel::ItemCustomFX : ItemFX {
	Ref<CharFXTransform> char_fx = Ref<CharFXTransform>(memnew(CharFXTransform));
	Ref<RichTextEffect> effect;
	ItemCustomFX() : ItemFX(ITEM_CUSTOMFX) {}
};
