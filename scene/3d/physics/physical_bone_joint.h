// How a physical bone hangs on the one above it: a kind of joint and its settings, which scripts and scenes know as properties of the
// bone, "joint_constraints/...". Angles are in degrees there and in radians on the server.
#pragma once

#include "core/containers/local_vector.h"
#include "core/math/transform.h"
#include "core/variant/property_info.h"

class PhysicalBoneJoint {
public:
	enum Type : int {
		NONE,
		PIN,
		CONE,
		HINGE,
		SLIDER,
		SIX_DOF,
	};

private:
	const Type type;
	// As the server takes them, in the order of the kind's table; one table after the other for the three axes.
	LocalVector<float> values;

	// -1 when there is no such setting.
	int _find(const String &p_name) const;

public:
	explicit PhysicalBoneJoint(Type p_type);

	Type get_type() const { return type; }
	bool set(const String &p_name, const Variant &p_value);
	bool get(const String &p_name, Variant &r_value) const;
	void get_property_list(List<PropertyInfo> *p_list) const;

	// A new joint on the server, with these settings. The frames are in the space of the bodies.
	RID make(const RID &p_body_a, const Transform &p_frame_a, const RID &p_body_b, const Transform &p_frame_b) const;
};
