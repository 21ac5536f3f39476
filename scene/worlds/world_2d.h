// What viewports of one 2D world share: the canvas that its items are drawn on, the space in which its physics happens, and which
// viewports those are.
#pragma once

#include "core/containers/set.h"
#include "core/object/resource.h"

class Physics2DDirectSpaceState;
class Viewport;

class World2D : public Resource {
	OBJECT_CLASS(World2D, Resource);

	RID canvas;
	RID space;
	// Those in the tree; each leaves before it goes.
	Set<Viewport *> viewports;

protected:
	static void _bind_methods();

public:
	// Reads the project's defaults for the space.
	World2D();
	~World2D() override;

	RID get_canvas() const { return canvas; }
	RID get_space() const { return space; }
	// Null while the space is not accessible.
	Physics2DDirectSpaceState *get_direct_space_state() const;

	void register_viewport(Viewport *p_viewport);
	void remove_viewport(Viewport *p_viewport);
	// In the order in which all else goes through them.
	const Set<Viewport *> &get_viewports() const { return viewports; }
};
