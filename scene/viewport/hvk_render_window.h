// Shows the 3D scene in one more native window, for rooms whose walls are screens. Opening it adds the node to the tree's root, unless it
// has a place already.
//
// A new window is hidden: the next `open` shows it and brings it to the front. When the user closes it, the platform calls `close`.
// What the walls are like is kept by the rendering server, by numbers that the program chooses.
#pragma once

#include "scene/viewport/window_interface.h"

struct Hvk_Cave_Info;

class HVKRenderWindow : public WindowInterface {
	OBJECT_CLASS(HVKRenderWindow, WindowInterface);

	// Looks at the scene when no other camera does.
	RID own_camera;

	void _open(const Vector2 &) { open(); }
	Vector2 _get_centre_position() const;
	void _update_window_size();
	static Hvk_Cave_Info &_get_cave_info(int p_viewport_id);

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	HVKRenderWindow();

	void open() override;
	void close(bool p_close_from_os) override;
	void set_win_size(const Vector2 &p_size) override;
	void set_win_position(const Vector2 &p_position) override;
	// Over the main window.
	void centre_window() override;
	void set_fullscreen(bool p_enable);

	// The wall that is shown here. The others are about any wall.
	void set_cave_viewport_id(int p_viewport_id);
	void set_display_size(int p_viewport_id, const Vector2 &p_size);
	void set_display_center(int p_viewport_id, const Vector3 &p_display_center);
	// Degrees around each axis.
	void set_head_rotation(int p_viewport_id, const Vector3 &p_head_rotation);
	void set_cave_win_positon(int p_viewport_id, const Vector2 &p_position);
};
