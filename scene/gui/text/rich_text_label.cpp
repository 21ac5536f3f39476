/*
 * Builds and edits the item tree behind the label, and makes it available to scripts. Calls that
 * add something go through `_attach_item`, which puts the item under `current`, passes on the look
 * of the scopes around it, opens lines in `open_frame` and marks the last line of `main` for
 * layout. Text and markup set as a whole go through `_show`, which adds the new end if the old
 * content is untouched and rebuilds otherwise. `content_version` ties this together: it rises with
 * each change, so a remembered version tells whether the content is still what a given text made.
 * Pushes are closed by `pop`, innermost first.
 */
#include "core/input/input_event.h"
#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/text/rich_text_items.h"
#include "scene/gui/text/visible_part.h"

// More columns than anybody can see.
static constexpr int MAX_TABLE_COLUMNS = 1 << 16;

RichTextLabel::RichTextLabel() {
	main = new ItemFrame;
	// The first line begins with the frame itself, so it has a first item before anything is
	// added.
	main->lines[0].first_item = main;
	current = main;
	open_frame = main;
	VScrollBar *bar = memnew(VScrollBar);
	scroll_bar = ChildPart<VScrollBar>(bar);
	add_child(bar);
	// The path names the parent of the bar, which is this label.
	bar->set_drag_node_path(NodePath(".."));
	bar->set_step(1);
	bar->set_anchor_and_margin(MARGIN_TOP, 0, 0, true);
	bar->set_anchor_and_margin(MARGIN_BOTTOM, 1, 0, true);
	bar->set_anchor_and_margin(MARGIN_RIGHT, 1, 0, true);
	bar->connect("value_changed"_name, this, "_scroll_changed"_name);
	bar->hide();
	set_clip_contents(true);
}

RichTextLabel::~RichTextLabel() {
	// Emptied first, so that `_delete_item` finds no list to search for each effect it deletes.
	moving_items.clear();
	_delete_item(main);
}

void RichTextLabel::_unlink_item(Item *p_item) {
	// The item must have a parent, so `main` can't be unlinked. Where a neighbour is missing, the
	// parent's `first_child` or `last_child` takes the new link instead. What the item itself
	// holds stays with it.
	Item *parent = p_item->parent;
	(p_item->previous ? p_item->previous->next : parent->first_child) = p_item->next;
	(p_item->next ? p_item->next->previous : parent->last_child) = p_item->previous;
	// `push_cell` and `_get_current_table_column` derive the column from this count, so it must
	// match the list of children.
	--parent->child_count;
	p_item->parent = p_item->previous = p_item->next = nullptr;
}

// Deletes all that the item holds, too, which may be nested deeper than the stack.
void RichTextLabel::_delete_item(Item *p_item) {
	// Goes down to the first leaf, deletes it and climbs back to its parent, which then has one
	// child fewer. If A holds B and D, and B holds C, the order is C, B, D, A. The item passed in
	// is not unlinked from its own parent: whoever deletes part of a living tree calls
	// `_unlink_item` first.
	for (Item *item = p_item;;) {
		if (item->first_child) {
			item = item->first_child;
			continue;
		}
		Item *parent = item == p_item ? nullptr : item->parent;
		if (parent) {
			_unlink_item(item);
		}
		// Items inside an effect inherit the pointer to it, so only the one that points to itself
		// is the effect and stands in the list.
		if (item->look.effect == item) {
			moving_items.erase(item->look.effect);
		}
		delete item;
		if (!parent) {
			return;
		}
		item = parent;
	}
}

// Everywhere, or only in this frame: then a table is a single item.
RichTextLabel::Item *RichTextLabel::_get_next(const Item *p_item, bool p_everywhere) {
	// Walks in the order of the text: first into the item, then to its next sibling, then to the
	// next sibling of the closest ancestor that has one. Null marks the end.
	if (p_item->first_child && (p_everywhere || p_item->type != ITEM_TABLE)) {
		return p_item->first_child;
	}
	// Within one frame the climb must not leave it: the last item of a cell has no successor, even
	// if more text follows the table.
	while (p_item && !p_item->next) {
		if (!p_everywhere && p_item->type == ITEM_FRAME) {
			return nullptr;
		}
		p_item = p_item->parent;
	}
	// A cell does have a next sibling, the cell beside it, but that is another frame. An empty
	// cell therefore ends the walk, too.
	return p_item && (p_everywhere || p_item->type != ITEM_FRAME) ? p_item->next : nullptr;
}

// The outermost scope that opens with the first item, or with the one to come. The line before would go on to it if the line began any
// later.
RichTextLabel::Item *RichTextLabel::_find_line_begin(Item *p_first, const Item *p_line_before) const {
	// Without a first item the line is still empty. Then the open scope may begin it, provided
	// that nothing is in that scope yet; otherwise the result is null and `_attach_item` fills it
	// in later.
	Item *begin = p_first;
	Item *innermost = p_first ? (p_first->previous ? nullptr : p_first->parent) : (current->first_child ? nullptr : current);
	// Climbs as long as each scope is the first child of the next. Indices rise in the order of
	// the text, so a scope with an index no higher than that of the line before started there or
	// earlier. If that line begins with item 4, scope 6 can be taken but scope 3 can't.
	for (Item *scope = innermost; scope && scope->type != ITEM_FRAME && (!p_line_before || scope->index > p_line_before->index);
			scope = scope->previous ? nullptr : scope->parent) {
		begin = scope;
	}
	return begin;
}

// Whether the line that begins there shows anything yet, or only sets fonts and colours.
bool RichTextLabel::_has_layout_content(Item *p_from, const Item *p_to) {
	// Relies on the order of `ItemType`: font, colour, underline and strikethrough must stay next
	// to each other. Links, effects and images count as content.
	const auto is_wrapper = [](const Item *p_item) { return p_item->type >= ITEM_FONT && p_item->type <= ITEM_STRIKETHROUGH; };
	// `p_to` is the item just attached, which is already in the tree and must not count as content
	// of the line it may have to leave. A line without a first item has nothing to show.
	for (Item *item = p_from; item && item != p_to;) {
		if (!is_wrapper(item)) {
			return true;
		}
		if (item->first_child) {
			item = item->first_child;
			continue;
		}
		while (item != p_from && !item->next) {
			item = item->parent;
		}
		item = item == p_from ? nullptr : item->next;
	}
	return false;
}

void RichTextLabel::_attach_item(Item *p_item, bool p_enter, bool p_ensure_new_line) {
	// Has to come before `current` is read, since parsing the pending markup replaces the whole
	// tree.
	_finish_markup();
	++content_version;
	p_item->parent = current;
	p_item->previous = current->last_child;
	(current->last_child ? current->last_child->next : current->first_child) = p_item;
	current->last_child = p_item;
	++current->child_count;
	// Items are only ever added at the end of the open scope, so indices rise in the order of the
	// text. `_find_line_begin` and `remove_line` compare them to see which item comes first.
	p_item->index = next_index++;

	Look &look = p_item->look;
	// Starts from the look of the parent and replaces just what this item sets. Each item thus
	// knows its closest font, colour or link without climbing the tree. The pointers lead to
	// ancestors, which `_delete_item` deletes after their children.
	look = current->look;
	switch (p_item->type) {
		case ITEM_FONT: look.font = static_cast<ItemFont *>(p_item); break;
		case ITEM_COLOR: look.color = static_cast<ItemColor *>(p_item); break;
		case ITEM_UNDERLINE: look.underline = true; break;
		case ITEM_STRIKETHROUGH: look.strikethrough = true; break;
		case ITEM_ALIGN: look.align = static_cast<ItemAlign *>(p_item); break;
		case ITEM_INDENT: look.indent = static_cast<ItemIndent *>(p_item); break;
		case ITEM_META: look.meta = static_cast<ItemMeta *>(p_item); break;
		case ITEM_FADE: look.fade = static_cast<ItemFade *>(p_item); break;
		case ITEM_SHAKE:
		case ITEM_WAVE:
		case ITEM_TORNADO:
		case ITEM_RAINBOW:
		case ITEM_CUSTOMFX:
			look.effect = static_cast<ItemFX *>(p_item);
			moving_items.push_back(look.effect);
			break;
		default: break;
	}

	if (p_enter) {
		current = p_item;
	}
	// A line that is due comes first and makes a forced one needless. Otherwise alignment,
	// indents, lists and tables start a new line, but only if the last one already shows
	// something, so that no empty line appears before them.
	if (open_frame->is_line_due) {
		_begin_due_line(p_item);
	} else if (p_ensure_new_line && _has_layout_content(open_frame->get_last_line().first_item, p_item)) {
		// The line that was last so far is marked before the new one is added, since afterwards
		// the mark would go to the new line alone.
		_invalidate_last_line();
		open_frame->lines.push_back(Line());
	}
	if (!open_frame->get_last_line().first_item) {
		open_frame->get_last_line().first_item = p_item;
	}
	_invalidate_last_line();
}

// A cell that is open belongs to the last line, too.
void RichTextLabel::_invalidate_last_line() {
	// Counted here as well as in `_attach_item`, because `add_text` can lengthen an item without
	// attaching one.
	++content_version;
	const int last = int(main->lines.size()) - 1;
	// With three lines laid out, `first_dirty_line` is 3 and becomes 2. If it is 1, the last line
	// is already among those to be laid out, and nothing needs to be done.
	if (first_dirty_line >= last) {
		first_dirty_line = last;
		update();
	}
}

void RichTextLabel::_invalidate_all() {
	// Leaves `content_version` alone: the items are the same and only their layout is stale, so a
	// text that grows can still be continued.
	first_dirty_line = 0;
	update();
}

void RichTextLabel::_forget_places() {
	// Places point straight at items, so this has to run before the items they may point to are
	// deleted.
	selection.anchor = selection.from = selection.to = Place();
	selection.active = false;
}

void RichTextLabel::_begin_due_line(Item *p_first) {
	// Read before the new line is added, because from then on the last line is another one.
	const Item *line_before = open_frame->get_last_line().first_item;
	_invalidate_last_line();
	open_frame->is_line_due = false;
	open_frame->begin_line_after_break();
	open_frame->get_last_line().first_item = _find_line_begin(p_first, line_before);
	_invalidate_last_line();
}

void RichTextLabel::_add_break() {
	// The break that `remove_line` left behind is still in the tree. It gets its line now, and no
	// second break is added.
	if (open_frame->is_line_due) {
		_begin_due_line(nullptr);
		return;
	}
	// The break belongs to the line it ends, so it is attached before the next line begins.
	_attach_item(new Item(ITEM_NEWLINE), false);
	open_frame->begin_line_after_break();
	_invalidate_last_line();
}

void RichTextLabel::add_text(const String &p_text) {
	// Comes before the check below, as parsing may change which scope is open.
	_finish_markup();
	if (current->type == ITEM_TABLE) {
		return;
	}
	const int length = p_text.length();
	// Each round takes the text up to the next break. For "a\n\nb" the rounds start at 0, 2 and 3:
	// the first adds "a" and a break, the second only a break, the third "b". A break at the very
	// end leaves an empty last line.
	for (int at = 0; at < length;) {
		const int found = p_text.find_char('\n', at);
		const int end = found < 0 ? length : found;
		if (end > at) {
			const String piece = at == 0 && end == length ? p_text : p_text.substr(at, end - at);
			// Text that follows text in the same scope joins its item, so adding letter by letter
			// doesn't make an item of each.
			if (current->last_child && current->last_child->type == ITEM_TEXT) {
				static_cast<ItemText *>(current->last_child)->text += piece;
				_invalidate_last_line();
			} else {
				ItemText *item = new ItemText;
				item->text = piece;
				_attach_item(item, false);
			}
		}
		if (found >= 0) {
			_add_break();
		}
		at = end + 1;
	}
}

void RichTextLabel::newline() {
	if (current->type != ITEM_TABLE) {
		_add_break();
	}
}

void RichTextLabel::add_image(const Ref<Texture> &p_image, int p_width, int p_height) {
	if (current->type == ITEM_TABLE) {
		return;
	}
	FAIL_IF(p_image.is_null());
	// Width and height serve as divisors below, so an image without either is refused. All checks
	// come before the item is allocated, so a refused call leaves nothing behind.
	FAIL_IF(p_image->get_width() == 0);
	FAIL_IF(p_image->get_height() == 0);
	// Held in 64 bits so that the products below don't overflow an `int`.
	const int64_t width = p_image->get_width();
	const int64_t height = p_image->get_height();
	ItemImage *item = new ItemImage;
	item->image = p_image;
	if (p_width > 0) {
		// The missing side keeps the proportions, rounded down: an image of 200 by 100 with a
		// width of 50 gets a height of 100 * 50 / 200 = 25. If both sides are given, the image may
		// be distorted.
		item->size = Size2(p_width, p_height > 0 ? p_height : height * p_width / width);
	} else if (p_height > 0) {
		item->size = Size2(width * p_height / height, p_height);
	} else {
		item->size = Size2(width, height);
	}
	_attach_item(item, false);
}

// Counts lines in the open frame, which is the cell while one is open. An index out of range
// changes nothing and returns false.
bool RichTextLabel::remove_line(int p_line) {
	_finish_markup();
	LocalVector<Line> &lines = open_frame->lines;
	if (p_line < 0 || p_line >= int(lines.size())) {
		return false;
	}
	++content_version;
	// Selection and hovered link may point at items that are about to be deleted, so they are
	// dropped first.
	_forget_places();
	hovered_meta_item = nullptr;
	const Item *end = p_line + 1 < int(lines.size()) ? lines[p_line + 1].first_item : nullptr;
	// Scopes go with the last thing in them, unless they are still open or another line begins with them.
	const Item *line_before = p_line > 0 ? lines[p_line - 1].first_item : nullptr;
	// Walks up from `current` to see whether the item is open. The index covers scopes that began
	// with the line before or earlier.
	const auto is_needed = [&](const Item *p_item) {
		const Item *scope = current;
		while (scope && scope != p_item) {
			scope = scope->parent;
		}
		return scope || (line_before && p_item->index <= line_before->index);
	};
	for (Item *item = lines[p_line].first_item; item && item != end;) {
		// Fetched before anything is deleted. It survives the loop below: a scope that still holds
		// the next item isn't empty, and so it stays.
		Item *next = _get_next(item, false);
		// Deletes a leaf or a whole table, then each scope that this has emptied. For an x in bold
		// in a colour, x goes first, then the bold scope, then the colour. The climb stops at the
		// open frame at the latest, since that is `current` or one of its ancestors.
		while ((item->type == ITEM_TABLE || !item->first_child) && !is_needed(item)) {
			Item *parent = item->parent;
			_unlink_item(item);
			_delete_item(item);
			item = parent;
		}
		item = next;
	}
	// The line takes its own closing break with it, while the break before it stays. So the line
	// that moves up now follows that one. If the last line was removed, the remaining break has no
	// line after it, and the next addition has to begin one.
	const bool follows_break = lines[p_line].follows_break;
	lines.remove(uint32_t(p_line));
	if (p_line < int(lines.size())) {
		lines[p_line].follows_break = follows_break;
	} else {
		open_frame->is_line_due = follows_break;
	}
	// A frame keeps at least one line, as `get_last_line` needs one.
	if (lines.empty()) {
		lines.push_back(Line());
	}
	if (p_line < int(lines.size())) {
		Item *&first = lines[p_line].first_item;
		// The next line may have begun inside a scope that the removed line opened. If it now
		// comes first in that scope, it begins with the scope itself.
		first = _find_line_begin(first, line_before);
	}
	if (open_frame == main) {
		// The lines behind the removed one move up by one. If all five were laid out, the value
		// goes from 5 to 4 and still means that no line is stale.
		if (first_dirty_line > p_line) {
			--first_dirty_line;
		}
		height_changed = true;
		update();
	} else {
		// Lines of a cell have no layout state of their own here, so the line of `main` that holds
		// the table is laid out again.
		_invalidate_last_line();
	}
	return true;
}

void RichTextLabel::_begin_anew() {
	++content_version;
	// Must be cleared before anything is added. Otherwise `_attach_item` would call
	// `_finish_markup` while that is already showing the markup, and so on without end.
	is_markup_pending = false;
	_forget_places();
	hovered_meta_item = nullptr;
	if (follow_end) {
		following_end = true;
	}
}

void RichTextLabel::clear() {
	_begin_anew();
	ItemFrame *old = main;
	// The new frame gets no first item here; the first one attached becomes that.
	main = new ItemFrame;
	current = main;
	open_frame = main;
	next_index = 1;
	moving_items.clear();
	_invalidate_all();
	// Goes last, when the label no longer points into the old tree: `_begin_anew` has dropped the
	// places and the hovered link, and the list of effects is empty.
	_delete_item(old);
}

// Opens a scope, as the other pushes do, that lasts until `pop`. A refused push opens none, so a
// `pop` meant for it closes the scope around it instead.
void RichTextLabel::push_font(const Ref<Font> &p_font) {
	FAIL_IF(current->type == ITEM_TABLE);
	FAIL_IF(p_font.is_null());
	ItemFont *item = new ItemFont;
	item->font = p_font;
	_attach_item(item, true);
}

void RichTextLabel::push_normal() {
	const Ref<Font> normal_font = get_font("normal_font"_name);
	FAIL_IF(normal_font.is_null());
	push_font(normal_font);
}

void RichTextLabel::push_bold() {
	const Ref<Font> bold_font = get_font("bold_font"_name);
	FAIL_IF(bold_font.is_null());
	push_font(bold_font);
}

void RichTextLabel::push_bold_italics() {
	const Ref<Font> bold_italics_font = get_font("bold_italics_font"_name);
	FAIL_IF(bold_italics_font.is_null());
	push_font(bold_italics_font);
}

void RichTextLabel::push_italics() {
	const Ref<Font> italics_font = get_font("italics_font"_name);
	FAIL_IF(italics_font.is_null());
	push_font(italics_font);
}

void RichTextLabel::push_mono() {
	const Ref<Font> mono_font = get_font("mono_font"_name);
	FAIL_IF(mono_font.is_null());
	push_font(mono_font);
}

void RichTextLabel::push_color(const Color &p_color) {
	FAIL_IF(current->type == ITEM_TABLE);
	ItemColor *item = new ItemColor;
	item->color = p_color;
	_attach_item(item, true);
}

void RichTextLabel::push_underline() {
	FAIL_IF(current->type == ITEM_TABLE);
	_attach_item(new Item(ITEM_UNDERLINE), true);
}

void RichTextLabel::push_strikethrough() {
	FAIL_IF(current->type == ITEM_TABLE);
	_attach_item(new Item(ITEM_STRIKETHROUGH), true);
}

void RichTextLabel::push_align(Align p_align) {
	FAIL_IF(current->type == ITEM_TABLE);
	ItemAlign *item = new ItemAlign;
	item->align = p_align;
	// The last argument asks for a line of its own, since alignment applies to whole lines. The
	// same goes for indents, lists and tables.
	_attach_item(item, true, true);
}

void RichTextLabel::push_indent(int p_level) {
	FAIL_IF(current->type == ITEM_TABLE);
	FAIL_IF(p_level < 0);
	ItemIndent *item = new ItemIndent;
	item->level = p_level;
	_attach_item(item, true, true);
}

void RichTextLabel::push_list(ListType p_list) {
	FAIL_IF(current->type == ITEM_TABLE);
	// Scripts can pass any number, so it is checked against the three kinds there are.
	FAIL_INDEX((int)p_list, 3);
	ItemList *item = new ItemList;
	item->list_type = p_list;
	_attach_item(item, true, true);
}

void RichTextLabel::push_meta(const Variant &p_meta) {
	FAIL_IF(current->type == ITEM_TABLE);
	ItemMeta *item = new ItemMeta;
	item->meta = p_meta;
	_attach_item(item, true);
}

void RichTextLabel::push_table(int p_columns) {
	FAIL_IF(p_columns < 1);
	ItemTable *item = new ItemTable;
	// At least 1 after the check above, which `_get_current_table_column` needs to divide by it.
	item->column_count = MIN(p_columns, MAX_TABLE_COLUMNS);
	_attach_item(item, true, true);
}

// Works only while the table itself is the open scope: after `push_table`, or between cells once
// the last one is popped.
void RichTextLabel::set_table_column_expand(int p_column, bool p_expand, int p_ratio) {
	FAIL_IF(current->type != ITEM_TABLE);
	ItemTable *table = static_cast<ItemTable *>(current);
	FAIL_INDEX(p_column, table->column_count);
	// Columns are added as they are needed rather than all at once, so a huge `column_count` takes
	// up no memory. Setting column 2 of a new table makes three entries.
	while (int(table->columns.size()) <= p_column) {
		table->columns.push_back(ItemTable::Column());
	}
	table->columns[p_column].expand = p_expand;
	table->columns[p_column].ratio = p_ratio;
}

int RichTextLabel::_get_current_table_column() const {
	FAIL_IF_V(current->type != ITEM_TABLE, -1);
	// The column that the next cell goes into, counted from 0. With 5 cells in a table of 3
	// columns it is 5 % 3 = 2, the last one.
	return current->child_count % static_cast<const ItemTable *>(current)->column_count;
}

void RichTextLabel::push_cell() {
	FAIL_IF(current->type != ITEM_TABLE);
	ItemTable *table = static_cast<ItemTable *>(current);
	// The first row adds its columns cell by cell. In a table of 3, the fourth cell finds all
	// three and starts the second row without adding any.
	if (int(table->columns.size()) <= table->child_count && int(table->columns.size()) < table->column_count) {
		table->columns.push_back(ItemTable::Column());
	}
	ItemFrame *cell = new ItemFrame;
	cell->outer_frame = open_frame;
	// Attached while the outer frame is still open, since the cell is part of that frame's line.
	// Only what comes after goes into lines of the cell.
	_attach_item(cell, true);
	open_frame = cell;
}

void RichTextLabel::_push_custom_effect(const Ref<RichTextEffect> &p_effect, const Dictionary &p_environment) {
	ItemCustomFX *item = new ItemCustomFX;
	item->effect = p_effect;
	item->char_fx->environment = p_environment;
	_attach_item(item, true);
}

void RichTextLabel::pop() {
	// `main` has no parent and can't be closed.
	FAIL_IF(!current->parent);
	// Can only be a cell here, so the frame around its table takes over again, also when tables
	// are nested.
	if (current->type == ITEM_FRAME) {
		open_frame = static_cast<ItemFrame *>(current)->outer_frame;
	}
	current = current->parent;
}

void RichTextLabel::set_text(const String &p_text) {
	// Scenes hold the text without its tags behind the markup, which still counts.
	const bool was_pending = is_markup_pending;
	// Resets the flag on the way, which is why it is saved and put back. While it is set, the next
	// addition replaces this text with the parsed markup.
	_show(p_text, false);
	is_markup_pending = was_pending;
}

void RichTextLabel::_show(String p_text, bool p_is_markup) {
	int shown = 0;
	// Continues only if nothing else has touched the content since and the text is read in the
	// same way. Going from "Hello" to "Hello you" adds just " you" and keeps the layout of earlier
	// lines; any other change starts over.
	if (source.may_grow && source.version == content_version && source.is_markup == p_is_markup && p_text.begins_with(source.text)) {
		shown = source.text.length();
		_begin_anew();
		update();
	} else {
		clear();
	}
	const String rest = shown == 0 ? p_text : p_text.substr(shown);
	bool may_grow = true;
	if (p_is_markup) {
		// Effects begin anew with each text.
		may_grow = _add_markup(rest) && moving_items.empty();
	} else {
		add_text(rest);
	}
	// Stored after everything was added, so that the version matches until the next change from
	// elsewhere.
	source = { p_text, content_version, p_is_markup, may_grow };
}

String RichTextLabel::get_text() {
	String text;
	// Read from the items, cells included, so tags don't appear once the markup is parsed. Each
	// indent scope gives one tab, whatever its level.
	for (const Item *item = main; item; item = _get_next(item, true)) {
		if (item->type == ITEM_TEXT) {
			text += static_cast<const ItemText *>(item)->text;
		} else if (item->type == ITEM_NEWLINE) {
			text += "\n";
		} else if (item->type == ITEM_INDENT) {
			text += "\t";
		}
	}
	return text;
}

void RichTextLabel::set_bbcode(const String &p_text) {
	bbcode_text = p_text;
	// Outside of the tree the markup goes in as plain text, tags included, and is marked as
	// pending.
	_show_markup(is_inside_tree() && use_bbcode);
}

void RichTextLabel::_show_markup(bool p_parse) {
	_show(bbcode_text, p_parse);
	// Both follow `_show`, which raises the version and clears the flag. As long as the versions
	// agree, `_has_only_markup` knows that nothing else was added.
	markup_version = content_version;
	is_markup_pending = !is_inside_tree() && !bbcode_text.empty();
}

void RichTextLabel::_finish_markup() {
	if (is_markup_pending) {
		_show_markup(use_bbcode);
		// Outside of the tree `_show_markup` has just set the flag again. Left that way, the next
		// addition would parse once more and lose what was added in between.
		is_markup_pending = false;
	}
}

void RichTextLabel::set_use_bbcode(bool p_enable) {
	if (use_bbcode != p_enable) {
		use_bbcode = p_enable;
		// Shows `bbcode_text` from the start in the new mode, so whatever was added by calls is
		// lost.
		set_bbcode(String(bbcode_text));
	}
}

Error RichTextLabel::parse_bbcode(const String &p_bbcode) {
	clear();
	return append_bbcode(p_bbcode);
}

void RichTextLabel::_parse_again() {
	// Content from calls can't be made again from the markup, so a label that holds some is left
	// as it is.
	if (use_bbcode && _has_only_markup()) {
		// The text is the same as before. Without this `_show` would find nothing new to add and
		// the tags would not be read again.
		source.may_grow = false;
		_show_markup(true);
	}
}

void RichTextLabel::install_effect(Variant p_effect) {
	// Anything that is no effect turns into a null reference and is ignored.
	const Ref<RichTextEffect> effect = p_effect;
	if (effect.is_valid()) {
		custom_effects.push_back(effect);
		_parse_again();
	}
}

void RichTextLabel::set_effects(const Array &p_effects) {
	custom_effects.clear();
	for (int i = 0; i < p_effects.size(); ++i) {
		// Entries that are null are kept, so that `get_effects` returns an array of the same size.
		// The search below skips them.
		custom_effects.push_back(Ref<RichTextEffect>(p_effects[i]));
	}
	_parse_again();
}

Array RichTextLabel::get_effects() {
	Array effects;
	for (int i = 0; i < custom_effects.size(); ++i) {
		effects.push_back(custom_effects[i]);
	}
	return effects;
}

Ref<RichTextEffect> RichTextLabel::_find_custom_effect(const String &p_identifier) const {
	// If several effects share an identifier, the one added first is used.
	for (int i = 0; i < custom_effects.size(); ++i) {
		if (custom_effects[i].is_valid() && custom_effects[i]->get_identifier() == Variant(p_identifier)) {
			return custom_effects[i];
		}
	}
	return Ref<RichTextEffect>();
}

int RichTextLabel::_count_characters() const {
	int count = 0;
	// The counts come from the layout, so they are only right for lines that are laid out.
	for (const Line &line : open_frame->lines) {
		count += line.character_count;
	}
	return count;
}

void RichTextLabel::set_visible_characters(int p_amount) {
	// Outside of the tree the fonts aren't known yet.
	if (is_inside_tree() && !_lay_out()) {
		return;
	}
	// Any negative amount shows everything. Otherwise the part follows from the count: 50 of 200
	// characters give 0.25. Without any characters the old part stays.
	visible_characters = p_amount;
	is_part_uncounted = false;
	if (p_amount < 0) {
		percent_visible = 1;
	} else if (const int total = _count_characters(); total > 0) {
		percent_visible = float(p_amount) / total;
	}
	update();
}

void RichTextLabel::set_percent_visible(float p_percent) {
	if (is_inside_tree() && !_lay_out()) {
		return;
	}
	const bool is_part = p_percent >= 0 && p_percent < 1;
	// From 1 on, or below 0, everything is shown, which is stored as -1 and 1.
	visible_characters = is_part ? count_visible_characters(_count_characters(), p_percent) : -1;
	// The count may be wrong while lines are stale, so the flag records that the part has to be
	// turned into characters again.
	is_part_uncounted = is_part && _is_stale();
	percent_visible = is_part ? p_percent : 1;
	update();
}

int RichTextLabel::get_line_count() const { return int(open_frame->lines.size()); }

int RichTextLabel::get_visible_line_count() const { return is_visible() ? visible_line_count : 0; }

void RichTextLabel::set_meta_underline(bool p_enable) {
	meta_underlined = p_enable;
	update();
}

void RichTextLabel::set_tab_size(int p_spaces) {
	tab_size = p_spaces;
	_invalidate_all();
}

void RichTextLabel::set_fit_content_height(bool p_enabled) {
	if (fit_content_height != p_enabled) {
		fit_content_height = p_enabled;
		minimum_size_changed();
	}
}

void RichTextLabel::set_selection_enabled(bool p_enabled) {
	selection.enabled = p_enabled;
	if (!p_enabled && selection.active) {
		selection.active = false;
		update();
	}
	// A control gets key events only while it has the focus.
	set_focus_mode(p_enabled ? FOCUS_ALL : FOCUS_NONE);
}

void RichTextLabel::set_scroll_active(bool p_active) {
	if (scroll_active == p_active) {
		return;
	}
	scroll_active = p_active;
	if (VScrollBar *bar = scroll_bar.get()) {
		bar->set_drag_node_enabled(p_active);
	}
	update();
}

void RichTextLabel::set_scroll_follow(bool p_follow) {
	follow_end = p_follow;
	const VScrollBar *bar = scroll_bar.get();
	// Starts at once if there is nothing to scroll or the end is in view: with a maximum of 500
	// and a page of 100, that is from 400 on. Someone reading further up isn't moved until a new
	// text is shown.
	if (!bar || !bar->is_visible_in_tree() || bar->get_value() >= bar->get_max() - bar->get_page()) {
		following_end = true;
	}
}

void RichTextLabel::_bind_methods() {
	// The constructor connects to `_scroll_changed` by name, so the handlers are bound although
	// they are not public.
	ClassDB::bind_method({ "_gui_input" }, &RichTextLabel::_gui_input);
	ClassDB::bind_method({ "_scroll_changed" }, &RichTextLabel::_scroll_changed);
	ClassDB::bind_method({ "get_text" }, &RichTextLabel::get_text);
	ClassDB::bind_method({ "add_text", "text" }, &RichTextLabel::add_text);
	ClassDB::bind_method({ "set_text", "text" }, &RichTextLabel::set_text);
	// These defaults repeat those in the header, and both must be changed together.
	ClassDB::bind_method({ "add_image", "image", "width", "height" }, &RichTextLabel::add_image, 0, 0);
	ClassDB::bind_method({ "newline" }, &RichTextLabel::newline);
	ClassDB::bind_method({ "remove_line", "line" }, &RichTextLabel::remove_line);
	ClassDB::bind_method({ "push_font", "font" }, &RichTextLabel::push_font);
	ClassDB::bind_method({ "push_normal" }, &RichTextLabel::push_normal);
	ClassDB::bind_method({ "push_bold" }, &RichTextLabel::push_bold);
	ClassDB::bind_method({ "push_bold_italics" }, &RichTextLabel::push_bold_italics);
	ClassDB::bind_method({ "push_italics" }, &RichTextLabel::push_italics);
	ClassDB::bind_method({ "push_mono" }, &RichTextLabel::push_mono);
	ClassDB::bind_method({ "push_color", "color" }, &RichTextLabel::push_color);
	ClassDB::bind_method({ "push_align", "align" }, &RichTextLabel::push_align);
	ClassDB::bind_method({ "push_indent", "level" }, &RichTextLabel::push_indent);
	ClassDB::bind_method({ "push_list", "type" }, &RichTextLabel::push_list);
	ClassDB::bind_method({ "push_meta", "data" }, &RichTextLabel::push_meta);
	ClassDB::bind_method({ "push_underline" }, &RichTextLabel::push_underline);
	ClassDB::bind_method({ "push_strikethrough" }, &RichTextLabel::push_strikethrough);
	ClassDB::bind_method({ "push_table", "columns" }, &RichTextLabel::push_table);
	ClassDB::bind_method({ "set_table_column_expand", "column", "expand", "ratio" }, &RichTextLabel::set_table_column_expand);
	ClassDB::bind_method({ "push_cell" }, &RichTextLabel::push_cell);
	ClassDB::bind_method({ "pop" }, &RichTextLabel::pop);
	ClassDB::bind_method({ "clear" }, &RichTextLabel::clear);
	ClassDB::bind_method({ "set_meta_underline", "enable" }, &RichTextLabel::set_meta_underline);
	ClassDB::bind_method({ "is_meta_underlined" }, &RichTextLabel::is_meta_underlined);
	ClassDB::bind_method({ "set_override_selected_font_color", "override" }, &RichTextLabel::set_override_selected_font_color);
	ClassDB::bind_method({ "is_overriding_selected_font_color" }, &RichTextLabel::is_overriding_selected_font_color);
	ClassDB::bind_method({ "set_scroll_active", "active" }, &RichTextLabel::set_scroll_active);
	ClassDB::bind_method({ "is_scroll_active" }, &RichTextLabel::is_scroll_active);
	ClassDB::bind_method({ "set_scroll_follow", "follow" }, &RichTextLabel::set_scroll_follow);
	ClassDB::bind_method({ "is_scroll_following" }, &RichTextLabel::is_scroll_following);
	ClassDB::bind_method({ "get_v_scroll" }, &RichTextLabel::get_v_scroll);
	ClassDB::bind_method({ "scroll_to_line", "line" }, &RichTextLabel::scroll_to_line);
	ClassDB::bind_method({ "set_tab_size", "spaces" }, &RichTextLabel::set_tab_size);
	ClassDB::bind_method({ "get_tab_size" }, &RichTextLabel::get_tab_size);
	ClassDB::bind_method({ "set_fit_content_height", "enabled" }, &RichTextLabel::set_fit_content_height);
	ClassDB::bind_method({ "is_fit_content_height_enabled" }, &RichTextLabel::is_fit_content_height_enabled);
	ClassDB::bind_method({ "set_selection_enabled", "enabled" }, &RichTextLabel::set_selection_enabled);
	ClassDB::bind_method({ "is_selection_enabled" }, &RichTextLabel::is_selection_enabled);
	ClassDB::bind_method({ "parse_bbcode", "bbcode" }, &RichTextLabel::parse_bbcode);
	ClassDB::bind_method({ "append_bbcode", "bbcode" }, &RichTextLabel::append_bbcode);
	ClassDB::bind_method({ "set_bbcode", "text" }, &RichTextLabel::set_bbcode);
	ClassDB::bind_method({ "get_bbcode" }, &RichTextLabel::get_bbcode);
	ClassDB::bind_method({ "set_visible_characters", "amount" }, &RichTextLabel::set_visible_characters);
	ClassDB::bind_method({ "get_visible_characters" }, &RichTextLabel::get_visible_characters);
	ClassDB::bind_method({ "set_percent_visible", "percent_visible" }, &RichTextLabel::set_percent_visible);
	ClassDB::bind_method({ "get_percent_visible" }, &RichTextLabel::get_percent_visible);
	ClassDB::bind_method({ "get_total_character_count" }, &RichTextLabel::get_total_character_count);
	ClassDB::bind_method({ "set_use_bbcode", "enable" }, &RichTextLabel::set_use_bbcode);
	ClassDB::bind_method({ "is_using_bbcode" }, &RichTextLabel::is_using_bbcode);
	ClassDB::bind_method({ "get_line_count" }, &RichTextLabel::get_line_count);
	ClassDB::bind_method({ "get_visible_line_count" }, &RichTextLabel::get_visible_line_count);
	ClassDB::bind_method({ "get_content_height" }, &RichTextLabel::get_content_height);
	ClassDB::bind_method({ "parse_expressions_for_values", "expressions" }, &RichTextLabel::parse_expressions_for_values);
	ClassDB::bind_method({ "set_effects", "effects" }, &RichTextLabel::set_effects);
	ClassDB::bind_method({ "get_effects" }, &RichTextLabel::get_effects);
	ClassDB::bind_method({ "install_effect", "effect" }, &RichTextLabel::install_effect);

	BIND_GROUP("BBCode", "bbcode_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "bbcode_enabled"), "set_use_bbcode", "is_using_bbcode");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "bbcode_text", PROPERTY_HINT_MULTILINE_TEXT), "set_bbcode", "get_bbcode");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "visible_characters", PROPERTY_HINT_RANGE, "-1,128000,1"), "set_visible_characters",
			"get_visible_characters");
	BIND_PROPERTY(
			PropertyInfo(Variant::REAL, "percent_visible", PROPERTY_HINT_RANGE, "0,1,0.001"), "set_percent_visible", "get_percent_visible");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "meta_underlined"), "set_meta_underline", "is_meta_underlined");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "tab_size", PROPERTY_HINT_RANGE, "0,24,1"), "set_tab_size", "get_tab_size");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "text", PROPERTY_HINT_MULTILINE_TEXT), "set_text", "get_text");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "fit_content_height"), "set_fit_content_height", "is_fit_content_height_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "scroll_active"), "set_scroll_active", "is_scroll_active");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "scroll_following"), "set_scroll_follow", "is_scroll_following");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "selection_enabled"), "set_selection_enabled", "is_selection_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "override_selected_font_color"), "set_override_selected_font_color",
			"is_overriding_selected_font_color");
	BIND_PROPERTY(PropertyInfo(Variant::ARRAY, "custom_effects", PROPERTY_HINT_RESOURCE_TYPE, "17/17:RichTextEffect",
						  PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_SCRIPT_VARIABLE, "RichTextEffect"),
			"set_effects", "get_effects");

	for (const char *name : { "meta_clicked", "meta_hover_started", "meta_hover_ended" }) {
		// The argument can be of any type, just as `push_meta` takes any value.
		BIND_SIGNAL(MethodInfo(
				name, PropertyInfo(Variant::NIL, "meta", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_ANY_TYPE)));
	}

	BIND_ENUM_CONSTANT(ALIGN_LEFT);
	BIND_ENUM_CONSTANT(ALIGN_CENTER);
	BIND_ENUM_CONSTANT(ALIGN_RIGHT);
	BIND_ENUM_CONSTANT(ALIGN_FILL);
	BIND_ENUM_CONSTANT(LIST_NUMBERS);
	BIND_ENUM_CONSTANT(LIST_LETTERS);
	BIND_ENUM_CONSTANT(LIST_DOTS);
	// Scripts see the numbers of the enum, not the order here, so moving an entry in the enum
	// changes what they compare with.
	BIND_ENUM_CONSTANT(ITEM_FRAME);
	BIND_ENUM_CONSTANT(ITEM_TEXT);
	BIND_ENUM_CONSTANT(ITEM_IMAGE);
	BIND_ENUM_CONSTANT(ITEM_NEWLINE);
	BIND_ENUM_CONSTANT(ITEM_FONT);
	BIND_ENUM_CONSTANT(ITEM_COLOR);
	BIND_ENUM_CONSTANT(ITEM_UNDERLINE);
	BIND_ENUM_CONSTANT(ITEM_STRIKETHROUGH);
	BIND_ENUM_CONSTANT(ITEM_ALIGN);
	BIND_ENUM_CONSTANT(ITEM_INDENT);
	BIND_ENUM_CONSTANT(ITEM_LIST);
	BIND_ENUM_CONSTANT(ITEM_TABLE);
	BIND_ENUM_CONSTANT(ITEM_FADE);
	BIND_ENUM_CONSTANT(ITEM_SHAKE);
	BIND_ENUM_CONSTANT(ITEM_WAVE);
	BIND_ENUM_CONSTANT(ITEM_TORNADO);
	BIND_ENUM_CONSTANT(ITEM_RAINBOW);
	BIND_ENUM_CONSTANT(ITEM_CUSTOMFX);
	BIND_ENUM_CONSTANT(ITEM_META);
}
