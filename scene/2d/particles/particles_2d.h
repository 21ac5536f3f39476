// Particles of the plane that the rendering server simulates, as the process material says, and draws as quads with one texture.
#pragma once

#include "scene/2d/node_2d.h"
#include "scene/particles/gpu_particles_node.h"

class Particles2D : public GPUParticlesNode<Particles2D, Node2D> {
	OBJECT_CLASS(Particles2D, Node2D);

public:
	enum DrawOrder : int {
		DRAW_ORDER_INDEX = VisualServer::PARTICLES_DRAW_ORDER_INDEX,
		DRAW_ORDER_LIFETIME = VisualServer::PARTICLES_DRAW_ORDER_LIFETIME,
	};

private:
	Rect2 visibility_rect;
	Ref<Texture> texture;
	Ref<Texture> normal_map;

	void _update_emission_transform();

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	Particles2D();
	~Particles2D() override;

	// Makes room on the server; an amount above it is cut.
	void hvk_set_max_amount(int p_max_amount);
	void set_amount(int p_amount);
	void set_lifetime(float p_lifetime);
	// Without local coordinates particles stay in the world where the node moves on.
	void set_use_local_coordinates(bool p_enable);
	void set_draw_order(DrawOrder p_order) { _set_draw_order(p_order); }
	DrawOrder get_draw_order() const { return DrawOrder(draw_order); }
	// A material as new, made for space, is changed to fall down in the plane.
	void set_process_material(const Ref<Material> &p_material);

	// Nothing is drawn while this is out of sight.
	void set_visibility_rect(const Rect2 &p_visibility_rect);
	Rect2 get_visibility_rect() const { return visibility_rect; }
	// Around the particles as they are now. Waits for the GPU.
	Rect2 capture_rect() const;
	void set_texture(const Ref<Texture> &p_texture);
	Ref<Texture> get_texture() const { return texture; }
	void set_normal_map(const Ref<Texture> &p_texture);
	Ref<Texture> get_normal_map() const { return normal_map; }

	String get_configuration_warning() const override;
};
