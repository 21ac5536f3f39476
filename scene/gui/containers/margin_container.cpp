#include "scene/gui/containers/margin_container.h"

#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"

// Hidden ones are placed, too.
static Control *as_placed_child(Node *p_node) {
	Control *control = Object::cast_to<Control>(p_node);
	return control && !control->is_set_as_toplevel() ? control : nullptr;
}

static Size2 get_largest_minimum(const Container *p_container) {
	Size2 size;
	for (int i = 0; i < p_container->get_child_count(); ++i) {
		const Control *child = as_placed_child(p_container->get_child(i));
		if (child && child->is_visible()) {
			const Size2 minimum = child->get_combined_minimum_size();
			size = Size2(MAX(size.x, minimum.x), MAX(size.y, minimum.y));
		}
	}
	return size;
}

// Gives each child the rectangle that `p_get_rect` makes for its minimum size.
template <typename GetRect>
static void place_children(Container *p_container, GetRect p_get_rect) {
	const ObjectGuard guard(p_container);
	for (int i = 0; guard && i < p_container->get_child_count(); ++i) {
		Control *child = as_placed_child(p_container->get_child(i));
		if (!child) {
			continue;
		}
		const ObjectGuard child_guard(child);
		const Size2 minimum = child->get_combined_minimum_size();
		if (guard && child_guard && child->get_parent() == p_container) {
			p_container->fit_child_in_rect(child, p_get_rect(minimum));
		}
	}
}

struct MarginContainer::Margins {
	int left, top, right, bottom;
};

MarginContainer::Margins MarginContainer::_get_margins() const {
	return { get_constant("margin_left"_name), get_constant("margin_top"_name), get_constant("margin_right"_name),
		get_constant("margin_bottom"_name) };
}

void MarginContainer::_notification(int p_what) {
	if (p_what == NOTIFICATION_THEME_CHANGED) {
		minimum_size_changed();
	} else if (p_what == NOTIFICATION_SORT_CHILDREN) {
		const auto [left, top, right, bottom] = _get_margins();
		const Size2 size = get_size();
		const Rect2 rect(left, top, to_pixels(size.x - left - right), to_pixels(size.y - top - bottom));
		place_children(this, [&](const Size2 &) { return rect; });
	}
}

Size2 MarginContainer::get_minimum_size() const {
	const auto [left, top, right, bottom] = _get_margins();
	return get_largest_minimum(this) + Size2(int64_t(left) + right, int64_t(top) + bottom);
}

void CenterContainer::_notification(int p_what) {
	if (p_what == NOTIFICATION_SORT_CHILDREN) {
		const Size2 room = use_top_left ? Size2() : get_size();
		place_children(this, [&](const Size2 &p_minimum) { return Rect2(((room - p_minimum) * 0.5).floor(), p_minimum); });
	}
}

Size2 CenterContainer::get_minimum_size() const { return use_top_left ? Size2() : get_largest_minimum(this); }

void CenterContainer::set_use_top_left(bool p_enable) {
	if (use_top_left == p_enable) {
		return;
	}
	use_top_left = p_enable;
	minimum_size_changed();
	queue_sort();
}

void CenterContainer::_bind_methods() {
	ClassDB::bind_method({ "set_use_top_left", "enable" }, &CenterContainer::set_use_top_left);
	ClassDB::bind_method({ "is_using_top_left" }, &CenterContainer::is_using_top_left);

	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "use_top_left"), "set_use_top_left", "is_using_top_left");
}

Size2 AspectRatioContainer::_get_shape() const {
	if (!(ratio > 0)) {
		return Size2();
	}
	const float height_at_full_width = get_size().x / ratio;
	const float height = get_size().y;
	float scale = 1;
	switch (stretch_mode) {
		case STRETCH_WIDTH_CONTROLS_HEIGHT: scale = height_at_full_width; break;
		case STRETCH_HEIGHT_CONTROLS_WIDTH: scale = height; break;
		case STRETCH_FIT: scale = MIN(height_at_full_width, height); break;
		case STRETCH_COVER: scale = MAX(height_at_full_width, height); break;
	}
	return Size2(ratio * scale, scale);
}

static float get_share_before(AspectRatioContainer::AlignMode p_alignment) {
	switch (p_alignment) {
		case AspectRatioContainer::ALIGN_BEGIN: return 0;
		case AspectRatioContainer::ALIGN_END: return 1;
		case AspectRatioContainer::ALIGN_CENTER: break;
	}
	return 0.5f;
}

void AspectRatioContainer::_notification(int p_what) {
	if (p_what == NOTIFICATION_SORT_CHILDREN) {
		const Size2 shape = _get_shape();
		const Vector2 before(get_share_before(alignment_horizontal), get_share_before(alignment_vertical));
		const Size2 room = get_size();
		place_children(this, [&](const Size2 &p_minimum) {
			const Size2 size(MAX(shape.x, p_minimum.x), MAX(shape.y, p_minimum.y));
			return Rect2((room - size) * before, size);
		});
	}
}

Size2 AspectRatioContainer::get_minimum_size() const { return get_largest_minimum(this); }

void AspectRatioContainer::set_ratio(float p_ratio) {
	ratio = p_ratio;
	queue_sort();
}

void AspectRatioContainer::set_stretch_mode(StretchMode p_mode) {
	stretch_mode = p_mode;
	queue_sort();
}

void AspectRatioContainer::set_alignment_horizontal(AlignMode p_alignment) {
	alignment_horizontal = p_alignment;
	queue_sort();
}

void AspectRatioContainer::set_alignment_vertical(AlignMode p_alignment) {
	alignment_vertical = p_alignment;
	queue_sort();
}

void AspectRatioContainer::_bind_methods() {
	ClassDB::bind_method({ "set_ratio", "ratio" }, &AspectRatioContainer::set_ratio);
	ClassDB::bind_method({ "get_ratio" }, &AspectRatioContainer::get_ratio);
	ClassDB::bind_method({ "set_stretch_mode", "stretch_mode" }, &AspectRatioContainer::set_stretch_mode);
	ClassDB::bind_method({ "get_stretch_mode" }, &AspectRatioContainer::get_stretch_mode);
	ClassDB::bind_method({ "set_alignment_horizontal", "alignment_horizontal" }, &AspectRatioContainer::set_alignment_horizontal);
	ClassDB::bind_method({ "get_alignment_horizontal" }, &AspectRatioContainer::get_alignment_horizontal);
	ClassDB::bind_method({ "set_alignment_vertical", "alignment_vertical" }, &AspectRatioContainer::set_alignment_vertical);
	ClassDB::bind_method({ "get_alignment_vertical" }, &AspectRatioContainer::get_alignment_vertical);

	BIND_PROPERTY(PropertyInfo(Variant::REAL, "ratio"), "set_ratio", "get_ratio");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "stretch_mode", PROPERTY_HINT_ENUM, "Width controls height,Height controls width,Fit,Cover"),
			"set_stretch_mode", "get_stretch_mode");
	BIND_GROUP("Alignment", "alignment_");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "alignment_horizontal", PROPERTY_HINT_ENUM, "Begin,Center,End"), "set_alignment_horizontal",
			"get_alignment_horizontal");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "alignment_vertical", PROPERTY_HINT_ENUM, "Begin,Center,End"), "set_alignment_vertical",
			"get_alignment_vertical");

	BIND_ENUM_CONSTANT(STRETCH_WIDTH_CONTROLS_HEIGHT);
	BIND_ENUM_CONSTANT(STRETCH_HEIGHT_CONTROLS_WIDTH);
	BIND_ENUM_CONSTANT(STRETCH_FIT);
	BIND_ENUM_CONSTANT(STRETCH_COVER);
	BIND_ENUM_CONSTANT(ALIGN_BEGIN);
	BIND_ENUM_CONSTANT(ALIGN_CENTER);
	BIND_ENUM_CONSTANT(ALIGN_END);
}
