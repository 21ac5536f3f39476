// Particles that the rendering server simulates, as the process material says, and draws with the meshes of up to four passes.
#pragma once

#include "core/containers/vector.h"
#include "scene/3d/drawing/geometry_instance.h"
#include "scene/meshes/mesh.h"
#include "scene/particles/gpu_particles_node.h"

class Particles : public GPUParticlesNode<Particles, GeometryInstance> {
	OBJECT_CLASS(Particles, GeometryInstance);

public:
	enum DrawOrder : int {
		DRAW_ORDER_INDEX = VisualServer::PARTICLES_DRAW_ORDER_INDEX,
		DRAW_ORDER_LIFETIME = VisualServer::PARTICLES_DRAW_ORDER_LIFETIME,
		DRAW_ORDER_VIEW_DEPTH = VisualServer::PARTICLES_DRAW_ORDER_VIEW_DEPTH,
	};
	// Passes that have a property.
	static constexpr int MAX_DRAW_PASSES = 4;

private:
	AABB visibility_aabb;
	// At least one, and as many materials. "material_draw" is the first of these; what one of them becomes, the first surface of every
	// pass does.
	Vector<Ref<Mesh>> draw_passes;
	Vector<Ref<Material>> draw_pass_materials;

	void _set_draw_pass_material(int p_pass, const Ref<Material> &p_material);
	// Unless another pass still has it.
	void _leave_mesh(const Ref<Mesh> &p_mesh);

protected:
	static void _bind_methods();
	void _notification(int p_what);
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	Particles();
	~Particles() override;

	// Makes room on the server; an amount above it is cut.
	void hvk_set_max_amount(int p_max_amount);
	void set_amount(int p_amount);
	void set_lifetime(float p_lifetime);
	// Without local coordinates particles stay in the world where the node moves on.
	void set_use_local_coordinates(bool p_enable) {
		_set_and_send(local_coords, p_enable, &VisualServer::particles_set_use_local_coordinates);
	}
	void set_draw_order(DrawOrder p_order) { _set_draw_order(p_order); }
	DrawOrder get_draw_order() const { return DrawOrder(draw_order); }
	void set_process_material(const Ref<Material> &p_material) { _set_process_material(p_material); }

	// Nothing is drawn while this is out of sight.
	void set_visibility_aabb(const AABB &p_aabb) { _set_and_send(visibility_aabb, p_aabb, &VisualServer::particles_set_custom_aabb); }
	AABB get_visibility_aabb() const { return visibility_aabb; }
	// Around the particles as they are now. Waits for the GPU.
	AABB capture_aabb() const { return VisualServer::get_singleton()->particles_get_current_aabb(particles_rid); }

	void set_draw_passes(int p_count);
	int get_draw_passes() const { return draw_passes.size(); }
	void set_draw_pass_mesh(int p_pass, const Ref<Mesh> &p_mesh);
	// Null beyond the passes.
	Ref<Mesh> get_draw_pass_mesh(int p_pass) const;

	AABB get_aabb() const override { return AABB(); }
	PoolVector<Face3> get_faces(uint32_t p_usage_flags) const override { return PoolVector<Face3>(); }
	void change_callback(Object *p_changed, const char *p_property) override;
	String get_configuration_warning() const override;
};
