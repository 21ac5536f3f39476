// A curve as one row of real numbers, for shaders to look up.
#pragma once

#include "scene/curves/curve.h"
#include "scene/textures/texture.h"

class CurveTexture : public Texture {
	OBJECT_CLASS(CurveTexture, Texture);
	RESOURCE_EXTENSION("curvetex");

	// Empty only without a rendering server.
	RID texture;
	Ref<Curve> curve;
	int width = 2048;

	void _update();

protected:
	static void _bind_methods();

public:
	CurveTexture();
	~CurveTexture() override;

	void set_width(int p_width);
	void set_curve(const Ref<Curve> &p_curve);
	Ref<Curve> get_curve() const { return curve; }
	// A flat line at 1 in this range, unless there is a curve.
	void make_default_curve(float p_min, float p_max);

	RID get_rid() const override { return texture; }
	int get_width() const override { return width; }
	int get_height() const override { return 1; }
	bool has_alpha() const override { return false; }
	void set_flags(uint32_t p_flags) override {}
	uint32_t get_flags() const override { return FLAG_FILTER; }
};
