// Moves another 3D node, which is neither above nor below it, with itself.
#pragma once

#include "scene/3d/spatial.h"

class RemoteTransform : public Spatial {
	OBJECT_CLASS(RemoteTransform, Spatial);

	NodePath remote_node;
	// Of the node that the path led to when it was last followed; 0 for none.
	ObjectID cache = 0;
	bool use_global_coordinates = true;
	bool update_remote_position = true;
	bool update_remote_rotation = true;
	bool update_remote_scale = true;

	void _update_cache();
	void _update_remote();

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	RemoteTransform() { set_notify_transform(true); }

	void set_remote_node(const NodePath &p_path);
	NodePath get_remote_node() const { return remote_node; }
	// Follows the path again, after nodes were renamed or moved.
	void force_update_cache() { _update_cache(); }
	// Counts from the next move or change on.
	void set_use_global_coordinates(bool p_enable) { use_global_coordinates = p_enable; }
	bool get_use_global_coordinates() const { return use_global_coordinates; }
	void set_update_position(bool p_update);
	bool get_update_position() const { return update_remote_position; }
	void set_update_rotation(bool p_update);
	bool get_update_rotation() const { return update_remote_rotation; }
	void set_update_scale(bool p_update);
	bool get_update_scale() const { return update_remote_scale; }
};
