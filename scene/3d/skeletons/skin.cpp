#include "scene/3d/skeletons/skin.h"

#include "core/object/class_db.h"

void Skin::set_bind_count(int p_size) {
	FAIL_IF(p_size < 0);
	FAIL_IF(bind_list.resize(p_size) != OK);
	emit_changed();
}

void Skin::add_bind(int p_bone, const Transform &p_pose) {
	const int index = bind_list.size();
	set_bind_count(index + 1);
	set_bind_bone(index, p_bone);
	set_bind_pose(index, p_pose);
}

void Skin::add_bind_by_name(const String &p_name, const Transform &p_pose) {
	const int index = bind_list.size();
	set_bind_count(index + 1);
	set_bind_name(index, p_name);
	set_bind_pose(index, p_pose);
}

void Skin::set_bind_bone(int p_index, int p_bone) {
	const int bind_count = bind_list.size();
	FAIL_INDEX(p_index, bind_count);
	bind_list.write[p_index].bone = p_bone;
	emit_changed();
}

int Skin::get_bind_bone(int p_index) const {
	const int bind_count = bind_list.size();
	FAIL_INDEX_V(p_index, bind_count, -1);
	return bind_list[p_index].bone;
}

void Skin::set_bind_name(int p_index, const StringName &p_name) {
	const int bind_count = bind_list.size();
	FAIL_INDEX(p_index, bind_count);
	bind_list.write[p_index].name = p_name;
	emit_changed();
}

StringName Skin::get_bind_name(int p_index) const {
	const int bind_count = bind_list.size();
	FAIL_INDEX_V(p_index, bind_count, StringName());
	return bind_list[p_index].name;
}

void Skin::set_bind_pose(int p_index, const Transform &p_pose) {
	const int bind_count = bind_list.size();
	FAIL_INDEX(p_index, bind_count);
	bind_list.write[p_index].pose = p_pose;
	emit_changed();
}

Transform Skin::get_bind_pose(int p_index) const {
	const int bind_count = bind_list.size();
	FAIL_INDEX_V(p_index, bind_count, Transform());
	return bind_list[p_index].pose;
}

void Skin::clear_binds() {
	bind_list.clear();
	emit_changed();
}

bool Skin::_set(const StringName &p_name, const Variant &p_value) {
	const String name = p_name;
	if (name == "bind_count") {
		set_bind_count(p_value);
		return true;
	}
	if (!name.begins_with("bind/")) {
		return false;
	}
	const int index = name.get_slicec('/', 1).to_int();
	const String what = name.get_slicec('/', 2);
	if (what == "bone") {
		set_bind_bone(index, p_value);
	} else if (what == "name") {
		set_bind_name(index, p_value);
	} else if (what == "pose") {
		set_bind_pose(index, p_value);
	} else {
		return false;
	}
	return true;
}

bool Skin::_get(const StringName &p_name, Variant &r_value) const {
	const String name = p_name;
	if (name == "bind_count") {
		r_value = bind_list.size();
		return true;
	}
	if (!name.begins_with("bind/")) {
		return false;
	}
	const int index = name.get_slicec('/', 1).to_int();
	const String what = name.get_slicec('/', 2);
	if (what == "bone") {
		r_value = get_bind_bone(index);
	} else if (what == "name") {
		r_value = String(get_bind_name(index));
	} else if (what == "pose") {
		r_value = get_bind_pose(index);
	} else {
		return false;
	}
	return true;
}

void Skin::_get_property_list(List<PropertyInfo> *p_list) const {
	p_list->push_back(PropertyInfo(Variant::INT, "bind_count", PROPERTY_HINT_RANGE, "0,16384,1,or_greater"));
	for (int i = 0; i < bind_list.size(); ++i) {
		const String prefix = "bind/" + itos(i) + "/";
		p_list->push_back(PropertyInfo(Variant::STRING, prefix + "name"));
		p_list->push_back(PropertyInfo(Variant::INT, prefix + "bone", PROPERTY_HINT_RANGE, "0,16384,1,or_greater",
				bind_list[i].name == StringName() ? PROPERTY_USAGE_DEFAULT : PROPERTY_USAGE_NOEDITOR));
		p_list->push_back(PropertyInfo(Variant::TRANSFORM, prefix + "pose"));
	}
}

void Skin::_bind_methods() {
	ClassDB::bind_method({ "set_bind_count", "bind_count" }, &Skin::set_bind_count);
	ClassDB::bind_method({ "get_bind_count" }, &Skin::get_bind_count);
	ClassDB::bind_method({ "add_bind", "bone", "pose" }, &Skin::add_bind);
	ClassDB::bind_method({ "set_bind_pose", "bind_index", "pose" }, &Skin::set_bind_pose);
	ClassDB::bind_method({ "get_bind_pose", "bind_index" }, &Skin::get_bind_pose);
	ClassDB::bind_method({ "set_bind_name", "bind_index", "name" }, &Skin::set_bind_name);
	ClassDB::bind_method({ "get_bind_name", "bind_index" }, &Skin::get_bind_name);
	ClassDB::bind_method({ "set_bind_bone", "bind_index", "bone" }, &Skin::set_bind_bone);
	ClassDB::bind_method({ "get_bind_bone", "bind_index" }, &Skin::get_bind_bone);
	ClassDB::bind_method({ "clear_binds" }, &Skin::clear_binds);
}
