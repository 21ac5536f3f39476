// Tells when a box comes into sight of the cameras of its 3D world, and when it goes.
#pragma once

#include "core/containers/set.h"
#include "scene/3d/spatial.h"
#include "scene/worlds/world.h"

class VisibilityNotifier : public Spatial, private SpatialIndexer::Notifier {
	OBJECT_CLASS(VisibilityNotifier, Spatial);

	// The cameras that see the box.
	Set<Camera *> cameras;
	// In the node's own space.
	AABB aabb{ Vector3(-1, -1, -1), Vector3(2, 2, 2) };
	// The world whose index has the notifier; null outside of a world.
	Ref<World> indexed_world;

	AABB _get_world_aabb() const { return get_global_transform().xform(aabb); }
	void _update_index();
	void _enter_camera(Camera *p_camera) override;
	void _exit_camera(Camera *p_camera) override;

protected:
	static void _bind_methods();
	void _notification(int p_what);
	// The first camera sees it, or the last one no longer does.
	virtual void _screen_enter() {}
	virtual void _screen_exit() {}

public:
	VisibilityNotifier() { set_notify_transform(true); }

	void set_aabb(const AABB &p_aabb);
	AABB get_aabb() const { return aabb; }
	bool is_on_screen() const { return !cameras.empty(); }
};
