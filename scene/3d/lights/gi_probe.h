// Light that comes back from the surfaces in a box, for everything in there and while lights move. Somebody has to bake it once.
#pragma once

#include "scene/3d/lights/gi_probe_data.h"
#include "scene/3d/visual_instance.h"
#include "scene/materials/material.h"
#include "scene/meshes/mesh.h"

class GIProbe : public VisualInstance {
	OBJECT_CLASS(GIProbe, VisualInstance);

public:
	// How many cells the longest side of the box has.
	enum Subdiv : int {
		SUBDIV_64,
		SUBDIV_128,
		SUBDIV_256,
		SUBDIV_512,
		SUBDIV_MAX,
	};

	// For a host that shows how far a bake is: the number of steps, then each step, then the end.
	static void (*progress_begin_hook)(int p_step_count);
	static void (*progress_step_hook)(int p_step, const String &p_text);
	static void (*progress_end_hook)();

private:
	struct PlotMesh {
		Ref<Material> override_material;
		Vector<Ref<Material>> materials;
		Ref<Mesh> mesh;
		// In the probe's space.
		Transform xform;
	};

	Ref<GIProbeData> probe_data;
	// These three wait for the next bake. The data gets the others at once.
	Subdiv subdiv = SUBDIV_128;
	Vector3 extents{ 10, 10, 10 };
	int dynamic_range = 4;
	float energy = 1;
	float bias = 1.5f;
	float normal_bias = 0;
	float propagation = 0.7f;
	bool interior = false;
	bool compress = false;

	void _gather_plot_meshes(const Node *p_node, List<PlotMesh> &r_meshes) const;

protected:
	static void _bind_methods();

public:
	GIProbe() { set_disable_scale(true); }

	void set_probe_data(const Ref<GIProbeData> &p_data);
	Ref<GIProbeData> get_probe_data() const { return probe_data; }
	void set_subdiv(Subdiv p_subdiv);
	Subdiv get_subdiv() const { return subdiv; }
	// From the middle of the box to its sides.
	void set_extents(const Vector3 &p_extents) { extents = p_extents; }
	Vector3 get_extents() const { return extents; }
	void set_dynamic_range(int p_range) { dynamic_range = p_range; }
	int get_dynamic_range() const { return dynamic_range; }
	void set_energy(float p_energy);
	float get_energy() const { return energy; }
	void set_bias(float p_bias);
	float get_bias() const { return bias; }
	void set_normal_bias(float p_bias);
	float get_normal_bias() const { return normal_bias; }
	void set_propagation(float p_propagation);
	float get_propagation() const { return propagation; }
	void set_interior(bool p_enable);
	bool is_interior() const { return interior; }
	void set_compress(bool p_enable);
	bool is_compressed() const { return compress; }

	// What is below the node, or below the parent. The debug view shows the cells, as a child, and leaves the data alone.
	void bake(Node *p_from_node = nullptr, bool p_create_visual_debug = false);
	void debug_bake() { bake(nullptr, true); }

	AABB get_aabb() const override { return AABB(-extents, extents * 2); }
	PoolVector<Face3> get_faces(uint32_t p_usage_flags) const override { return PoolVector<Face3>(); }
	String get_configuration_warning() const override;
};
