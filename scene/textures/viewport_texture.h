// Shows what a viewport renders. Every viewport has one of its own; one that is saved in a scene names its viewport by a path there and
// finds it when the scene is instanced.
//
// Whoever uses the texture gets a proxy, which the rendering server points at the viewport's picture.
#pragma once

#include "core/text/node_path.h"
#include "scene/textures/texture.h"

class Viewport;

class ViewportTexture : public Texture {
	OBJECT_CLASS(ViewportTexture, Texture);

	friend class Viewport;

	// From the root of the scene.
	NodePath path;
	// It has this texture in its list.
	Viewport *viewport = nullptr;
	uint32_t flags = 0;
	RID proxy;

	void _bind_to(Viewport *p_viewport);
	void _unbind();

protected:
	static void _bind_methods();

public:
	ViewportTexture();
	~ViewportTexture() override;

	void set_viewport_path_in_scene(const NodePath &p_path);
	NodePath get_viewport_path_in_scene() const { return path; }
	void setup_local_to_scene() override;
	// Null while unbound.
	Viewport *get_viewport() const { return viewport; }

	RID get_rid() const override { return proxy; }
	int get_width() const override;
	int get_height() const override;
	Size2 get_size() const override;
	bool has_alpha() const override { return false; }
	void set_flags(uint32_t p_flags) override;
	uint32_t get_flags() const override { return flags; }
	Ref<Image> get_data() const override;
};
