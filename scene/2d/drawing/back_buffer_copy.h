// Draws nothing, but has what was drawn so far copied, so that the shaders of the items after it can read it as the screen texture.
#pragma once

#include "scene/2d/node_2d.h"

class BackBufferCopy : public Node2D {
	OBJECT_CLASS(BackBufferCopy, Node2D);

public:
	enum CopyMode : int {
		COPY_MODE_DISABLED,
		COPY_MODE_RECT,
		COPY_MODE_VIEWPORT,
	};

private:
	// In the node's own space. All zeros mean the whole viewport.
	Rect2 rect = Rect2(-100, -100, 200, 200);
	CopyMode copy_mode = COPY_MODE_RECT;

	void _update_copy_mode();

protected:
	static void _bind_methods();

public:
	BackBufferCopy();

	void set_rect(const Rect2 &p_rect);
	Rect2 get_rect() const { return rect; }
	Rect2 get_anchoring_rect() const override { return rect; }
	void set_copy_mode(CopyMode p_mode);
	CopyMode get_copy_mode() const { return copy_mode; }
};
