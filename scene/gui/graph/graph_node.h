// A box in a `GraphEdit`: a title above rows, one for each child control, with ports at their ends. Connections run from the output
// ports at the right edge to the input ports at the left.
//
// The node never moves or resizes itself. It tells with signals what the user wants, and the graph editor places it by its offset.
#pragma once

#include "core/containers/map.h"
#include "scene/gui/controls/container.h"

class InputEventMouseButton;

class GraphNode : public Container {
	OBJECT_CLASS(GraphNode, Container);

public:
	// Drawn over the frame.
	enum Overlay : int {
		OVERLAY_DISABLED,
		OVERLAY_BREAKPOINT,
		OVERLAY_POSITION,
	};

private:
	// The ports of one row.
	struct Slot {
		bool enable_left = false;
		int type_left = 0;
		Color color_left = Color(1, 1, 1, 1);
		bool enable_right = false;
		int type_right = 0;
		Color color_right = Color(1, 1, 1, 1);
		// In place of the theme's icon.
		Ref<Texture> custom_left;
		Ref<Texture> custom_right;
	};

	// A port in use, from the corner of the unscaled node.
	struct ConnCache {
		Vector2 pos;
		int type;
		Color color;
	};

	String title;
	bool show_close = false;
	// On the plane of the graph, at zoom 1.
	Vector2 offset;
	bool comment = false;
	bool resizable = false;
	bool resizing = false;
	Vector2 resize_press_position;
	Vector2 resize_press_size;
	// As it was drawn last; without a size when it wasn't.
	Rect2 close_button_rect;
	// From the top of the first row, as they were placed last.
	Vector<int> row_centers;
	// By row, which need not exist.
	Map<int, Slot> slot_table;
	Vector<ConnCache> conn_input_cache;
	Vector<ConnCache> conn_output_cache;
	bool port_cache_dirty = true;
	Vector2 drag_start_offset;
	bool selected = false;
	Overlay overlay = OVERLAY_DISABLED;

	// Null for children that are no rows. Hidden ones are.
	Control *_get_row(int p_child) const;
	void _slots_changed();
	void _update_port_cache();
	void _sort_children();
	void _draw();
	void _draw_ports(const Ref<StyleBox> &p_box);
	void _press(const InputEventMouseButton &p_event);
	void _gui_input(const Ref<InputEvent> &p_event);
	void _hvk_update_title(const String &p_title) { set_title(p_title); }

protected:
	static void _bind_methods();
	void _notification(int p_what);
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

public:
	Size2 get_minimum_size() const override;
	// Comments take clicks on their title and the lower right corner only.
	bool has_point(const Point2 &p_point) const override;

	// Takes the slot away when all values are those of a row without ports.
	void set_slot(int p_idx, bool p_enable_left, int p_type_left, const Color &p_color_left, bool p_enable_right, int p_type_right,
			const Color &p_color_right, const Ref<Texture> &p_custom_left = Ref<Texture>(),
			const Ref<Texture> &p_custom_right = Ref<Texture>());
	void clear_slot(int p_idx);
	void clear_all_slots();
	bool is_slot_enabled_left(int p_idx) const;
	int get_slot_type_left(int p_idx) const;
	Color get_slot_color_left(int p_idx) const;
	bool is_slot_enabled_right(int p_idx) const;
	int get_slot_type_right(int p_idx) const;
	Color get_slot_color_right(int p_idx) const;

	// The ports in use, from top to bottom. Positions count from the node's corner and are scaled as it is.
	int get_connection_input_count();
	Vector2 get_connection_input_position(int p_idx);
	int get_connection_input_type(int p_idx);
	Color get_connection_input_color(int p_idx);
	int get_connection_output_count();
	Vector2 get_connection_output_position(int p_idx);
	int get_connection_output_type(int p_idx);
	Color get_connection_output_color(int p_idx);

	void set_title(const String &p_title);
	String get_title() const { return title; }
	void set_offset(const Vector2 &p_offset);
	Vector2 get_offset() const { return offset; }
	// Tells each time, and from then on colours the title itself.
	void set_selected(bool p_selected);
	bool is_selected() { return selected; }
	void set_show_close_button(bool p_show);
	bool is_close_button_visible() const { return show_close; }
	void set_comment(bool p_comment);
	bool is_comment() const { return comment; }
	void set_resizable(bool p_resizable);
	bool is_resizable() const { return resizable; }
	void set_overlay(Overlay p_overlay);
	Overlay get_overlay() const { return overlay; }

	// For the graph editor: where a drag began, and "dragged" at its end.
	void set_drag_state(bool p_dragging);
	Vector2 get_drag_start_offset() const { return drag_start_offset; }
	bool is_being_resized() const { return resizing; }
};
