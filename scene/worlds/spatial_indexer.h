// Knows which notifiers are in sight of which cameras of a 3D world: those whose boxes meet what the camera sees.
//
// The world owns it. Cameras are in it while they are their viewports' current ones. Notifiers and cameras leave before they go; what a
// notifier calls may make others come, move and go. Main thread only.
#pragma once

#include "core/containers/list.h"
#include "core/containers/map.h"
#include "core/containers/vector.h"
#include "core/geometry/octree_definition.h"

class Camera;

class SpatialIndexer {
public:
	// What nodes implement that want to know who sees them.
	class Notifier {
	public:
		virtual void _enter_camera(Camera *p_camera) = 0;
		virtual void _exit_camera(Camera *p_camera) = 0;

	protected:
		~Notifier() = default;
	};

private:
	struct NotifierData {
		AABB aabb;
		// 0 when the octree can't take the box.
		uint32_t id = 0;
	};

	struct Sighting {
		// In which the notifier was last found.
		uint64_t pass = 0;
		// The notifier knows that it is seen.
		bool is_told = false;
	};

	struct CameraData {
		// Tells a camera from one that took its place in memory.
		uint64_t serial = 0;
		Map<Notifier *, Sighting> seen;
		bool is_leaving = false;
	};

	// More are not seen by one camera.
	static constexpr int MAX_SEEN = 32768;

	Octree<Notifier, false> octree;
	Map<Notifier *, NotifierData> notifiers;
	Map<Camera *, CameraData> cameras;
	// Room for what one camera sees.
	LocalVector<Notifier *> cull_buffer;
	// Somebody came, went or moved since the last pass.
	bool changed = false;
	uint64_t pass = 0;
	uint64_t last_serial = 0;
	uint64_t last_frame = 0;

	CameraData *_find_camera(Camera *p_camera, uint64_t p_serial);
	void _update_camera_view(Camera *p_camera, CameraData &p_data);

public:
	void _add_camera(Camera *p_camera);
	void _update_camera(Camera *p_camera);
	void _remove_camera(Camera *p_camera);

	// Boxes are in the world's coordinates.
	void _notifier_add(Notifier *p_notifier, const AABB &p_aabb);
	void _notifier_update(Notifier *p_notifier, const AABB &p_aabb);
	void _notifier_remove(Notifier *p_notifier);

	// Tells the notifiers what has changed, once a frame. Costs nothing when nothing has.
	void _update_visibility(uint64_t p_frame);

	void collect_cameras(List<Camera *> *r_cameras) const;
};
