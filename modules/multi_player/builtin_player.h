// A character model that the project brings along, for users to pick from. `MultiPlayer` reads them from a list.
#pragma once

#include "scene/textures/texture.h"

class BuiltinPlayer : public Reference {
	OBJECT_CLASS(BuiltinPlayer, Reference);

	String model_url;
	String role_name;
	// Null without one.
	Ref<Texture> img_tex;
	// Where the model is read from instead of its address.
	String full_file_path;

protected:
	static void _bind_methods();

public:
	void set_img_tex(const Ref<Texture> &p_texture) { img_tex = p_texture; }
	Ref<Texture> get_img_tex() const { return img_tex; }
	void set_model_url(const String &p_url) { model_url = p_url; }
	String get_model_url() const { return model_url; }
	void set_role_name(const String &p_name) { role_name = p_name; }
	String get_role_name() const { return role_name; }
	void set_full_file_path(const String &p_path) { full_file_path = p_path; }
	String get_full_file_path() const { return full_file_path; }
};
