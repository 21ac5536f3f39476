// A gradient as one row of colours, for shaders to look up.
#pragma once

#include "scene/curves/gradient.h"
#include "scene/textures/texture.h"

class GradientTexture : public Texture {
	OBJECT_CLASS(GradientTexture, Texture);

	// Empty only without a rendering server.
	RID texture;
	Ref<Gradient> gradient;
	int width = 2048;
	bool update_pending = false;

	// However often the width changes, the row is made anew once.
	void _queue_update();
	void _update();

protected:
	static void _bind_methods();

public:
	GradientTexture();
	~GradientTexture() override;

	void set_gradient(const Ref<Gradient> &p_gradient);
	Ref<Gradient> get_gradient() const { return gradient; }
	void set_width(int p_width);

	RID get_rid() const override { return texture; }
	int get_width() const override { return width; }
	int get_height() const override { return 1; }
	bool has_alpha() const override { return true; }
	void set_flags(uint32_t p_flags) override {}
	uint32_t get_flags() const override { return FLAG_FILTER; }
	Ref<Image> get_data() const override;
};
