// The surface of physics bodies: how it rubs and bounces. Bodies that use it listen to "changed".
#pragma once

#include "core/object/resource.h"

class PhysicsMaterial : public Resource {
	OBJECT_CLASS(PhysicsMaterial, Resource);
	RESOURCE_EXTENSION("phymat");

	float friction = 1;
	bool rough = false;
	float bounce = 0;
	bool absorbent = false;

	template <typename T>
	void _change(T &r_value, T p_value) {
		r_value = p_value;
		emit_changed();
	}

protected:
	static void _bind_methods();

public:
	void set_friction(float p_friction) { _change(friction, p_friction); }
	float get_friction() const { return friction; }
	// Whether the friction counts in a contact, even when the other surface has less.
	void set_rough(bool p_rough) { _change(rough, p_rough); }
	bool is_rough() const { return rough; }
	void set_bounce(float p_bounce) { _change(bounce, p_bounce); }
	float get_bounce() const { return bounce; }
	// Whether the bounce is taken away from the other surface's.
	void set_absorbent(bool p_absorbent) { _change(absorbent, p_absorbent); }
	bool is_absorbent() const { return absorbent; }

	// What the physics servers take: the sign has the flag.
	float signed_friction() const { return rough ? -friction : friction; }
	float signed_bounce() const { return absorbent ? -bounce : bounce; }
};
