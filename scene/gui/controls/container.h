// The base of every control that places its children itself, and the simplest one.
//
// Whatever may change the layout asks for it with `queue_sort`: a child that comes, goes, moves, or needs another size, and the
// container's own size and theme. With the next flush of the message queue subclasses get NOTIFICATION_SORT_CHILDREN, once, and give
// each child its place with `fit_child_in_rect`. What the pass itself asks for is dropped, so that no layout goes on for ever.
#pragma once

#include "scene/gui/controls/control.h"

class Container : public Control {
	OBJECT_CLASS(Container, Control);

	QueuedCall sorting;
	// Layouts in the flush of the message queue that had the last one, and what they were made of when there were many.
	int sort_count = 0;
	uint32_t sorting_flush = 0;
	uint32_t circling_sizes = 0;
	// The one in which the container was laid out once more after that.
	uint32_t last_resumed_flush = 0;
	bool draw_background = false;
	Color background_color = Color(1, 0, 0, 1);

	void _sort_children();
	bool _is_sorting_in_circles();
	void _child_minsize_changed();

protected:
	static void _bind_methods();
	void _notification(int p_what);

	void on_child_added(Node *p_child) override;
	void on_child_removed(Node *p_child) override;
	void on_child_moved(Node *p_child) override;

	// For layouts that remember several children: placing one may free the others. Null once it is no child any more.
	Control *_find_child_by_id(ObjectID p_id) const;

public:
	enum {
		NOTIFICATION_SORT_CHILDREN = 50,
	};

	void queue_sort();
	// Fills the rectangle, or takes as much of it as the child needs, by the child's size flags.
	void fit_child_in_rect(Control *p_child, const Rect2 &p_rect);

	void set_draw_background(bool p_enabled) { draw_background = p_enabled; }
	void set_background_color(const Color &p_color) { background_color = p_color; }

	String get_configuration_warning() const override;
};

// Puts all children over each other into a panel.
class PanelContainer : public Container {
	OBJECT_CLASS(PanelContainer, Container);

	Ref<StyleBox> _get_panel() const;

protected:
	void _notification(int p_what);

public:
	Size2 get_minimum_size() const override;
};
