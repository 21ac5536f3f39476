// The ear of its viewport in the 3D world: sounds are heard from here instead of from the camera.
//
// One listener of a viewport counts: the first to come, until another one is made current.
#pragma once

#include "scene/3d/spatial.h"

class Listener : public Spatial {
	OBJECT_CLASS(Listener, Spatial);

	// The wish to be current, which outlasts leaving the world.
	bool current = false;

protected:
	static void _bind_methods();
	void _notification(int p_what);
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

public:
	// Scripts on listeners hear of every move.
	Listener() { set_notify_transform(true); }

	void make_current();
	void clear_current();
	bool is_current() const;
	// The global transform without its scale and mirroring.
	virtual Transform get_listener_transform() const;
};
