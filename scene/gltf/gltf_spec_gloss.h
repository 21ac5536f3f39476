// A material given by diffuse and specular colours and glossiness, until it is converted to albedo, metal and roughness. Lives while
// its material is read.
#pragma once

#include "core/image/image.h"

class GLTFSpecGloss : public Resource {
	OBJECT_CLASS(GLTFSpecGloss, Resource);

	Ref<Image> diffuse_img;
	// As the colours of pictures are written.
	Color diffuse_factor{ 1, 1, 1, 1 };
	float gloss_factor = 1;
	// As light adds up.
	Color specular_factor{ 1, 1, 1, 1 };
	// Glossiness is in the alpha channel.
	Ref<Image> spec_gloss_img;

protected:
	static void _bind_methods();

public:
	Ref<Image> get_diffuse_img() const { return diffuse_img; }
	void set_diffuse_img(const Ref<Image> &p_diffuse_img) { diffuse_img = p_diffuse_img; }
	Color get_diffuse_factor() const { return diffuse_factor; }
	void set_diffuse_factor(const Color &p_diffuse_factor) { diffuse_factor = p_diffuse_factor; }
	float get_gloss_factor() const { return gloss_factor; }
	void set_gloss_factor(float p_gloss_factor) { gloss_factor = p_gloss_factor; }
	Color get_specular_factor() const { return specular_factor; }
	void set_specular_factor(const Color &p_specular_factor) { specular_factor = p_specular_factor; }
	Ref<Image> get_spec_gloss_img() const { return spec_gloss_img; }
	void set_spec_gloss_img(const Ref<Image> &p_spec_gloss_img) { spec_gloss_img = p_spec_gloss_img; }
};
