// Tells when a rectangle comes into sight of the viewports of its 2D world, and when it goes. The world's index judges that by its cells,
// so what is near the edge of a view may count as seen.
#pragma once

#include "core/containers/set.h"
#include "scene/2d/node_2d.h"
#include "scene/worlds/world_2d.h"

class VisibilityNotifier2D : public Node2D, private SpatialIndexer2D::Notifier {
	OBJECT_CLASS(VisibilityNotifier2D, Node2D);

	// The viewports that see the rectangle.
	Set<Viewport *> viewports;
	// In the node's own space.
	Rect2 rect = Rect2(-10, -10, 20, 20);
	// The world whose index has the notifier; null outside the tree.
	Ref<World2D> indexed_world;

	Rect2 _get_world_rect() const { return get_global_transform().xform(rect); }
	void _leave_world();
	void _enter_viewport(Viewport *p_viewport) override;
	void _exit_viewport(Viewport *p_viewport) override;

protected:
	static void _bind_methods();
	void _notification(int p_what);
	// The first viewport sees it, or the last one no longer does.
	virtual void _enter_screen() {}
	virtual void _exit_screen() {}

public:
	VisibilityNotifier2D() { set_notify_transform(true); }

	void set_rect(const Rect2 &p_rect);
	Rect2 get_rect() const { return rect; }
	bool is_on_screen() const { return !viewports.empty(); }
};
