// Containers that put all children in the same place, over each other.
#pragma once

#include "scene/gui/controls/container.h"

// Leaves the theme's margins free around them.
class MarginContainer : public Container {
	OBJECT_CLASS(MarginContainer, Container);

	struct Margins;
	Margins _get_margins() const;

protected:
	void _notification(int p_what);

public:
	Size2 get_minimum_size() const override;
};

// Gives them the size that they need, in the middle, or with their middle on its own upper left corner.
class CenterContainer : public Container {
	OBJECT_CLASS(CenterContainer, Container);

	bool use_top_left = false;

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	Size2 get_minimum_size() const override;

	void set_use_top_left(bool p_enable);
	bool is_using_top_left() const { return use_top_left; }
};

// Gives them a rectangle of a certain shape.
class AspectRatioContainer : public Container {
	OBJECT_CLASS(AspectRatioContainer, Container);

public:
	enum StretchMode : int {
		STRETCH_WIDTH_CONTROLS_HEIGHT,
		STRETCH_HEIGHT_CONTROLS_WIDTH,
		STRETCH_FIT,
		STRETCH_COVER,
	};
	enum AlignMode : int {
		ALIGN_BEGIN,
		ALIGN_CENTER,
		ALIGN_END,
	};

private:
	// Width by height.
	float ratio = 1;
	StretchMode stretch_mode = STRETCH_FIT;
	AlignMode alignment_horizontal = ALIGN_CENTER;
	AlignMode alignment_vertical = ALIGN_CENTER;

	// Of the rectangle; (0, 0) for a ratio that no rectangle has.
	Size2 _get_shape() const;

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	Size2 get_minimum_size() const override;

	void set_ratio(float p_ratio);
	float get_ratio() const { return ratio; }
	void set_stretch_mode(StretchMode p_mode);
	StretchMode get_stretch_mode() const { return stretch_mode; }
	void set_alignment_horizontal(AlignMode p_alignment);
	AlignMode get_alignment_horizontal() const { return alignment_horizontal; }
	void set_alignment_vertical(AlignMode p_alignment);
	AlignMode get_alignment_vertical() const { return alignment_vertical; }
};
