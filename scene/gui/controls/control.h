// The base of everything in the GUI: a rectangle that places itself, takes focus, is hit by the pointer, and finds its look in a
// theme.
//
// Each edge has an anchor, a fraction of the parent's size, and a margin, an offset from there in pixels. The rectangle follows from
// both; it grows when the content needs more (`get_combined_minimum_size`). Only `_size_changed` writes it. Whoever sets a position
// or size changes the margins, or the anchors when the margins are to be kept. The parent may be any canvas item, but just controls
// have a size; without one the area is what the viewport shows.
//
// A change of the minimum size travels upwards in two steps: what ancestors remember is dropped at once, and "minimum_size_changed"
// comes with the next flush of the message queue, once. Containers listen to it.
//
// `ViewportGUI` sends events here, and asks what begins with `get_drag_data`, `can_drop_data`, `get_tooltip`... Points are in the
// control's own coordinates.
//
// Sources: control.cpp (layout, life cycle), control_theme.cpp, control_focus.cpp, control_input.cpp, control_binding.cpp.
#pragma once

#include "scene/2d/canvas_item.h"

#include <memory>

class Shader;
class Theme;

class Control : public CanvasItem {
	OBJECT_CLASS(Control, CanvasItem);

	friend class ViewportGUI;

public:
	enum Anchor : int {
		ANCHOR_BEGIN,
		ANCHOR_END,
	};

	enum GrowDirection : int {
		GROW_DIRECTION_BEGIN,
		GROW_DIRECTION_END,
		GROW_DIRECTION_BOTH,
	};

	enum FocusMode : int {
		FOCUS_NONE,
		FOCUS_CLICK,
		FOCUS_ALL,
	};

	// How a container places the control in the room that it gets.
	enum SizeFlags : int {
		SIZE_FILL = 1,
		SIZE_EXPAND = 2,
		SIZE_EXPAND_FILL = SIZE_EXPAND | SIZE_FILL,
		SIZE_SHRINK_CENTER = 4,
		SIZE_SHRINK_END = 8,
	};

	enum MouseFilter : int {
		MOUSE_FILTER_STOP,
		MOUSE_FILTER_PASS,
		MOUSE_FILTER_IGNORE,
	};

	enum CursorShape : int {
		CURSOR_ARROW,
		CURSOR_IBEAM,
		CURSOR_POINTING_HAND,
		CURSOR_CROSS,
		CURSOR_WAIT,
		CURSOR_BUSY,
		CURSOR_DRAG,
		CURSOR_CAN_DROP,
		CURSOR_FORBIDDEN,
		CURSOR_VSIZE,
		CURSOR_HSIZE,
		CURSOR_BDIAGSIZE,
		CURSOR_FDIAGSIZE,
		CURSOR_MOVE,
		CURSOR_VSPLIT,
		CURSOR_HSPLIT,
		CURSOR_HELP,
		CURSOR_MAX,
	};

	enum LayoutPreset : int {
		PRESET_TOP_LEFT,
		PRESET_TOP_RIGHT,
		PRESET_BOTTOM_LEFT,
		PRESET_BOTTOM_RIGHT,
		PRESET_CENTER_LEFT,
		PRESET_CENTER_TOP,
		PRESET_CENTER_RIGHT,
		PRESET_CENTER_BOTTOM,
		PRESET_CENTER,
		PRESET_LEFT_WIDE,
		PRESET_TOP_WIDE,
		PRESET_RIGHT_WIDE,
		PRESET_BOTTOM_WIDE,
		PRESET_VCENTER_WIDE,
		PRESET_HCENTER_WIDE,
		PRESET_WIDE,
	};

	enum LayoutPresetMode : int {
		PRESET_MODE_MINSIZE,
		PRESET_MODE_KEEP_WIDTH,
		PRESET_MODE_KEEP_HEIGHT,
		PRESET_MODE_KEEP_SIZE,
	};

	enum {
		NOTIFICATION_RESIZED = 40,
		NOTIFICATION_MOUSE_ENTER = 41,
		NOTIFICATION_MOUSE_EXIT = 42,
		NOTIFICATION_FOCUS_ENTER = 43,
		NOTIFICATION_FOCUS_EXIT = 44,
		NOTIFICATION_THEME_CHANGED = 45,
		NOTIFICATION_MODAL_CLOSE = 46,
		NOTIFICATION_SCROLL_BEGIN = 47,
		NOTIFICATION_SCROLL_END = 48,
	};

	// The topmost control comes last.
	struct CComparator {
		bool operator()(const Control *p_a, const Control *p_b) const;
	};

private:
	// Items of this control alone, by kind. Most controls have none.
	struct ThemeOverrides;
	template <typename T>
	struct ThemeLookup;
	struct ThemeKinds;

	struct Data {
		Point2 cached_position;
		Size2 cached_size;
		Size2 minimum_size_cache;
		bool minimum_size_valid = false;
		// The one that was told with "minimum_size_changed".
		Size2 last_minimum_size;
		QueuedCall minimum_size_update;
		// By `Margin`, both.
		float margins[4] = {};
		float anchors[4] = {};
		FocusMode focus_mode = FOCUS_NONE;
		GrowDirection h_grow_direction = GROW_DIRECTION_END;
		GrowDirection v_grow_direction = GROW_DIRECTION_END;
		// Radians.
		float rotation = 0;
		// Never 0.
		Vector2 scale = Vector2(1, 1);
		// Where rotation and scale leave the control in its place.
		Vector2 pivot_offset;
		int h_size_flags = SIZE_FILL;
		int v_size_flags = SIZE_FILL;
		float stretch_ratio = 1;
		Size2 custom_minimum_size;
		bool pass_on_modal_close_click = true;
		MouseFilter mouse_filter = MOUSE_FILTER_STOP;
		bool clip_contents = false;
		bool minimum_size_propagation_blocked = false;
		bool visibility_clip_disabled = false;
		// Answers the questions about dragging instead.
		ObjectID drag_owner = 0;

		// While on a canvas: the parent when it is a control, and the item whose rectangle this one follows.
		Control *parent_control = nullptr;
		CanvasItem *parent_canvas_item = nullptr;
		// The entries in the lists of the viewport's GUI.
		List<Control *>::Element *MI = nullptr;
		List<Control *>::Element *SI = nullptr;
		List<Control *>::Element *RI = nullptr;
		// These three belong to the viewport's GUI, for modal controls.
		bool modal_exclusive = false;
		uint64_t modal_frame = 0;
		ObjectID modal_prev_focus_owner = 0;

		Ref<Theme> theme;
		// The control whose theme counts for this one: itself, or one above it.
		Control *theme_owner = nullptr;
		String tooltip;
		CursorShape default_cursor = CURSOR_ARROW;
		// By `Margin`.
		NodePath focus_neighbour[4];
		NodePath focus_next;
		NodePath focus_prev;
		std::unique_ptr<ThemeOverrides> overrides;
	} data;

	// The controls that this one's theme counts for, so that they learn of its death.
	SelfList<Control> theme_owner_entry{ this };
	SelfList<Control>::List themed_controls;

	void _enter_canvas();
	void _exit_canvas();
	void _layout_anew();
	Rect2 _get_parent_area() const;
	Transform2D _get_pivot_transform() const;
	void _push_canvas_item_transform();
	void _size_changed();
	void _update_minimum_size();
	void _compute_anchors(const Rect2 &p_rect, const float p_margins[4], float r_anchors[4]) const;
	void _compute_margins(const Rect2 &p_rect, const float p_anchors[4], float r_margins[4]) const;
	void _set_rect(const Rect2 &p_rect, bool p_keep_margins);

	// Setters of properties, which take no more than the value.
	void _set_anchor(Margin p_margin, float p_anchor) { set_anchor(p_margin, p_anchor, true, true); }
	void _set_position(const Point2 &p_position) { set_position(p_position); }
	void _set_global_position(const Point2 &p_position) { set_global_position(p_position); }
	void _set_size(const Size2 &p_size) { set_size(p_size); }
	String _get_tooltip() const { return data.tooltip; }

	void _set_theme_owner(Control *p_owner);
	static void propagate_theme(Node *p_at, Control *p_owner, bool p_assign);
	static bool _propagate_theme_below(Node *p_at, Control *p_owner, bool p_assign);
	void _theme_changed();
	void _override_changed();
	ThemeOverrides &_get_overrides();
	int _get_whole_constant(const StringName &p_name, const StringName &p_node_type) const;
	void _set_font_size(const String &p_property, int p_size);

	Control *_get_focus_link(const NodePath &p_path, const char *p_failure, bool &r_failed) const;
	Control *_next_control() const;
	Control *_last_descendant();
	Control *_get_focus_scope();
	void _get_corners(Vector2 r_corners[4]) const;
	// For the nearest control that lies wholly ahead.
	struct FocusSearch {
		const Control *from;
		Vector2 direction;
		Vector2 corners[4];
		// How far `from` reaches in that direction.
		float edge;
		float distance;
		Control *closest = nullptr;
	};
	static void _search_focus_below(Node *p_at, FocusSearch &r_search);
	Variant _ask_about_drag(const StringName &p_own, const StringName &p_forwarded, const Point2 &p_position, const Variant *p_data) const;

protected:
	static void _bind_methods();
	void _notification(int p_what);
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

	void on_child_added(Node *p_child) override;
	void on_child_removed(Node *p_child) override;

public:
	Control();
	~Control() override;

	// Layout. An anchor that would cross the opposite one pushes it, or stops there.
	void set_anchor(Margin p_margin, float p_anchor, bool p_keep_margin = false, bool p_push_opposite_anchor = true);
	float get_anchor(Margin p_margin) const;
	void set_margin(Margin p_margin, float p_offset);
	float get_margin(Margin p_margin) const;
	void set_anchor_and_margin(Margin p_margin, float p_anchor, float p_offset, bool p_push_opposite_anchor = false);
	// The left and top margins, and the right and bottom ones.
	void set_begin(const Point2 &p_position);
	Point2 get_begin() const { return Point2(data.margins[MARGIN_LEFT], data.margins[MARGIN_TOP]); }
	void set_end(const Point2 &p_position);
	Point2 get_end() const { return Point2(data.margins[MARGIN_RIGHT], data.margins[MARGIN_BOTTOM]); }
	void set_anchors_preset(LayoutPreset p_preset, bool p_keep_margins = false);
	// Places the rectangle, whatever the anchors are, `p_margin` away from the edges that it touches.
	void set_margins_preset(LayoutPreset p_preset, LayoutPresetMode p_resize_mode = PRESET_MODE_MINSIZE, int p_margin = 0);
	void set_anchors_and_margins_preset(LayoutPreset p_preset, LayoutPresetMode p_resize_mode = PRESET_MODE_MINSIZE, int p_margin = 0);

	// In the parent's coordinates; the global ones in those of the canvas.
	void set_position(const Point2 &p_position, bool p_keep_margins = false);
	Point2 get_position() const { return data.cached_position; }
	void set_global_position(const Point2 &p_position, bool p_keep_margins = false);
	Point2 get_global_position() const { return get_global_transform().get_origin(); }
	void set_size(const Size2 &p_size, bool p_keep_margins = false);
	// For containers: anchors at 0, upright and unscaled; larger where the content needs it.
	void fit_in_container(const Rect2 &p_rect);
	Size2 get_size() const { return data.cached_size; }
	Rect2 get_rect() const { return Rect2(data.cached_position, data.cached_size); }
	// Not turned or scaled.
	Rect2 get_global_rect() const { return Rect2(get_global_position(), data.cached_size); }
	Size2 get_parent_area_size() const { return _get_parent_area().size; }
	Rect2 get_anchoring_rect() const override { return Rect2(Point2(), data.cached_size); }
	// Only the direct parent counts.
	Control *get_parent_control() const { return data.parent_control; }

	void set_rotation(float p_radians);
	float get_rotation() const { return data.rotation; }
	void set_rotation_degrees(float p_degrees);
	float get_rotation_degrees() const;
	void set_scale(const Vector2 &p_scale);
	Vector2 get_scale() const { return data.scale; }
	void set_pivot_offset(const Vector2 &p_pivot_offset);
	Vector2 get_pivot_offset() const { return data.pivot_offset; }
	Transform2D get_transform() const override;

	void set_h_grow_direction(GrowDirection p_direction);
	GrowDirection get_h_grow_direction() const { return data.h_grow_direction; }
	void set_v_grow_direction(GrowDirection p_direction);
	GrowDirection get_v_grow_direction() const { return data.v_grow_direction; }
	// `SizeFlags`.
	void set_h_size_flags(int p_flags);
	int get_h_size_flags() const { return data.h_size_flags; }
	void set_v_size_flags(int p_flags);
	int get_v_size_flags() const { return data.v_size_flags; }
	void set_stretch_ratio(float p_ratio);
	float get_stretch_ratio() const { return data.stretch_ratio; }

	// What the content needs. Subclasses override the first one, and call `minimum_size_changed` when it may answer differently.
	virtual Size2 get_minimum_size() const;
	virtual Size2 get_combined_minimum_size() const;
	// The one that "minimum_size_changed" told of last.
	const Size2 &get_told_minimum_size() const { return data.last_minimum_size; }
	void set_custom_minimum_size(const Size2 &p_size);
	Size2 get_custom_minimum_size() const { return data.custom_minimum_size; }
	void minimum_size_changed();
	void set_minimum_size_propagation_blocked(bool p_blocked) { data.minimum_size_propagation_blocked = p_blocked; }

	// Whether what is drawn ends at the rectangle, the children included.
	void set_clip_contents(bool p_enable);
	bool is_clipping_contents() { return data.clip_contents; }
	// For controls that draw beyond their rectangle: they are drawn even when it is out of sight.
	void set_visibility_clip_disabled(bool p_disabled);

	// The look. An empty `p_node_type` is the control's own class, and only then its overrides count. What no theme has is null, 0 or
	// black. Nothing is remembered: ask again for each drawing.
	void set_theme(const Ref<Theme> &p_theme);
	Ref<Theme> get_theme() const;
	// From the theme: to this control and those below it for which it counts.
	void tell_theme_change();
	Ref<Texture> get_icon(const StringName &p_name, const StringName &p_node_type = StringName()) const;
	Ref<StyleBox> get_stylebox(const StringName &p_name, const StringName &p_node_type = StringName()) const;
	Ref<Font> get_font(const StringName &p_name, const StringName &p_node_type = StringName()) const;
	Color get_color(const StringName &p_name, const StringName &p_node_type = StringName()) const;
	// Cut to what lengths can be, so that sums and products of them fit into an int. Scripts get it whole.
	int get_constant(const StringName &p_name, const StringName &p_node_type = StringName()) const;
	bool has_icon(const StringName &p_name, const StringName &p_node_type = StringName()) const;
	bool has_stylebox(const StringName &p_name, const StringName &p_node_type = StringName()) const;
	bool has_font(const StringName &p_name, const StringName &p_node_type = StringName()) const;
	bool has_color(const StringName &p_name, const StringName &p_node_type = StringName()) const;
	bool has_constant(const StringName &p_name, const StringName &p_node_type = StringName()) const;
	// Null takes an override away.
	void add_icon_override(const StringName &p_name, const Ref<Texture> &p_texture);
	void add_shader_override(const StringName &p_name, const Ref<Shader> &p_shader);
	void add_stylebox_override(const StringName &p_name, const Ref<StyleBox> &p_stylebox);
	void add_font_override(const StringName &p_name, const Ref<Font> &p_font);
	void add_color_override(const StringName &p_name, const Color &p_color);
	void add_constant_override(const StringName &p_name, int p_constant);
	bool has_icon_override(const StringName &p_name) const;
	bool has_shader_override(const StringName &p_name) const;
	bool has_stylebox_override(const StringName &p_name) const;
	bool has_font_override(const StringName &p_name) const;
	bool has_color_override(const StringName &p_name) const;
	bool has_constant_override(const StringName &p_name) const;
	// The control's override, made of the project's default font when there is none.
	Ref<Font> get_owned_font();

	// The keyboard focus, which one control of the whole program has.
	void set_focus_mode(FocusMode p_mode);
	FocusMode get_focus_mode() const { return data.focus_mode; }
	bool has_focus() const;
	void grab_focus();
	void release_focus();
	Control *get_focus_owner() const;
	void set_focus_neighbour(Margin p_margin, const NodePath &p_neighbour);
	NodePath get_focus_neighbour(Margin p_margin) const;
	void set_focus_next(const NodePath &p_next) { data.focus_next = p_next; }
	NodePath get_focus_next() const { return data.focus_next; }
	void set_focus_previous(const NodePath &p_previous) { data.focus_prev = p_previous; }
	NodePath get_focus_previous() const { return data.focus_prev; }
	// Where the focus goes from here; null when there is nothing to go to.
	Control *find_next_valid_focus() const;
	Control *find_prev_valid_focus() const;
	// `p_count` is the number of links that were followed already.
	Control *_get_focus_neighbour(Margin p_margin, int p_count = 0);

	// The pointer.
	void set_mouse_filter(MouseFilter p_filter);
	MouseFilter get_mouse_filter() const { return data.mouse_filter; }
	// Ends the way of the event that is being delivered.
	void accept_event();
	virtual bool has_point(const Point2 &p_point) const;
	// Whether children are hit only where this control is.
	virtual bool clips_input() const;
	void set_default_cursor_shape(CursorShape p_shape);
	CursorShape get_default_cursor_shape() const { return data.default_cursor; }
	virtual CursorShape get_cursor_shape(const Point2 &p_position = Point2()) const { return data.default_cursor; }
	void warp_mouse(const Point2 &p_to_position);
	// Takes the held mouse button over from the control that was pressed.
	void grab_click_focus();
	// Also while something is dragged from there.
	bool holds_mouse_focus() const;

	void set_tooltip(const String &p_tooltip) { data.tooltip = p_tooltip; }
	virtual String get_tooltip(const Point2 &p_at_position = Point2()) const { return data.tooltip; }
	// Null for the usual one. The caller owns it.
	virtual Control *make_custom_tooltip(const String &p_text) const;

	// Dragging. Nil is nothing to drag. The target of a forwarding answers in place of this control.
	virtual void set_drag_forwarding(Control *p_target);
	virtual Variant get_drag_data(const Point2 &p_position);
	virtual bool can_drop_data(const Point2 &p_position, const Variant &p_data) const;
	virtual void drop_data(const Point2 &p_position, const Variant &p_data);
	// Follows the pointer. Belongs to the drag from then on.
	void set_drag_preview(Control *p_control);
	void force_drag(const Variant &p_data, Control *p_preview);

	// Popups: shown until somebody clicks elsewhere, unless they are exclusive. For top-level controls and what lies directly below.
	void show_modal(bool p_exclusive = false);
	void _modal_stack_remove();
	bool is_modal_on_top() const;
	void set_pass_on_modal_close_click(bool p_enabled) { data.pass_on_modal_close_click = p_enabled; }
	// Whether the click that closes this control goes on to what lies below it.
	bool get_pass_on_modal_close_click() const { return data.pass_on_modal_close_click; }
	bool is_toplevel_in_tree() const;
	// The popup or window that the control is in.
	Control *get_root_parent_control() const;

	virtual void _close_request() { hide(); }

	String get_configuration_warning() const override;
	void get_argument_hints(const StringName &p_function, int p_index, List<String> *r_hints) const override;
};
