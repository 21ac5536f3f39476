// Shows `GraphNode` children on a plane that scrolls and zooms, and the connections between their ports.
//
// The connections are plain data of names and ports. What the user does becomes requests, such as "connection_request", which the
// owner answers by calling `connect_node` or changing the nodes; the editor does neither by itself. It only drops connections whose
// nodes are gone, when it draws them.
//
// A node at `offset` on the plane lies at `offset * zoom - scroll`, scaled by the zoom. Placing the nodes is put off until the message
// queue is flushed, however often things change. From below to above there are: comments, the layer of the connections, the other
// nodes, and the top layer with bars, buttons and the minimap, which takes the pointer only over ports.
//
// Sources: graph_edit.cpp (connections, zoom, scrolling, binding), graph_edit_drawing.cpp, graph_edit_input.cpp.
#pragma once

#include "core/containers/set.h"
#include "scene/gui/buttons/button.h"
#include "scene/gui/containers/box_container.h"
#include "scene/gui/controls/child_part.h"
#include "scene/gui/controls/scroll_bar.h"
#include "scene/gui/text/spin_box.h"

#include <functional>
#include <optional>

class GraphEdit;
class GraphEditMinimap;
class GraphNode;
class InputEventKey;
class InputEventMouseButton;
class InputEventMouseMotion;

// The top layer of a graph editor.
class GraphEditFilter : public Control {
	OBJECT_CLASS(GraphEditFilter, Control);

	const ChildPart<GraphEdit> graph_edit;

public:
	explicit GraphEditFilter(GraphEdit *p_edit);

	bool has_point(const Point2 &p_point) const override;
};

class GraphEdit : public Control {
	OBJECT_CLASS(GraphEdit, Control);

	friend class GraphEditFilter;
	friend class GraphEditMinimap;

	struct Connection {
		StringName from;
		StringName to;
		int from_port = 0;
		int to_port = 0;
		// Blends the colours towards the theme's "activity".
		float activity = 0;

		bool operator==(const Connection &p_other) const {
			return from == p_other.from && to == p_other.to && from_port == p_other.from_port && to_port == p_other.to_port;
		}
	};

	struct ConnType {
		uint32_t from_type;
		uint32_t to_type;

		bool operator<(const ConnType &p_other) const {
			return to_type != p_other.to_type ? to_type < p_other.to_type : from_type < p_other.from_type;
		}
	};

	ChildPart<ToolButton> zoom_minus_button;
	ChildPart<ToolButton> zoom_reset_button;
	ChildPart<ToolButton> zoom_plus_button;
	ChildPart<ToolButton> snap_button;
	ChildPart<SpinBox> snap_amount;
	ChildPart<Button> minimap_button;
	// The bars' values are how far the view is scrolled.
	ChildPart<HScrollBar> h_scroll;
	ChildPart<VScrollBar> v_scroll;
	ChildPart<HBoxContainer> zoom_hbox;
	ChildPart<Control> connections_layer;
	ChildPart<GraphEditFilter> top_layer;
	ChildPart<GraphEditMinimap> minimap;

	// How far from a port it can be taken.
	float port_grab_distance_horizontal = 0;
	float port_grab_distance_vertical = 0;
	float zoom = 1;
	bool in_set_scroll_ofs = false;
	// Drawn since it entered the tree: how large the editor and its nodes are is known only then. Where the view is to be waits for that.
	bool is_laid_out = false;
	std::optional<Vector2> wanted_scroll;
	bool scroll_update_running = false;
	// `_update_scroll_offset` is on its way.
	bool scroll_offset_update_pending = false;
	// Inputs give up their connection when they are dragged.
	bool right_disconnects = false;
	Vector<Connection> connections;
	// Pairs of port types that fit though they differ.
	Set<ConnType> valid_connection_types;
	// Types whose ports give up their connections, at the left end of these and at the right one.
	Set<int> valid_left_disconnect_types;
	Set<int> valid_right_disconnect_types;

	// A connection that is being dragged: one end is fixed to a port, the other follows the pointer and snaps to ports that fit.
	bool dragging_connection = false;
	StringName drag_origin_node;
	bool drag_origin_is_output = false;
	int drag_origin_port = 0;
	int drag_port_type = 0;
	Color drag_port_color;
	bool drag_has_target = false;
	Vector2 drag_end_point;
	StringName drag_target_node;
	int drag_target_port = 0;
	// What is dragged was a connection before.
	bool drag_from_disconnect = false;

	// The selected nodes follow the pointer.
	bool moving_nodes = false;
	// The press has selected the node, or the pointer has moved since: the release doesn't take it out of the selection.
	bool press_selected_node = false;
	bool move_reported = false;
	Vector2 move_accum;

	// A frame that selects what it touches, or takes it out of the selection.
	bool rubber_band_active = false;
	bool rubber_band_adds = false;
	Vector2 rubber_band_from;
	Vector2 rubber_band_to;
	Rect2 rubber_band_rect;
	Set<ObjectID> selection_before_band;

	// A port in the editor's coordinates.
	struct Port {
		GraphNode *node = nullptr;
		bool is_output = false;
		int index = 0;
		Vector2 position;
		int type = 0;
	};

	void _make_toolbar();
	void _make_minimap();
	ToolButton *_add_tool_button(const String &p_tooltip, const StringName &p_method);
	GraphNode *_find_graph_node(const StringName &p_name) const;
	int _find_connection(const StringName &p_from, int p_from_port, const StringName &p_to, int p_to_port) const;
	// The topmost first. What is called may free any of them, or the editor; the answer is whether that still lives.
	bool _for_each_node(const std::function<void(GraphNode *)> &p_call);
	template <typename Accept>
	bool _find_port(Accept p_accept, Port &r_port) const;
	void _redraw_layers();
	void _raise_top_layer();
	void _apply_theme();
	void _place_bars();
	void _set_up_bar(Range *p_bar, float p_begin, float p_length, float p_page);

	void set_zoom_about_point(float p_zoom, const Vector2 &p_center);
	void _zoom_minus();
	void _zoom_reset();
	void _zoom_plus();
	void _update_scroll();
	void _update_scroll_offset();
	void _scroll_moved(double);
	void _scroll_to(double p_x, double p_y);
	void _scroll_pages(double p_x, double p_y);
	void _snap_toggled() { update(); }
	void _snap_value_changed(double) { update(); }
	void _graph_node_moved(Node *p_node);
	void _graph_node_slot_updated(int p_index, Node *p_node);
	void _graph_node_raised(Node *p_node);

	void _draw_grid();
	void _connections_layer_draw();
	void _top_layer_draw();
	void _draw_connection_curve(CanvasItem *p_target, const Vector2 &p_from, const Vector2 &p_to, const Color &p_from_color,
			const Color &p_to_color, float p_width, float p_bezier_ratio) const;
	static Color _blend_activity(const Color &p_color, const Color &p_activity_color, float p_activity);
	void _minimap_toggled();
	void _minimap_draw();

	bool _is_control_clickable_at(const Control *p_control, const Point2 &p_point) const;
	bool _is_in_port_grab_area(const Vector2 &p_port_position, const Point2 &p_point) const;
	bool _has_port_at(const Point2 &p_point) const;
	void _begin_connection(GraphNode *p_node, bool p_is_output, int p_port, const Vector2 &p_end);
	bool _detach_connection(const Port &p_port);
	void _drag_connection(const Point2 &p_position);
	void _drop_connection(const Point2 &p_position);
	void _top_layer_input(const Ref<InputEvent> &p_event);

	void _select_node(GraphNode *p_node, bool p_selected);
	void _pointer_moved(const InputEventMouseMotion &p_event);
	void _move_nodes(const Vector2 &p_relative);
	void _stretch_band(const Point2 &p_position);
	void _right_pressed(const Point2 &p_global_position);
	void _left_pressed(const InputEventMouseButton &p_event);
	void _left_released(const Point2 &p_position);
	void _end_move(const Point2 &p_position);
	void _begin_band(const InputEventMouseButton &p_event);
	void _wheel_turned(const InputEventMouseButton &p_event);
	void _key_pressed(const InputEventKey &p_event);
	void _gui_input(const Ref<InputEvent> &p_event);

protected:
	static void _bind_methods();
	void _notification(int p_what);

	void on_child_added(Node *p_child) override;
	void on_child_removed(Node *p_child) override;

public:
	GraphEdit();

	// From an output port to an input port, each counted among those in use. The nodes need not be there yet.
	Error connect_node(const StringName &p_from, int p_from_port, const StringName &p_to, int p_to_port);
	bool is_node_connected(const StringName &p_from, int p_from_port, const StringName &p_to, int p_to_port) const;
	void disconnect_node(const StringName &p_from, int p_from_port, const StringName &p_to, int p_to_port);
	void set_connection_activity(const StringName &p_from, int p_from_port, const StringName &p_to, int p_to_port, float p_amount);
	// Dictionaries with "from", "from_port", "to" and "to_port".
	Array get_connection_list() const;
	void clear_connections();

	void add_valid_connection_type(int p_from_type, int p_to_type);
	void remove_valid_connection_type(int p_from_type, int p_to_type);
	bool is_valid_connection_type(int p_from_type, int p_to_type) const;
	void add_valid_left_disconnect_type(int p_type) { valid_left_disconnect_types.insert(p_type); }
	void remove_valid_left_disconnect_type(int p_type) { valid_left_disconnect_types.erase(p_type); }
	void add_valid_right_disconnect_type(int p_type) { valid_right_disconnect_types.insert(p_type); }
	void remove_valid_right_disconnect_type(int p_type) { valid_right_disconnect_types.erase(p_type); }
	void set_right_disconnects(bool p_enable) { right_disconnects = p_enable; }
	bool is_right_disconnects_enabled() const { return right_disconnects; }

	// About the middle of what is seen.
	void set_zoom(float p_zoom) { set_zoom_about_point(p_zoom, get_size() * 0.5); }
	float get_zoom() const { return zoom; }
	void set_scroll_ofs(const Vector2 &p_ofs);
	Vector2 get_scroll_ofs() const;
	// In units of the plane.
	void set_snap(int p_snap);
	int get_snap() const;
	// Snapping also shows the grid.
	void set_use_snap(bool p_enable);
	bool is_using_snap() const;

	void set_minimap_size(const Vector2 &p_size);
	Vector2 get_minimap_size() const;
	void set_minimap_opacity(float p_opacity);
	float get_minimap_opacity() const;
	void set_minimap_enabled(bool p_enable);
	bool is_minimap_enabled() const;

	// The row of tools, for more of them.
	HBoxContainer *get_zoom_hbox() const { return zoom_hbox.get(); }
	// Selects this node and no other.
	void set_selected(Node *p_node);
};
