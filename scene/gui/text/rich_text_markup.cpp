/*
 * Turns BBCode into the items of a RichTextLabel. append_bbcode hands the text to _add_markup,
 * which walks from bracket to bracket, adds the plain stretches as text and keeps a stack of open
 * tags for closing tags to match. Tags that depend on the text behind them, or on whether bold,
 * italics or an indent is open, are handled right there. The others go to _push_tag, and what that
 * refuses is tried as a custom effect, with its settings turned into typed values by
 * parse_expressions_for_values. A tag that none of them knows comes out as text.
 */
#include "core/resources/named_resource.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/text/rich_text_items.h"
#include "scene/textures/named_picture.h"

static const struct {
	const char *name;
	Color color;
} NAMED_COLORS[] = {
	{ "aqua", Color(0, 1, 1) },
	{ "black", Color(0, 0, 0) },
	{ "blue", Color(0, 0, 1) },
	{ "fuchsia", Color(1, 0, 1) },
	{ "gray", Color(0.5, 0.5, 0.5) },
	{ "grey", Color(0.5, 0.5, 0.5) },
	{ "green", Color(0, 0.5, 0) },
	{ "lime", Color(0, 1, 0) },
	{ "maroon", Color(0.5, 0, 0) },
	{ "navy", Color(0, 0, 0.5) },
	{ "olive", Color(0.5, 0.5, 0) },
	{ "purple", Color(0.5, 0, 0.5) },
	{ "red", Color(1, 0, 0) },
	{ "silver", Color(0.75, 0.75, 0.75) },
	{ "teal", Color(0, 0.5, 0.5) },
	{ "white", Color(1, 1, 1) },
	{ "yellow", Color(1, 1, 0) },
};

static Color get_tag_color(const String &p_text, const Color &p_default) {
	if (p_text.begins_with("#")) {
		return Color::html(p_text);
	}
	for (const auto &named : NAMED_COLORS) {
		if (p_text == named.name) {
			return named.color;
		}
	}
	// An unknown name still gives a color, so the tag opens its scope and the closing tag has an
	// item to pop.
	return p_default;
}

// The last "name=value" counts.
static String get_setting(const Vector<String> &p_words, const String &p_prefix, const char *p_default) {
	// From the back, so "rate=5 rate=9" gives "9". Word 0 is the tag's own name and is left out.
	for (int i = p_words.size() - 1; i > 0; --i) {
		if (p_words[i].begins_with(p_prefix)) {
			return p_words[i].substr(p_prefix.length());
		}
	}
	return p_default;
}

// Tries color, node path, truth value and number in that order; what fits none of them stays a
// string.
static Variant get_value(const String &p_text) {
	const int length = p_text.length();
	const auto is_digit = [&](int p_at) { return p_text[p_at] >= '0' && p_text[p_at] <= '9'; };
	if (p_text[0] == '#' && (length == 4 || length == 7) && Color::html_is_valid(p_text)) {
		return Color::html(p_text);
	}
	if (p_text[0] == '$') {
		return NodePath(p_text.substr(1));
	}
	if (p_text == "true" || p_text == "false") {
		return p_text == "true";
	}
	// Any one character may stand before a number, and a minus before that.
	for (int begin = 0; begin <= (p_text[0] == '-' ? 2 : 1); ++begin) {
		int at = begin;
		while (is_digit(at)) {
			++at;
		}
		// A dot counts only with a digit behind it, and the digits must reach the end. "1.5" is
		// read from 0 and ".5" from 1, while "1." and "12px" stay text.
		if (at > begin && p_text[at] == '.' && is_digit(at + 1)) {
			for (++at; is_digit(at);) {
				++at;
			}
		}
		if (at > begin && at == length) {
			return p_text.to_double();
		}
	}
	return p_text;
}

Dictionary RichTextLabel::parse_expressions_for_values(const Vector<String> &p_expressions) {
	Dictionary result;
	for (int i = 0; i < p_expressions.size(); ++i) {
		const Vector<String> parts = p_expressions[i].split("=");
		// A word without exactly one "=" ends the reading, but the pairs before it are kept: of
		// "a=1", "b", "c=2" just a is returned.
		if (parts.size() != 2) {
			return result;
		}
		Array values;
		const Vector<String> texts = parts[1].split(",", false);
		for (int j = 0; j < texts.size(); ++j) {
			values.push_back(get_value(texts[j]));
		}
		// "a=1,2" gives an array, "a=1" the bare number, and "a=" no entry, because empty pieces
		// are dropped.
		if (values.size() > 0) {
			result[parts[0]] = values.size() == 1 ? values[0] : Variant(values);
		}
	}
	return result;
}

// Tags that open a scope and need nothing but themselves.
bool RichTextLabel::_push_tag(const String &p_tag, const Vector<String> &p_words) {
	const String name = p_words.size() > 0 ? p_words[0] : String();
	const auto get = [&](const char *p_prefix, const char *p_default) { return get_setting(p_words, p_prefix, p_default); };
	// Tells whether the tag was known and its scope opened, moving or not. False sends _add_markup
	// on to the custom effects.
	bool is_moving = true;
	if (p_tag == "code") {
		push_font(get_font("mono_font"_name));
	} else if (p_tag.begins_with("table=")) {
		push_table(MAX(p_tag.substr(6).to_int(), 1));
	} else if (p_tag == "cell") {
		push_cell();
	} else if (p_tag.begins_with("cell=")) {
		set_table_column_expand(_get_current_table_column(), true, MAX(p_tag.substr(5).to_int(), 1));
		push_cell();
	} else if (p_tag == "u") {
		push_underline();
	} else if (p_tag == "s") {
		push_strikethrough();
	} else if (p_tag == "center") {
		push_align(ALIGN_CENTER);
	} else if (p_tag == "fill") {
		push_align(ALIGN_FILL);
	} else if (p_tag == "right") {
		push_align(ALIGN_RIGHT);
	} else if (p_tag == "ul") {
		push_list(LIST_DOTS);
	} else if (p_tag == "ol") {
		push_list(LIST_NUMBERS);
	} else if (p_tag.begins_with("url=")) {
		push_meta(p_tag.substr(4));
	} else if (p_tag.begins_with("color=")) {
		push_color(get_tag_color(p_tag.substr(6), get_color("default_color"_name)));
	} else if (p_tag.begins_with("font=")) {
		const Ref<Font> font = NamedResource::load(p_tag.substr(5), "Font");
		// A font that can't be loaded is replaced, not skipped: the closing tag will pop an item,
		// so one must be pushed.
		push_font(font.is_valid() ? font : get_font("normal_font"_name));
	} else if (name == "fade") {
		// Settings are found by their prefix, so they may stand in any order, and a missing one
		// gets the default given here.
		ItemFade *item = new ItemFade;
		item->start = get("start=", "0").to_int();
		item->length = get("length=", "10").to_int();
		_attach_item(item, true);
	} else if (name == "shake") {
		ItemShake *item = new ItemShake;
		item->level = get("level=", "5").to_int();
		item->rate = get("rate=", "20").to_float();
		_attach_item(item, true);
		set_process_internal(true);
	} else if (name == "wave") {
		ItemWave *item = new ItemWave;
		item->amplitude = get("amp=", "20").to_float();
		item->frequency = get("freq=", "5").to_float();
		_attach_item(item, true);
		set_process_internal(true);
	} else if (name == "tornado") {
		ItemTornado *item = new ItemTornado;
		item->radius = get("radius=", "10").to_float();
		item->frequency = get("freq=", "1").to_float();
		_attach_item(item, true);
		set_process_internal(true);
	} else if (name == "rainbow") {
		ItemRainbow *item = new ItemRainbow;
		item->saturation = get("sat=", "0.8").to_float();
		item->value = get("val=", "0.8").to_float();
		item->frequency = get("freq=", "1").to_float();
		_attach_item(item, true);
		set_process_internal(true);
	} else {
		is_moving = false;
	}
	return is_moving;
}

Error RichTextLabel::append_bbcode(const String &p_bbcode) {
	_add_markup(p_bbcode);
	return OK;
}

bool RichTextLabel::_add_markup(const String &p_markup) {
	const String text = p_markup;
	const int length = text.length();
	// The newest one last.
	LocalVector<String> open_tags;
	bool in_bold = false;
	bool in_italics = false;
	int indent_level = 0;
	// Off until a moving tag switches it on again. The check at the end does the same when
	// moving_items isn't empty, even if this markup holds no such tag.
	set_process_internal(false);

	// Known once none is left, so that a text full of "[" is not searched again and again.
	int last_bracket = text.rfind("]");
	for (int at = 0; at < length;) {
		const int found = text.find_char('[', at);
		const int begin = found < 0 ? length : found;
		if (begin > at) {
			add_text(text.substr(at, begin - at));
		}
		if (begin == length) {
			break;
		}
		// No "]" follows, so the rest can't hold a tag.
		if (last_bracket < begin) {
			add_text(text.substr(begin));
			break;
		}
		const int end = text.find_char(']', begin);
		const String tag = text.substr(begin + 1, end - begin - 1);
		at = end + 1;

		if (tag.begins_with("/") && !open_tags.empty()) {
			const String newest = open_tags[open_tags.size() - 1];
			if (newest == "b") {
				in_bold = false;
			} else if (newest == "i") {
				in_italics = false;
			} else if (newest == "indent") {
				--indent_level;
			}
			// A closing tag that doesn't fit the newest open one is shown as text. `at` stays on
			// the "]", which comes out with the text behind it, and the open tag stays open.
			if (newest != tag.substr(1)) {
				add_text("[" + tag);
				at = end;
				continue;
			}
			open_tags.remove(open_tags.size() - 1);
			// An image opens no scope, so there is nothing to pop for it.
			if (tag != "/img") {
				pop();
			}
			continue;
		}

		const Vector<String> words = tag.split(" ", false);
		const auto get_content_end = [&] {
			const int next = text.find_char('[', end);
			return next < 0 ? length : next;
		};
		// "color=red" is remembered as "color", to be compared with "[/color]".
		String name = words.size() > 0 ? words[0].split("=")[0] : String();
		if (tag == "b") {
			in_bold = true;
			push_font(get_font(in_italics ? "bold_italics_font"_name : "bold_font"_name));
		} else if (tag == "i") {
			in_italics = true;
			push_font(get_font(in_bold ? "bold_italics_font"_name : "italics_font"_name));
		} else if (tag == "indent") {
			push_indent(++indent_level);
		} else if (tag == "url") {
			// `at` stays right behind the tag, so the same text becomes the link's target and, in
			// the next round, its visible text.
			push_meta(text.substr(end + 1, get_content_end() - end - 1));
		} else if (tag == "img" || tag.begins_with("img=")) {
			// Moves past the path, so that it isn't shown as text.
			at = get_content_end();
			const Ref<Texture> image = load_named_picture(text.substr(end + 1, at - end - 1), "Texture");
			const String size = tag.substr(4);
			// "img=20x30" gives width 20 and height 30, "img=20" gives width 20 and height 0.
			const int cross = size.find_char('x');
			if (image.is_valid()) {
				add_image(image, (cross < 0 ? size : size.left(cross)).to_int(), cross < 0 ? 0 : size.substr(cross + 1).to_int());
			}
			name = "img";
		} else if (!_push_tag(tag, words)) {
			Ref<RichTextEffect> effect;
			Dictionary environment;
			if (words.size() > 0) {
				Vector<String> expressions = words;
				expressions.remove(0);
				environment = parse_expressions_for_values(expressions);
				effect = _find_custom_effect(words[0]);
			}
			if (effect.is_null()) {
				// Just the bracket is text, and reading goes on right behind it, so that a tag
				// further in is still found: "[a [b]" shows "[a " and then opens bold.
				add_text("[");
				at = begin + 1;
				continue;
			}
			name = words[0];
			_push_custom_effect(effect, environment);
			set_process_internal(true);
		}
		open_tags.push_back(name);
	}

	if (!moving_items.empty()) {
		set_process_internal(true);
	}
	// True if each opened tag was closed and no "[" stands behind the last "]".
	return open_tags.empty() && indent_level == 0 && text.find_char('[', last_bracket + 1) < 0;
}
