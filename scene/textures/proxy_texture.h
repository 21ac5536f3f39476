// Stands for another texture, which may change while this one is in use everywhere.
#pragma once

#include "scene/textures/texture.h"

class ProxyTexture : public Texture {
	OBJECT_CLASS(ProxyTexture, Texture);

	// Empty only without a rendering server.
	RID proxy;
	Ref<Texture> base;

protected:
	static void _bind_methods();

public:
	ProxyTexture();
	~ProxyTexture() override;

	// Takes the handle that the other texture has now.
	void set_base(const Ref<Texture> &p_texture);
	Ref<Texture> get_base() const { return base; }

	RID get_rid() const override { return proxy; }
	int get_width() const override { return base.is_valid() ? base->get_width() : 1; }
	int get_height() const override { return base.is_valid() ? base->get_height() : 1; }
	bool has_alpha() const override { return base.is_valid() && base->has_alpha(); }
	void set_flags(uint32_t p_flags) override {}
	uint32_t get_flags() const override { return base.is_valid() ? base->get_flags() : 0; }
	bool stands_on(const Texture *p_texture) const override { return p_texture == this || (base.is_valid() && base->stands_on(p_texture)); }
};
