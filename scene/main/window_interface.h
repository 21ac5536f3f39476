// A viewport that shows its content in a native window of its own.
#pragma once

#include "scene/main/viewport.h"

class WindowInterface : public Viewport {
	OBJECT_CLASS(WindowInterface, Viewport);

protected:
	bool input_exclusive = false;
	bool opened = false;

public:
	// Called when the native window goes; with `p_skip_native` nobody asks for that window to be closed.
	virtual void close(bool p_skip_native) {}
	// While the last click was in its window, only that window's input names its window.
	bool is_input_exclusive() const { return input_exclusive; }
	bool is_open() const { return opened; }
};
