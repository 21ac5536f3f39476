// Effects for single characters of marked-up text, written as scripts. A `RichTextEffect` is used by a tag with the name that its
// script has in "bbcode", or else by the name of the script's file. "_process_custom_fx" is called for each character at each drawing.
#pragma once

#include "core/math/color.h"
#include "core/object/resource.h"
#include "core/variant/dictionary.h"

// One character, as it would be drawn so far, for an effect to change.
class CharFXTransform : public Reference {
	OBJECT_CLASS(CharFXTransform, Reference);

protected:
	static void _bind_methods();

public:
	// In its run of text, and in the whole label.
	uint64_t relative_index = 0;
	uint64_t absolute_index = 0;
	bool visibility = true;
	Vector2 offset;
	Color color = Color(0, 0, 0, 1);
	CharType character = 0;
	double elapsed_time = 0;
	// What the tag says, and what the script keeps there.
	Dictionary environment;

	uint64_t get_relative_index() { return relative_index; }
	void set_relative_index(uint64_t p_index) { relative_index = p_index; }
	uint64_t get_absolute_index() { return absolute_index; }
	void set_absolute_index(uint64_t p_index) { absolute_index = p_index; }
	double get_elapsed_time() { return elapsed_time; }
	void set_elapsed_time(double p_time) { elapsed_time = p_time; }
	bool is_visible() { return visibility; }
	void set_visibility(bool p_visibility) { visibility = p_visibility; }
	Vector2 get_offset() { return offset; }
	void set_offset(const Vector2 &p_offset) { offset = p_offset; }
	Color get_color() { return color; }
	void set_color(const Color &p_color) { color = p_color; }
	Dictionary get_environment() { return environment; }
	void set_environment(const Dictionary &p_environment) { environment = p_environment; }
	int get_character() { return character; }
	void set_character(int p_character) { character = CharType(p_character); }
};

class RichTextEffect : public Resource {
	OBJECT_CLASS(RichTextEffect, Resource);

public:
	// Nil without a script.
	Variant get_identifier() const;
	// False ends the effects of scripts for the rest of the run.
	bool run_custom_fx(const Ref<CharFXTransform> &p_char);
};
