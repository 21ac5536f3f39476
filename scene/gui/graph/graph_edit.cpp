/*
 * Builds the graph editor's parts and keeps its connection list, zoom, scroll ranges and child
 * order. The two scroll bars hold the scroll position, and both zooming and resizing go through
 * `_update_scroll`, which refits the bars to the nodes and queues `_update_scroll_offset` to place
 * them. Signals and queued calls reach the methods by name, so these must be bound in
 * `_bind_methods`. Many setters call out to listeners that may free the editor or a child, which
 * is why `ObjectGuard` is checked before members are touched again.
 */
#include "scene/gui/graph/graph_edit.h"

#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/graph/graph_edit_minimap.h"
#include "scene/gui/graph/graph_node.h"
#include "scene/tree/call_soon.h"

static constexpr double ZOOM_STEP = 1.2;
// Three steps of 1.2 either way from 1, so the zoom runs from about 0.579 to 1.728.
static constexpr double ZOOM_MIN = 1 / ZOOM_STEP / ZOOM_STEP / ZOOM_STEP;
static constexpr double ZOOM_MAX = ZOOM_STEP * ZOOM_STEP * ZOOM_STEP;

GraphEdit::GraphEdit() {
	set_focus_mode(FOCUS_ALL);

	// The top layer comes first because the bars, the toolbar and the minimap all become its
	// children. Each part is stored before `add_child`, since adding a child to the editor runs
	// `on_child_added`, which already looks up `top_layer`, `connections_layer` and `minimap`.
	GraphEditFilter *top = memnew(GraphEditFilter(this));
	top_layer = ChildPart<GraphEditFilter>(top);
	add_child(top);
	top->set_mouse_filter(MOUSE_FILTER_PASS);
	top->set_anchors_and_margins_preset(PRESET_WIDE);
	top->connect("draw"_name, this, "_top_layer_draw"_name);
	top->connect("gui_input"_name, this, "_top_layer_input"_name);

	Control *layer = memnew(Control);
	connections_layer = ChildPart<Control>(layer);
	add_child(layer);
	layer->connect("draw"_name, this, "_connections_layer_draw"_name);
	layer->set_name("CLAYER");
	// The layer has no size, and the curves lie anywhere.
	layer->set_visibility_clip_disabled(true);
	// The layer only shows curves; pointer events go past it to the nodes and the editor.
	layer->set_mouse_filter(MOUSE_FILTER_IGNORE);

	HScrollBar *horizontal = memnew(HScrollBar);
	VScrollBar *vertical = memnew(VScrollBar);
	h_scroll = ChildPart<HScrollBar>(horizontal);
	v_scroll = ChildPart<VScrollBar>(vertical);
	horizontal->set_name("_h_scroll");
	vertical->set_name("_v_scroll");
	for (Range *bar : { static_cast<Range *>(horizontal), static_cast<Range *>(vertical) }) {
		top->add_child(bar);
		// A wide range lets the bars scroll before the first update.
		bar->set_min(-10000);
		bar->set_max(10000);
		// Connected after the range is set, so this setup cannot run `_scroll_moved`.
		bar->connect("value_changed"_name, this, "_scroll_moved"_name);
	}
	_make_toolbar();
	_make_minimap();
	set_clip_contents(true);
}

// Needs `zoom_hbox` to be set, because the button goes straight into that row; the order of calls
// is therefore the order of the buttons. `p_method` is called by name and has to be bound.
ToolButton *GraphEdit::_add_tool_button(const String &p_tooltip, const StringName &p_method) {
	ToolButton *button = memnew(ToolButton);
	zoom_hbox.get()->add_child(button);
	button->set_tooltip(p_tooltip);
	button->connect("pressed"_name, this, p_method);
	// Without focus, a click on the button leaves the keyboard with the editor.
	button->set_focus_mode(FOCUS_NONE);
	return button;
}

void GraphEdit::_make_toolbar() {
	HBoxContainer *row = memnew(HBoxContainer);
	zoom_hbox = ChildPart<HBoxContainer>(row);
	top_layer.get()->add_child(row);
	row->set_position(Vector2(10, 10));
	zoom_minus_button = ChildPart<ToolButton>(_add_tool_button(tr("Zoom Out"), "_zoom_minus"_name));
	zoom_reset_button = ChildPart<ToolButton>(_add_tool_button(tr("Zoom Reset"), "_zoom_reset"_name));
	zoom_plus_button = ChildPart<ToolButton>(_add_tool_button(tr("Zoom In"), "_zoom_plus"_name));

	ToolButton *snap = _add_tool_button(tr("Enable snap and show grid."), "_snap_toggled"_name);
	snap_button = ChildPart<ToolButton>(snap);
	snap->set_toggle_mode(true);
	snap->set_pressed(true);

	SpinBox *amount = memnew(SpinBox);
	snap_amount = ChildPart<SpinBox>(amount);
	// The same lower limit as the check in `set_snap`; change both together.
	amount->set_min(5);
	amount->set_max(100);
	amount->set_step(1);
	amount->set_value(20);
	// Connected after the limits and the value are set, so filling in the defaults does not call
	// back into the editor.
	amount->connect("value_changed"_name, this, "_snap_value_changed"_name);
	row->add_child(amount);

	Button *map = memnew(Button);
	minimap_button = ChildPart<Button>(map);
	map->set_flat(true);
	map->set_toggle_mode(true);
	map->set_tooltip(tr("Enable grid minimap."));
	map->connect("pressed"_name, this, "_minimap_toggled"_name);
	map->set_pressed(true);
	map->set_focus_mode(FOCUS_NONE);
	row->add_child(map);
}

void GraphEdit::_make_minimap() {
	GraphEditMinimap *map = memnew(GraphEditMinimap(this));
	minimap = ChildPart<GraphEditMinimap>(map);
	top_layer.get()->add_child(map);
	map->set_name("_minimap");
	map->set_modulate(Color(1, 1, 1, 0.65f));
	map->set_mouse_filter(MOUSE_FILTER_PASS);
	map->set_custom_minimum_size(Vector2(50, 50));
	set_minimap_size(Vector2(240, 160));
	map->connect("draw"_name, this, "_minimap_draw"_name);
}

// Works in two passes: first it collects the ids of the present nodes from the last child to the
// first, then it looks each one up again just before the call. `p_call` may thus add, move or free
// children without upsetting the loop; nodes added meanwhile are not visited.
bool GraphEdit::_for_each_node(const std::function<void(GraphNode *)> &p_call) {
	const ObjectGuard guard(this);
	Vector<ObjectID> nodes;
	for (int i = get_child_count() - 1; i >= 0; --i) {
		if (const GraphNode *node = cast_to<GraphNode>(get_child(i))) {
			nodes.push_back(node->get_instance_id());
		}
	}
	// The guard is tested before every step, so no member is read once a call has freed the
	// editor.
	for (int i = 0; guard && i < nodes.size(); ++i) {
		GraphNode *node = cast_to<GraphNode>(ObjectDB::get_instance(nodes[i]));
		// A node that was freed since gives null, and one that was moved to another parent is no
		// longer this editor's to visit.
		if (node && node->get_parent() == this) {
			p_call(node);
		}
	}
	return bool(guard);
}

// Gives null both when nothing is found under the name and when what is found is no `GraphNode`,
// so callers have to check.
GraphNode *GraphEdit::_find_graph_node(const StringName &p_name) const { return cast_to<GraphNode>(get_node_or_null(String(p_name))); }

// `update` only asks for a redraw, so several calls before the next frame still draw once.
void GraphEdit::_redraw_layers() {
	top_layer.call<&CanvasItem::update>();
	minimap.call<&CanvasItem::update>();
	update();
	connections_layer.call<&CanvasItem::update>();
}

// Returns the index, or -1 if there is none. The braces follow the field order of `Connection`,
// both names before both ports, unlike the parameters. `activity` stays at 0 here, which does no
// harm because `operator==` leaves it out.
int GraphEdit::_find_connection(const StringName &p_from, int p_from_port, const StringName &p_to, int p_to_port) const {
	return connections.find({ p_from, p_to, p_from_port, p_to_port });
}

// A connection that exists already is not added twice, keeps its activity and still yields `OK`.
// Names and ports are not checked against the children.
Error GraphEdit::connect_node(const StringName &p_from, int p_from_port, const StringName &p_to, int p_to_port) {
	if (!is_node_connected(p_from, p_from_port, p_to, p_to_port)) {
		connections.push_back({ p_from, p_to, p_from_port, p_to_port });
		_redraw_layers();
	}
	return OK;
}

bool GraphEdit::is_node_connected(const StringName &p_from, int p_from_port, const StringName &p_to, int p_to_port) const {
	return _find_connection(p_from, p_from_port, p_to, p_to_port) >= 0;
}

// Does nothing if there is no such connection. Removing shifts the later entries down by one, so
// an index from `_find_connection` must not be kept across this call.
void GraphEdit::disconnect_node(const StringName &p_from, int p_from_port, const StringName &p_to, int p_to_port) {
	const int at = _find_connection(p_from, p_from_port, p_to, p_to_port);
	if (at >= 0) {
		connections.remove(at);
		_redraw_layers();
	}
}

void GraphEdit::set_connection_activity(const StringName &p_from, int p_from_port, const StringName &p_to, int p_to_port, float p_amount) {
	const int at = _find_connection(p_from, p_from_port, p_to, p_to_port);
	if (at < 0) {
		return;
	}
	// Only a visible change asks for a redraw, which keeps it cheap to set the same amount every
	// frame. The editor's own drawing is left alone, as it holds just the background and the grid.
	if (!Math::is_equal_approx(connections[at].activity, p_amount)) {
		top_layer.call<&CanvasItem::update>();
		minimap.call<&CanvasItem::update>();
		connections_layer.call<&CanvasItem::update>();
	}
	// `Vector` shares its data between copies, and plain indexing is read-only; `write` first
	// makes the data this vector's own.
	connections.write[at].activity = p_amount;
}

// Builds new dictionaries on each call, so changing the result does not change the connections.
// The activity is not included.
Array GraphEdit::get_connection_list() const {
	Array list;
	for (const Connection &connection : connections) {
		Dictionary entry;
		entry["from"] = String(connection.from);
		entry["from_port"] = connection.from_port;
		entry["to"] = String(connection.to);
		entry["to_port"] = connection.to_port;
		list.push_back(entry);
	}
	return list;
}

void GraphEdit::clear_connections() {
	connections.clear();
	minimap.call<&CanvasItem::update>();
	update();
	connections_layer.call<&CanvasItem::update>();
}

// The pair has a direction: adding 1 to 2 does not allow 2 to 1. Negative types work as well,
// since the add, remove and query methods convert them alike; -1 becomes 4294967295 in each.
void GraphEdit::add_valid_connection_type(int p_from_type, int p_to_type) {
	valid_connection_types.insert({ uint32_t(p_from_type), uint32_t(p_to_type) });
}

void GraphEdit::remove_valid_connection_type(int p_from_type, int p_to_type) {
	valid_connection_types.erase({ uint32_t(p_from_type), uint32_t(p_to_type) });
}

bool GraphEdit::is_valid_connection_type(int p_from_type, int p_to_type) const {
	return valid_connection_types.has({ uint32_t(p_from_type), uint32_t(p_to_type) });
}

// The point under `p_center` stays there.
void GraphEdit::set_zoom_about_point(float p_zoom, const Vector2 &p_center) {
	// What is no number is too small, too.
	const float wanted = float(p_zoom >= ZOOM_MIN ? MIN(double(p_zoom), ZOOM_MAX) : ZOOM_MIN);
	// Ends here too when the zoom is at a limit and is asked to go further, so nothing is scrolled
	// or redrawn.
	if (wanted == zoom) {
		return;
	}
	// Taken with the old zoom, as the place on the plane under `p_center`. With scroll 100, centre
	// 200 and zoom 1 it is 300; at zoom 1.2 the scroll must become 300 * 1.2 - 200 = 160 to keep
	// it there.
	const Vector2 point = (get_scroll_ofs() + p_center) / zoom;
	zoom = wanted;
	// The limits are cast to float because `zoom` is one: the clamp stores exactly these values,
	// while comparing with the doubles would fail through rounding.
	zoom_minus_button.call<&BaseButton::set_disabled>(zoom == float(ZOOM_MIN));
	zoom_plus_button.call<&BaseButton::set_disabled>(zoom == float(ZOOM_MAX));
	const ObjectGuard guard(this);
	// The ranges depend on the zoom and have to be refitted before scrolling, or the bars would
	// hold the new scroll within the old limits.
	_update_scroll();
	// While the editor is hidden or outside the tree, no new scroll is worked out, so a scroll
	// position that was set earlier and still waits is kept as it was given.
	if (guard && is_visible_in_tree()) {
		const Vector2 scroll = point * zoom - p_center;
		// A position that still waits is replaced rather than sent to the bars, because
		// `get_scroll_ofs` prefers it over their values.
		if (wanted_scroll) {
			wanted_scroll = scroll;
		} else {
			_scroll_to(scroll.x, scroll.y);
		}
	}
	if (guard) {
		_redraw_layers();
	}
}

void GraphEdit::_zoom_minus() { set_zoom(float(zoom / ZOOM_STEP)); }
void GraphEdit::_zoom_reset() { set_zoom(1); }
void GraphEdit::_zoom_plus() { set_zoom(float(zoom * ZOOM_STEP)); }

// A waiting position counts as the current one, so a caller reads back what it has set even before
// the bars can take it.
Vector2 GraphEdit::get_scroll_ofs() const {
	return wanted_scroll.value_or(Vector2(float(h_scroll.call<&Range::get_value>()), float(v_scroll.call<&Range::get_value>())));
}

void GraphEdit::_scroll_to(double p_x, double p_y) {
	// Whoever hears of the first one may free the editor.
	const ChildPart<VScrollBar> vertical = v_scroll;
	h_scroll.call<&Range::set_value>(p_x);
	vertical.call<&Range::set_value>(p_y);
}

// Before the first layout the position is only remembered, as the ranges can't be fitted yet.
// Afterwards the ranges are refitted first, so that the bars limit `p_ofs` by the present nodes
// and size.
void GraphEdit::set_scroll_ofs(const Vector2 &p_ofs) {
	if (!is_laid_out) {
		wanted_scroll = p_ofs;
		return;
	}
	const ObjectGuard guard(this);
	// Keeps `_scroll_moved` from emitting "scroll_offset_changed" for changes made by code,
	// including those that come from refitting the ranges.
	in_set_scroll_ofs = true;
	_update_scroll();
	if (guard) {
		_scroll_to(p_ofs.x, p_ofs.y);
	}
	if (guard) {
		in_set_scroll_ofs = false;
	}
}

void GraphEdit::_scroll_moved(double) {
	// `std::exchange` returns the old flag, so only the first of several changes queues the call.
	// Scrolling both bars at once places the nodes a single time, with both values in.
	if (!std::exchange(scroll_offset_update_pending, true)) {
		call_soon(this, "_update_scroll_offset"_name);
	}
	top_layer.call<&CanvasItem::update>();
	minimap.call<&CanvasItem::update>();
	update();
	if (!in_set_scroll_ofs) {
		emit_signal("scroll_offset_changed"_name, get_scroll_ofs());
	}
}

// Every setter may emit signals whose listeners free the bar, hence the check before each step. A
// shrinking page is set first and a growing one last, once the range has room for it.
void GraphEdit::_set_up_bar(Range *p_bar, float p_begin, float p_length, float p_page) {
	const ObjectGuard guard(p_bar);
	if (p_page < p_bar->get_page()) {
		// The old page would not leave room for the value in a smaller range.
		p_bar->set_page(p_page);
	}
	if (guard) {
		p_bar->set_min(p_begin);
	}
	if (guard) {
		p_bar->set_max(p_begin + p_length);
	}
	if (guard) {
		p_bar->set_page(p_page);
	}
	if (guard) {
		p_bar->set_visible(p_length > p_page);
	}
}

// The view can leave all nodes, and the middle of the plane, just behind.
void GraphEdit::_update_scroll() {
	// Changing the bars can lead back here, for example through a listener; the nested call is
	// dropped and the running one finishes the work.
	if (scroll_update_running) {
		return;
	}
	scroll_update_running = true;
	// Held back while the bars change, so that showing, hiding and moving them does not send
	// minimum sizes up the tree at each step.
	set_minimum_size_propagation_blocked(true);
	// Starts as an empty rectangle at the origin, and merging keeps that point in, so the range
	// covers the origin even without nodes.
	Rect2 screen;
	for (int i = 0; i < get_child_count(); ++i) {
		if (const GraphNode *node = cast_to<GraphNode>(get_child(i))) {
			screen = screen.merge(Rect2(node->get_offset() * zoom, node->get_size() * zoom));
		}
	}
	const Size2 size = get_size();
	// Adds one view size on every side. With a view 400 wide and one node from 100 to 300 at zoom
	// 1, the content spans 0 to 300 and the bar -400 to 700. Less the page of 400, the scroll ends
	// at 300, where the node has just left on the left.
	screen.position -= size;
	screen.size += size * 2;

	const ObjectGuard guard(this);
	if (HScrollBar *bar = h_scroll.get()) {
		_set_up_bar(bar, screen.position.x, screen.size.x, size.x);
	}
	if (VScrollBar *bar = guard ? v_scroll.get() : nullptr) {
		_set_up_bar(bar, screen.position.y, screen.size.y, size.y);
	}
	// Nothing is reset on this path, as the flags went with the editor.
	if (!guard) {
		return;
	}
	HScrollBar *horizontal = h_scroll.get();
	VScrollBar *vertical = v_scroll.get();
	if (horizontal && vertical) {
		// The bars leave the corner free.
		const float right = vertical->is_visible() ? -vertical->get_combined_minimum_size().x : 0;
		const float bottom = horizontal->is_visible() ? -horizontal->get_combined_minimum_size().y : 0;
		const ObjectGuard vertical_guard(vertical);
		horizontal->set_anchor_and_margin(MARGIN_RIGHT, ANCHOR_END, right, true);
		if (vertical_guard) {
			vertical->set_anchor_and_margin(MARGIN_BOTTOM, ANCHOR_END, bottom, true);
		}
	}
	if (!guard) {
		return;
	}
	set_minimum_size_propagation_blocked(false);
	// Queued even if no bar has changed its value, because the zoom or the nodes' offsets may have
	// changed and the nodes still need placing.
	if (!std::exchange(scroll_offset_update_pending, true)) {
		call_soon(this, "_update_scroll_offset"_name);
	}
	scroll_update_running = false;
}

// Runs from the message queue and applies scroll and zoom to all nodes. A node at offset 100 with
// zoom 1.2 and scroll 50 lands at 70.
void GraphEdit::_update_scroll_offset() {
	set_minimum_size_propagation_blocked(true);
	const Vector2 scroll = get_scroll_ofs();
	const Vector2 scale(zoom, zoom);
	const ObjectGuard guard(this);
	// The child count is read anew on each round, since moving a node may let listeners remove
	// children.
	for (int i = 0; guard && i < get_child_count(); ++i) {
		GraphNode *node = cast_to<GraphNode>(get_child(i));
		if (!node) {
			continue;
		}
		const ObjectGuard node_guard(node);
		node->set_position(node->get_offset() * scale - scroll);
		if (node_guard && node->get_scale() != scale) {
			node->set_scale(scale);
		}
	}
	if (guard) {
		set_minimum_size_propagation_blocked(false);
		// Cleared only after the loop, so changes caused by the placing itself do not queue
		// another round.
		scroll_offset_update_pending = false;
		// The layer shifts by the same scroll as the nodes, which keeps curves and ports together.
		connections_layer.call<&Control::set_position>(-scroll, false);
	}
}

void GraphEdit::set_snap(int p_snap) {
	// Smaller values are refused and leave the old distance, while larger ones than the box allows
	// are cut by it: 200 becomes 100.
	FAIL_IF(p_snap < 5);
	snap_amount.call<&Range::set_value>(p_snap);
	update();
}

int GraphEdit::get_snap() const { return int(snap_amount.call<&Range::get_value>()); }

void GraphEdit::set_use_snap(bool p_enable) {
	snap_button.call<&BaseButton::set_pressed>(p_enable);
	update();
}

bool GraphEdit::is_using_snap() const { return snap_button.call<&BaseButton::is_pressed>(); }

// `p_node` is only compared, never used, so null or a node from elsewhere clears the whole
// selection.
void GraphEdit::set_selected(Node *p_node) {
	_for_each_node([p_node](GraphNode *p_at) { p_at->set_selected(p_at == p_node); });
}

// Put off through the queue, so that the order of the children is not changed in the middle of
// adding or removing one.
void GraphEdit::_raise_top_layer() {
	if (GraphEditFilter *top = top_layer.get()) {
		call_soon(top, "raise"_name);
	}
}

void GraphEdit::on_child_added(Node *p_child) {
	_raise_top_layer();
	if (GraphNode *node = cast_to<GraphNode>(p_child)) {
		node->set_scale(Vector2(zoom, zoom));
		// The node is bound as an extra last argument, after those of the signal itself; that is
		// why `_graph_node_slot_updated` takes the slot index first and the node second.
		node->connect("offset_changed"_name, this, "_graph_node_moved"_name, { node });
		node->connect("slot_updated"_name, this, "_graph_node_slot_updated"_name, { node });
		node->connect("raise_request"_name, this, "_graph_node_raised"_name, { node });
		// Moving or resizing a node redraws the curves and the minimap directly, without going
		// through a method of the editor.
		for (Control *layer : { connections_layer.get(), static_cast<Control *>(minimap.get()) }) {
			if (layer) {
				node->connect("item_rect_changed"_name, layer, "update"_name);
			}
		}
		_graph_node_moved(node);
		node->set_mouse_filter(MOUSE_FILTER_PASS);
	}
	// Last: who hears of the new theme may free the child.
	Control::on_child_added(p_child);
}

void GraphEdit::on_child_removed(Node *p_child) {
	Control::on_child_removed(p_child);
	// The minimap is a child of the top layer and leaves with it, so both references are dropped
	// together.
	if (p_child == top_layer.get()) {
		top_layer = ChildPart<GraphEditFilter>();
		minimap = ChildPart<GraphEditMinimap>();
	} else if (p_child == connections_layer.get()) {
		connections_layer = ChildPart<Control>();
		if (is_inside_tree()) {
			_raise_top_layer();
		}
	}
	GraphNode *node = cast_to<GraphNode>(p_child);
	if (!node) {
		return;
	}
	node->disconnect("offset_changed"_name, this, "_graph_node_moved"_name);
	node->disconnect("slot_updated"_name, this, "_graph_node_slot_updated"_name);
	node->disconnect("raise_request"_name, this, "_graph_node_raised"_name);
	for (Control *layer : { connections_layer.get(), static_cast<Control *>(minimap.get()) }) {
		// A layer may have been missing when the node was added, in which case there is no
		// connection to undo.
		if (layer && node->is_connected("item_rect_changed"_name, layer, "update"_name)) {
			node->disconnect("item_rect_changed"_name, layer, "update"_name);
		}
	}
}

void GraphEdit::_graph_node_moved(Node *p_node) {
	const GraphNode *gn = cast_to<GraphNode>(p_node);
	FAIL_IF(!gn);
	_redraw_layers();
}

void GraphEdit::_graph_node_slot_updated(int, Node *p_node) {
	const GraphNode *gn = cast_to<GraphNode>(p_node);
	FAIL_IF(!gn);
	_redraw_layers();
}

// Restores the child order after a raise: a comment goes to the very bottom and another node to
// the top, then the connections layer and the top layer are put back in their places.
// "node_selected" comes last, when the order is settled.
void GraphEdit::_graph_node_raised(Node *p_node) {
	GraphNode *gn = cast_to<GraphNode>(p_node);
	FAIL_IF(!gn);
	const ObjectGuard guard(this);
	const ObjectGuard node_guard(gn);
	if (gn->is_comment()) {
		move_child(gn, 0);
	} else {
		gn->raise();
	}
	if (Control *layer = guard ? connections_layer.get() : nullptr) {
		// Right before the first node that is no comment.
		int place = 0;
		bool is_found = false;
		for (int i = 0; !is_found && i < get_child_count(); ++i) {
			const GraphNode *node = cast_to<GraphNode>(get_child(i));
			is_found = node && !node->is_comment();
			place += !is_found && get_child(i) != layer;
		}
		move_child(layer, is_found ? place : 0);
	}
	if (GraphEditFilter *top = guard ? top_layer.get() : nullptr) {
		top->raise();
	}
	if (guard && node_guard) {
		emit_signal("node_selected"_name, gn);
	}
}

// Icons and grab distances are copies of theme values, so this has to run again whenever the theme
// may differ: on entering the tree and on a theme change.
void GraphEdit::_apply_theme() {
	port_grab_distance_horizontal = get_constant("port_grab_distance_horizontal"_name);
	port_grab_distance_vertical = get_constant("port_grab_distance_vertical"_name);
	zoom_minus_button.call<&Button::set_button_icon>(get_icon("minus"_name));
	zoom_reset_button.call<&Button::set_button_icon>(get_icon("reset"_name));
	zoom_plus_button.call<&Button::set_button_icon>(get_icon("more"_name));
	snap_button.call<&Button::set_button_icon>(get_icon("snap"_name));
	minimap_button.call<&Button::set_button_icon>(get_icon("minimap"_name));
}

// Along the lower and the right edge.
void GraphEdit::_place_bars() {
	if (HScrollBar *bar = h_scroll.get()) {
		bar->set_anchor_and_margin(MARGIN_LEFT, ANCHOR_BEGIN, 0, true);
		bar->set_anchor_and_margin(MARGIN_RIGHT, ANCHOR_END, 0, true);
		bar->set_anchor_and_margin(MARGIN_TOP, ANCHOR_END, -bar->get_combined_minimum_size().y, true);
		bar->set_anchor_and_margin(MARGIN_BOTTOM, ANCHOR_END, 0, true);
	}
	if (VScrollBar *bar = v_scroll.get()) {
		bar->set_anchor_and_margin(MARGIN_LEFT, ANCHOR_END, -bar->get_combined_minimum_size().x, true);
		bar->set_anchor_and_margin(MARGIN_RIGHT, ANCHOR_END, 0, true);
		bar->set_anchor_and_margin(MARGIN_TOP, ANCHOR_BEGIN, 0, true);
		bar->set_anchor_and_margin(MARGIN_BOTTOM, ANCHOR_END, 0, true);
	}
}

void GraphEdit::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
		case NOTIFICATION_THEME_CHANGED: _apply_theme(); break;
		case NOTIFICATION_READY: _place_bars(); break;
		case NOTIFICATION_EXIT_TREE:
			// Any drag ends here, as its release may never arrive. With `is_laid_out` cleared,
			// `set_scroll_ofs` goes back to remembering the position until the editor is laid out
			// again.
			moving_nodes = move_reported = rubber_band_active = dragging_connection = is_laid_out = false;
			if (GraphEditMinimap *map = minimap.get()) {
				map->map_pressed = false;
			}
			break;
		case NOTIFICATION_DRAW:
			draw_box(get_stylebox("bg"_name), this, Rect2(Point2(), get_size()));
			_draw_grid();
			break;
		case NOTIFICATION_RESIZED: {
			const ObjectGuard guard(this);
			// The page and the margin around the nodes both come from the editor's size, so the
			// ranges must follow it.
			_update_scroll();
			if (guard) {
				top_layer.call<&CanvasItem::update>();
				minimap.call<&CanvasItem::update>();
			}
			break;
		}
	}
}

// Methods with a leading underscore are bound too, because `connect` and `call_soon` find them by
// name; renaming one means changing its string here and where it is used.
void GraphEdit::_bind_methods() {
	ClassDB::bind_method({ "connect_node", "from", "from_port", "to", "to_port" }, &GraphEdit::connect_node);
	ClassDB::bind_method({ "is_node_connected", "from", "from_port", "to", "to_port" }, &GraphEdit::is_node_connected);
	ClassDB::bind_method({ "disconnect_node", "from", "from_port", "to", "to_port" }, &GraphEdit::disconnect_node);
	ClassDB::bind_method(
			{ "set_connection_activity", "from", "from_port", "to", "to_port", "amount" }, &GraphEdit::set_connection_activity);
	ClassDB::bind_method({ "get_connection_list" }, &GraphEdit::get_connection_list);
	ClassDB::bind_method({ "clear_connections" }, &GraphEdit::clear_connections);
	ClassDB::bind_method({ "get_scroll_ofs" }, &GraphEdit::get_scroll_ofs);
	ClassDB::bind_method({ "set_scroll_ofs", "ofs" }, &GraphEdit::set_scroll_ofs);
	ClassDB::bind_method({ "add_valid_right_disconnect_type", "type" }, &GraphEdit::add_valid_right_disconnect_type);
	ClassDB::bind_method({ "remove_valid_right_disconnect_type", "type" }, &GraphEdit::remove_valid_right_disconnect_type);
	ClassDB::bind_method({ "add_valid_left_disconnect_type", "type" }, &GraphEdit::add_valid_left_disconnect_type);
	ClassDB::bind_method({ "remove_valid_left_disconnect_type", "type" }, &GraphEdit::remove_valid_left_disconnect_type);
	ClassDB::bind_method({ "add_valid_connection_type", "from_type", "to_type" }, &GraphEdit::add_valid_connection_type);
	ClassDB::bind_method({ "remove_valid_connection_type", "from_type", "to_type" }, &GraphEdit::remove_valid_connection_type);
	ClassDB::bind_method({ "is_valid_connection_type", "from_type", "to_type" }, &GraphEdit::is_valid_connection_type);
	ClassDB::bind_method({ "set_zoom", "p_zoom" }, &GraphEdit::set_zoom);
	ClassDB::bind_method({ "get_zoom" }, &GraphEdit::get_zoom);
	ClassDB::bind_method({ "set_snap", "pixels" }, &GraphEdit::set_snap);
	ClassDB::bind_method({ "get_snap" }, &GraphEdit::get_snap);
	ClassDB::bind_method({ "set_use_snap", "enable" }, &GraphEdit::set_use_snap);
	ClassDB::bind_method({ "is_using_snap" }, &GraphEdit::is_using_snap);
	ClassDB::bind_method({ "set_minimap_size", "p_size" }, &GraphEdit::set_minimap_size);
	ClassDB::bind_method({ "get_minimap_size" }, &GraphEdit::get_minimap_size);
	ClassDB::bind_method({ "set_minimap_opacity", "p_opacity" }, &GraphEdit::set_minimap_opacity);
	ClassDB::bind_method({ "get_minimap_opacity" }, &GraphEdit::get_minimap_opacity);
	ClassDB::bind_method({ "set_minimap_enabled", "enable" }, &GraphEdit::set_minimap_enabled);
	ClassDB::bind_method({ "is_minimap_enabled" }, &GraphEdit::is_minimap_enabled);
	ClassDB::bind_method({ "_minimap_toggled" }, &GraphEdit::_minimap_toggled);
	ClassDB::bind_method({ "_minimap_draw" }, &GraphEdit::_minimap_draw);
	ClassDB::bind_method({ "set_right_disconnects", "enable" }, &GraphEdit::set_right_disconnects);
	ClassDB::bind_method({ "is_right_disconnects_enabled" }, &GraphEdit::is_right_disconnects_enabled);
	ClassDB::bind_method({ "_graph_node_moved" }, &GraphEdit::_graph_node_moved);
	ClassDB::bind_method({ "_graph_node_raised" }, &GraphEdit::_graph_node_raised);
	ClassDB::bind_method({ "_graph_node_slot_updated" }, &GraphEdit::_graph_node_slot_updated);
	ClassDB::bind_method({ "_top_layer_input" }, &GraphEdit::_top_layer_input);
	ClassDB::bind_method({ "_top_layer_draw" }, &GraphEdit::_top_layer_draw);
	ClassDB::bind_method({ "_scroll_moved" }, &GraphEdit::_scroll_moved);
	ClassDB::bind_method({ "_zoom_minus" }, &GraphEdit::_zoom_minus);
	ClassDB::bind_method({ "_zoom_reset" }, &GraphEdit::_zoom_reset);
	ClassDB::bind_method({ "_zoom_plus" }, &GraphEdit::_zoom_plus);
	ClassDB::bind_method({ "_snap_toggled" }, &GraphEdit::_snap_toggled);
	ClassDB::bind_method({ "_snap_value_changed" }, &GraphEdit::_snap_value_changed);
	ClassDB::bind_method({ "_gui_input" }, &GraphEdit::_gui_input);
	ClassDB::bind_method({ "_update_scroll_offset" }, &GraphEdit::_update_scroll_offset);
	ClassDB::bind_method({ "_connections_layer_draw" }, &GraphEdit::_connections_layer_draw);
	ClassDB::bind_method({ "get_zoom_hbox" }, &GraphEdit::get_zoom_hbox);
	ClassDB::bind_method({ "set_selected", "node" }, &GraphEdit::set_selected);

	// The accessors are named by string and have to be bound above.
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "right_disconnects"), "set_right_disconnects", "is_right_disconnects_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "scroll_offset"), "set_scroll_ofs", "get_scroll_ofs");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "snap_distance"), "set_snap", "get_snap");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "use_snap"), "set_use_snap", "is_using_snap");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "zoom"), "set_zoom", "get_zoom");
	BIND_GROUP("Minimap", "minimap");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "minimap_enabled"), "set_minimap_enabled", "is_minimap_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "minimap_size"), "set_minimap_size", "get_minimap_size");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "minimap_opacity"), "set_minimap_opacity", "get_minimap_opacity");

	const PropertyInfo from(Variant::STRING, "from");
	const PropertyInfo from_slot(Variant::INT, "from_slot");
	const PropertyInfo to(Variant::STRING, "to");
	const PropertyInfo to_slot(Variant::INT, "to_slot");
	const PropertyInfo node(Variant::OBJECT, "node", PROPERTY_HINT_RESOURCE_TYPE, "Node");
	const PropertyInfo release_position(Variant::VECTOR2, "release_position");
	BIND_SIGNAL(MethodInfo("connection_request", from, from_slot, to, to_slot));
	BIND_SIGNAL(MethodInfo("disconnection_request", from, from_slot, to, to_slot));
	BIND_SIGNAL(MethodInfo("popup_request", PropertyInfo(Variant::VECTOR2, "position")));
	BIND_SIGNAL(MethodInfo("duplicate_nodes_request"));
	BIND_SIGNAL(MethodInfo("copy_nodes_request"));
	BIND_SIGNAL(MethodInfo("paste_nodes_request"));
	BIND_SIGNAL(MethodInfo("node_selected", node));
	BIND_SIGNAL(MethodInfo("node_unselected", node));
	BIND_SIGNAL(MethodInfo("connection_to_empty", from, from_slot, release_position));
	BIND_SIGNAL(MethodInfo("connection_from_empty", to, to_slot, release_position));
	BIND_SIGNAL(MethodInfo("delete_nodes_request"));
	BIND_SIGNAL(MethodInfo("_begin_node_move"));
	BIND_SIGNAL(MethodInfo("_end_node_move"));
	BIND_SIGNAL(MethodInfo("scroll_offset_changed", PropertyInfo(Variant::VECTOR2, "ofs")));
}
