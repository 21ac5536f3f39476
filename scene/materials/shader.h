// A program in the shading language, as a resource that materials share. The rendering server keeps and compiles the code; what is
// here beside it makes properties of the program's uniforms. One thread at a time changes it, while others may use it for materials.
#pragma once

#include "core/base/first_use.h"
#include "core/containers/map.h"
#include "core/object/resource.h"

#include <memory>

class Texture;

class Shader : public Resource {
	OBJECT_CLASS(Shader, Resource);

public:
	enum Mode : int {
		MODE_SPATIAL,
		MODE_CANVAS_ITEM,
		MODE_PARTICLES,
		MODE_MAX,
	};

private:
	// As long as this object lives; empty only without a rendering server.
	RID shader_rid;
	Mode mode = MODE_SPATIAL;
	String custom_defines;
	// From "shader_param/" and a uniform's name to that name, as they were last listed.
	using ParamNames = Map<StringName, StringName>;
	mutable FirstUse<std::shared_ptr<const ParamNames>> param_names;
	// Textures and cube maps.
	Map<StringName, Ref<Resource>> default_texture_params;

	std::shared_ptr<const ParamNames> _list_params(List<PropertyInfo> *r_params, List<PropertyInfo> *r_defaulted) const;

protected:
	static void _bind_methods();

	// Before the code is used: shaders that generate theirs bring it up to date here.
	virtual void _update_shader() const {}
	// These two leave it to the caller to tell of the change. The second one takes a cube map, too, which is no `Texture`.
	void _send_code(const String &p_code);
	void _send_default_texture(const StringName &p_param, const Ref<Resource> &p_texture);

public:
	Shader();
	~Shader() override;

	// A property that takes any shader is saved as such.
	String get_class_for_save() const override { return "Shader"; }
	RID get_rid() const override;

	virtual Mode get_mode() const { return mode; }
	// Whether somebody wrote the code.
	virtual bool has_source_text() const { return true; }

	void set_code(const String &p_code);
	String get_code() const;
	// For a uniform that materials don't set, which hides it from them.
	void set_default_texture_param(const StringName &p_param, const Ref<Texture> &p_texture);
	Ref<Texture> get_default_texture_param(const StringName &p_param) const;
	void set_custom_defines(const String &p_custom_defines);
	String get_custom_defines() const { return custom_defines; }

	// The uniforms as properties of a material. Those with a default texture come apart, as only some materials have them. Both may be
	// null.
	void get_param_list(List<PropertyInfo> *r_params, List<PropertyInfo> *r_defaulted = nullptr) const;
	// The uniform behind such a property; empty when there is none.
	StringName map_param_property(const StringName &p_property) const;
	// Knows only what was there when the parameters were last listed or looked up.
	bool has_param(const StringName &p_name) const;
};
