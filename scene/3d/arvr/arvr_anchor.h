// Follows something that was found in the real world, such as a table, or else a part of the viewer's body. The `ARVRServer` has the
// tracker with that number.
#pragma once

#include "scene/3d/spatial.h"

class Mesh;

class ARVRAnchor : public Spatial {
	OBJECT_CLASS(ARVRAnchor, Spatial);

	int anchor_id = 1;
	// Whether the last frame found it.
	bool active = true;
	Vector3 size;
	Ref<Mesh> mesh;

	void _follow();

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	void set_anchor_id(int p_anchor_id) { anchor_id = p_anchor_id; }
	int get_anchor_id() const { return anchor_id; }
	// Of an anchor only.
	String get_anchor_name() const;
	bool get_is_active() const { return active; }
	// The device says it as the scale of its pose, which the node's own transform doesn't have.
	Vector3 get_size() const { return size; }
	// Through the node, as level as that is; in its parent's space.
	Plane get_plane() const;
	Ref<Mesh> get_mesh() const;
};
