// A child of a skeleton that one of its bones carries along, with everything below it.
#pragma once

#include "scene/3d/skeletons/skeleton.h"

class BoneAttachment : public Spatial {
	OBJECT_CLASS(BoneAttachment, Spatial);

	String bone_name;
	bool is_bound = false;

	void _bind_to_bone();
	void _unbind_from_bone();

protected:
	static void _bind_methods();
	void _notification(int p_what);
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	void set_bone_name(const String &p_name);
	String get_bone_name() const { return bone_name; }
};
