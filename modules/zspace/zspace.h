// A zSpace display: glasses and a pen whose places are known.
//
//	var zspace = HVKZSpace.new()
//	if zspace.initialize() == OK:
//		zspace.connect("trancker_button_press", self, "on_pen_pressed") # time, place of the pen, button
//		... each frame: zspace.get_head_pose(), zspace.get_stylus_pose()
//
// All questions go to the display's own library, which also calls when something happens to the pen. Without it every method says so and
// returns nothing.
#pragma once

#include "core/object/reference.h"
#include "modules/zspace/zspace_runtime.h"

class HVKZSpace : public Reference {
	OBJECT_CLASS(HVKZSpace, Reference);

public:
	// What has buttons and lights.
	enum ZSpaceHandle : int {
		STYLUS,
		ZSPACEHANDLE_MAX,
	};

	// How the pen moves the mouse.
	enum EmulationMouseMovementMode : int {
		MOUSE_MOVEMENT_MODE_ABSOLUTE,
		MOUSE_MOVEMENT_MODE_RELATIVE,
	};

	enum EmulationMouseButton : int {
		MOUSE_BUTTON_UNKNOWN = -1,
		MOUSE_BUTTON_LEFT,
		MOUSE_BUTTON_RIGHT,
		MOUSE_BUTTON_CENTER,
	};

private:
	using Handle = ZSpaceRuntime::Handle;

	Handle context = nullptr;
	Handle stylus_handle = nullptr;
	Handle display_handle = nullptr;

	bool _is_open(const char *p_message = "zspace not initialize\n") const;
	bool _has(ZSpaceHandle p_handle) const { return _is_open() && p_handle == STYLUS; }
	void _close();
	Transform _get_pose(int p_target_type);
	// Ask the pen, and the display's mouse emulation.
	template <typename T, typename... Args>
	T _ask_target(int p_operation, ZSpaceHandle p_handle, T p_default, Args... p_args) const;
	template <typename T, typename... Args>
	T _ask_emulation(int p_operation, T p_default, Args... p_args) const;

protected:
	static void _bind_methods();

public:
	~HVKZSpace() override { _close(); }

	// Anew when it is initialized already.
	Error initialize();

	// As the display tells them, in its units.
	Transform get_head_pose() { return _get_pose(0); }
	Transform get_stylus_pose() { return _get_pose(1); }
	Vector2 get_display_size() const;
	Vector3 get_display_angle() const;

	int get_num_target_buttons(ZSpaceHandle p_handle) const;
	bool is_target_button_pressed(ZSpaceHandle p_handle, int p_button_id) const;

	void set_target_led_enabled(ZSpaceHandle p_handle, bool p_enabled);
	bool is_target_led_enabled(ZSpaceHandle p_handle) const;
	void set_target_led_color(ZSpaceHandle p_handle, const Color &p_color);
	Color get_target_led_color(ZSpaceHandle p_handle) const;

	void set_target_vibration_enabled(ZSpaceHandle p_handle, bool p_enabled);
	bool is_target_vibration_enabled(ZSpaceHandle p_handle) const;
	bool is_target_vibrating(ZSpaceHandle p_handle) const;
	void start_target_vibration(ZSpaceHandle p_handle, float p_on_period, float p_off_period, int p_times, float p_intensity);
	void stop_target_vibration(ZSpaceHandle p_handle);

	bool is_target_tap_pressed(ZSpaceHandle p_handle) const;
	void set_target_tap_hold_threshold(ZSpaceHandle p_handle, float p_seconds);
	float get_target_tap_hold_threshold(ZSpaceHandle p_handle) const;

	void set_mouse_emulation_enabled(bool p_enabled);
	bool is_mouse_emulation_enabled() const;
	void set_stylus_as_mouse_emulation_target();
	void set_mouse_emulation_movement_mode(EmulationMouseMovementMode p_mode);
	EmulationMouseMovementMode get_mouse_emulation_movement_mode() const;
	void set_mouse_emulation_max_distance(float p_distance);
	float get_mouse_emulation_max_distance() const;
	void set_mouse_emulation_button_mapping(int p_button_id, EmulationMouseButton p_mouse_button);
	EmulationMouseButton get_mouse_emulation_button_mapping(int p_button_id) const;
};
