// Which bones of a skeleton move the vertices of a mesh: bind i serves the mesh's bone i. It names its bone or gives the index, and
// has the transform from the mesh's space to the space of the resting bone.
#pragma once

#include "core/math/transform.h"
#include "core/object/resource.h"

class Skin : public Resource {
	OBJECT_CLASS(Skin, Resource);

	struct Bind {
		// Counts when there is no name.
		int bone = -1;
		StringName name;
		Transform pose;
	};
	Vector<Bind> bind_list;

protected:
	static void _bind_methods();
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

public:
	// Each change tells "changed".
	void set_bind_count(int p_size);
	int get_bind_count() const { return bind_list.size(); }
	void add_bind(int p_bone, const Transform &p_pose);
	void add_bind_by_name(const String &p_name, const Transform &p_pose);
	void set_bind_bone(int p_index, int p_bone);
	int get_bind_bone(int p_index) const;
	void set_bind_name(int p_index, const StringName &p_name);
	StringName get_bind_name(int p_index) const;
	void set_bind_pose(int p_index, const Transform &p_pose);
	Transform get_bind_pose(int p_index) const;
	void clear_binds();
};
