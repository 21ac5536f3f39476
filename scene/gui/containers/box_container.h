// Puts its children in a row or a column. Those that expand share what is left, by their stretch ratios.
#pragma once

#include "scene/gui/controls/container.h"

class MarginContainer;

class BoxContainer : public Container {
	OBJECT_CLASS(BoxContainer, Container);

public:
	// Of the children, when none of them expands.
	enum AlignMode : int {
		ALIGN_BEGIN,
		ALIGN_CENTER,
		ALIGN_END,
	};

private:
	const bool vertical;
	AlignMode alignment = ALIGN_BEGIN;

	void _resort();

protected:
	static void _bind_methods();
	void _notification(int p_what);

	explicit BoxContainer(bool p_vertical);

public:
	Size2 get_minimum_size() const override;

	// Takes the room that is left, at the beginning or at the end.
	void add_spacer(bool p_begin);
	void set_alignment(AlignMode p_alignment);
	AlignMode get_alignment() const { return alignment; }
};

class HBoxContainer : public BoxContainer {
	OBJECT_CLASS(HBoxContainer, BoxContainer);

public:
	HBoxContainer() : BoxContainer(false) {}
};

class VBoxContainer : public BoxContainer {
	OBJECT_CLASS(VBoxContainer, BoxContainer);

public:
	VBoxContainer() : BoxContainer(true) {}

	// Below a line of text. Returns what the control was put into.
	MarginContainer *add_captioned_child(const String &p_caption, Control *p_control, bool p_expand = false);
};
