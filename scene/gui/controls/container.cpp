/*
 * Gathers requests for a new layout into one call through the message queue, and has subclasses
 * place the children when that call comes. Signals of the child controls end in queue_sort;
 * _sort_children then sends the notification, and emits the signal after it. A count of passes per
 * flush and a hash of the sizes stop layouts that keep causing each other. PanelContainer is one
 * such subclass: it gives each visible child the same rectangle inside its panel.
 */
#include "scene/gui/controls/container.h"

#include "core/object/class_db.h"
#include "core/object/message_queue.h"
#include "core/object/object_guard.h"
#include "scene/gui/styles/style_box.h"
#include "scene/tree/scene_string_names.h"

// In one flush of the message queue.
static constexpr int MANY_SORTS = 100;

static const SceneStringNames &names() { return *SceneStringNames::get_singleton(); }

void Container::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			// A pass that was asked for before the container left the tree was dropped.
			sorting.end();
			queue_sort();
			break;
		case NOTIFICATION_DRAW:
			if (draw_background) {
				draw_rect(Rect2(Point2(), get_size()), background_color);
			}
			break;
		case NOTIFICATION_VISIBILITY_CHANGED:
			if (is_visible_in_tree()) {
				queue_sort();
			}
			break;
		case NOTIFICATION_RESIZED:
		case NOTIFICATION_THEME_CHANGED: queue_sort(); break;
		case NOTIFICATION_INTERNAL_PROCESS:
			// What looked like a circle may have been many changes, the last of which isn't laid out yet. A circle soon rests again.
			set_process_internal(false);
			// Set one short of the limit: if the coming pass runs under this flush count it is
			// number 100, which samples the sizes afresh and lays out. Should the same sizes come
			// back after that, last_resumed_flush keeps _sort_children from resuming once more.
			sorting_flush = last_resumed_flush = MessageQueue::get_singleton()->get_flush_count();
			sort_count = MANY_SORTS - 1;
			queue_sort();
			break;
	}
}

void Container::queue_sort() {
	if (is_inside_tree()) {
		static const StringName method = StringName::create_static("_sort_children");
		sorting.ask([this] { return MessageQueue::get_singleton()->push_call(get_instance_id(), method, nullptr, 0); });
	}
}

// Widths and heights may depend on each other so that no layout suits both: the sizes that ask for one come again and again then, and the
// flush of the message queue would never end. Others may well ask for as many, such as a thread that adds rows.
bool Container::_is_sorting_in_circles() {
	const uint32_t flush = MessageQueue::get_singleton()->get_flush_count();
	sort_count = std::exchange(sorting_flush, flush) == flush ? sort_count + 1 : 1;
	if (sort_count < MANY_SORTS) {
		return false;
	}
	const auto add = [](const Size2 &p_size, uint32_t p_hash) {
		return hash_djb2_one_float(p_size.y, hash_djb2_one_float(p_size.x, p_hash));
	};
	uint32_t sizes = add(get_size(), 0);
	for (int i = 0; i < get_child_count(); ++i) {
		const Control *child = cast_to<Control>(get_child(i));
		// Reads the size that was told last, since get_combined_minimum_size may run scripts and
		// ask for more. Hidden children and plain nodes add a zero size, so that showing or hiding
		// one changes the hash.
		sizes = add(child && child->is_visible() ? child->get_told_minimum_size() : Size2(), sizes);
	}
	// Passes 1 to 99 go through unchecked, and pass 100 takes a sample. If the sizes alternate
	// between A and B, pass 100 stores A, 101 sees B and is laid out, and 102 sees A again: a
	// circle. Pass 200 samples anew, in case the sizes were still settling at 100.
	if (sort_count % MANY_SORTS == 0) {
		circling_sizes = sizes;
		return false;
	}
	return sizes == circling_sizes;
}

void Container::_sort_children() {
	if (!is_inside_tree()) {
		return;
	}
	if (_is_sorting_in_circles()) {
		// Ends the request although nothing was laid out, so that a later queue_sort can push a
		// call again.
		sorting.end();
		if (sorting_flush != last_resumed_flush) {
			set_process_internal(true);
		}
		return;
	}
	const ObjectGuard guard(this);
	// Placing children asks for nothing more, also when another call was waiting beside this one.
	sorting.begin();
	notification(NOTIFICATION_SORT_CHILDREN);
	if (guard) {
		emit_signal(names().sort_children);
	}
	if (guard) {
		sorting.end();
	}
}

// Asks for both, as a child may need another place even when the container's own minimum size
// stays the same.
void Container::_child_minsize_changed() {
	minimum_size_changed();
	queue_sort();
}

void Container::on_child_added(Node *p_child) {
	if (Control *child = cast_to<Control>(p_child)) {
		child->connect(names().size_flags_changed, this, "queue_sort");
		child->connect(names().minimum_size_changed, this, "_child_minsize_changed");
		child->connect(names().visibility_changed, this, "_child_minsize_changed");
		_child_minsize_changed();
	}
	// Last: who hears of the new theme may free the child.
	Control::on_child_added(p_child);
}

void Container::on_child_removed(Node *p_child) {
	Control::on_child_removed(p_child);
	if (Control *child = cast_to<Control>(p_child)) {
		// Mirrors the connections of on_child_added; one left standing would let a former child go
		// on asking for layouts here.
		child->disconnect(names().size_flags_changed, this, "queue_sort");
		child->disconnect(names().minimum_size_changed, this, "_child_minsize_changed");
		child->disconnect(names().visibility_changed, this, "_child_minsize_changed");
		_child_minsize_changed();
	}
}

void Container::on_child_moved(Node *p_child) {
	if (cast_to<Control>(p_child)) {
		_child_minsize_changed();
	}
}

void Container::fit_child_in_rect(Control *p_child, const Rect2 &p_rect) {
	FAIL_IF(!p_child);
	FAIL_IF(p_child->get_parent() != this);
	const ObjectGuard guard(p_child);
	const Size2 minimum = p_child->get_combined_minimum_size();
	if (!guard) {
		return;
	}
	Rect2 rect = p_rect;
	const int flags[] = { p_child->get_h_size_flags(), p_child->get_v_size_flags() };
	for (int axis = 0; axis < 2; ++axis) {
		if (!(flags[axis] & SIZE_FILL)) {
			rect.size[axis] = minimum[axis];
			// In 100 pixels from x = 10, a minimum of 41 leaves 59: the child starts at 69 with
			// SIZE_SHRINK_END, at 10 + 29 = 39 with SIZE_SHRINK_CENTER, and at 10 with neither.
			// When the child needs more than there is, the spare is negative and moves it back.
			const float spare = p_rect.size[axis] - minimum[axis];
			if (flags[axis] & SIZE_SHRINK_END) {
				rect.position[axis] += spare;
			} else if (flags[axis] & SIZE_SHRINK_CENTER) {
				rect.position[axis] += Math::floor(spare * 0.5);
			}
		}
	}
	p_child->fit_in_container(rect);
}

Control *Container::_find_child_by_id(ObjectID p_id) const {
	Control *child = cast_to<Control>(ObjectDB::get_instance(p_id));
	return child && child->get_parent() == this ? child : nullptr;
}

String Container::get_configuration_warning() const {
	String warning = Control::get_configuration_warning();
	if (get_class() == "Container" && get_script().is_null() && !warning.empty()) {
		warning += "\n\n";
	}
	return warning;
}

void Container::_bind_methods() {
	ClassDB::bind_method({ "_sort_children" }, &Container::_sort_children);
	ClassDB::bind_method({ "_child_minsize_changed" }, &Container::_child_minsize_changed);
	ClassDB::bind_method({ "queue_sort" }, &Container::queue_sort);
	ClassDB::bind_method({ "fit_child_in_rect", "child", "rect" }, &Container::fit_child_in_rect);

	BIND_CONSTANT(NOTIFICATION_SORT_CHILDREN);
	BIND_SIGNAL(MethodInfo("sort_children"));
}

Ref<StyleBox> PanelContainer::_get_panel() const {
	static const StringName panel = StringName::create_static("panel");
	static const StringName panel_container = StringName::create_static("PanelContainer");
	// The lookup without a type covers overrides and the control's own class; a subclass without a
	// panel of its own gets that of PanelContainer.
	return has_stylebox(panel) ? get_stylebox(panel) : get_stylebox(panel, panel_container);
}

// Shared by measuring and placing, so that the children that count for the size are those that get
// a place.
static Control *as_placed_child(Node *p_node) {
	Control *control = Object::cast_to<Control>(p_node);
	return control && control->is_visible_in_tree() && !control->is_set_as_toplevel() ? control : nullptr;
}

// Takes the largest width and the largest height separately, then adds the panel: children of 40 x
// 10 and 20 x 30 in a panel that needs 8 x 8 make 48 x 38.
Size2 PanelContainer::get_minimum_size() const {
	Size2 size;
	for (int i = 0; i < get_child_count(); ++i) {
		if (const Control *child = as_placed_child(get_child(i))) {
			const Size2 minimum = child->get_combined_minimum_size();
			size = Size2(MAX(size.x, minimum.x), MAX(size.y, minimum.y));
		}
	}
	const Ref<StyleBox> panel = _get_panel();
	return panel.is_valid() ? size + panel->get_minimum_size() : size;
}

void PanelContainer::_notification(int p_what) {
	if (p_what == NOTIFICATION_DRAW) {
		const Ref<StyleBox> panel = _get_panel();
		if (panel.is_valid()) {
			panel->draw(get_canvas_item(), Rect2(Point2(), get_size()));
		}
	} else if (p_what == NOTIFICATION_SORT_CHILDREN) {
		const Ref<StyleBox> panel = _get_panel();
		Rect2 content(Point2(), get_size());
		if (panel.is_valid()) {
			content = Rect2(panel->get_offset(), content.size - panel->get_minimum_size());
		}
		const ObjectGuard guard(this);
		// Placing a child can run handlers that free this container or change its children, so the
		// guard and the count are checked again in each round.
		for (int i = 0; guard && i < get_child_count(); ++i) {
			if (Control *child = as_placed_child(get_child(i))) {
				fit_child_in_rect(child, content);
			}
		}
	}
}
