// How a surface, a canvas item or particles are drawn: a shader with its parameters, in one object of the rendering server. The
// classes derived from it say where the shader comes from.
#pragma once

#include "core/object/resource.h"
#include "servers/visual/visual_server.h"

class Material : public Resource {
	OBJECT_CLASS(Material, Resource);
	RESOURCE_EXTENSION("material");

	// As long as this object lives; empty only without a rendering server.
	RID material_rid;
	Ref<Material> next_pass;
	int render_priority = 0;

protected:
	static void _bind_methods();
	void validate_property_info(PropertyInfo &r_property) const override;

	// Whether "next_pass" is shown and saved.
	virtual bool _allows_next_pass() const { return false; }

public:
	static constexpr int RENDER_PRIORITY_MIN = VisualServer::MATERIAL_RENDER_PRIORITY_MIN;
	static constexpr int RENDER_PRIORITY_MAX = VisualServer::MATERIAL_RENDER_PRIORITY_MAX;

	Material();
	~Material() override;

	// A property that takes any material is saved as such, whatever is found in the file later.
	String get_class_for_save() const override { return "Material"; }
	RID get_rid() const override { return material_rid; }

	virtual VisualServer::ShaderMode get_shading_mode() const = 0;
	// Drawn over this one. Refused when that would go round in a circle.
	void set_next_pass(const Ref<Material> &p_next_pass);
	Ref<Material> get_next_pass() const { return next_pass; }
	// Among transparent objects the higher one is drawn later.
	void set_render_priority(int p_priority);
	int get_render_priority() const { return render_priority; }
};
