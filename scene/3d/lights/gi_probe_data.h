// What a GI probe was baked to. All of it lives in the rendering server.
#pragma once

#include "core/object/resource.h"
#include "servers/visual/visual_server.h"

class GIProbeData : public Resource {
	OBJECT_CLASS(GIProbeData, Resource);

	// As long as this object lives; empty only without a rendering server, or where the renderer knows no such probes.
	RID probe;

protected:
	static void _bind_methods();

public:
	GIProbeData();
	~GIProbeData() override;

	RID get_rid() const override { return probe; }

	// In the probe's space.
	void set_bounds(const AABB &p_bounds);
	AABB get_bounds() const;
	void set_cell_size(float p_size);
	float get_cell_size() const;
	void set_to_cell_xform(const Transform &p_xform);
	Transform get_to_cell_xform() const;
	// The cells, as servers/visual/baked_cells.h tells them.
	void set_dynamic_data(const PoolVector<int> &p_data);
	PoolVector<int> get_dynamic_data() const;
	void set_dynamic_range(int p_range);
	int get_dynamic_range() const;
	void set_energy(float p_energy);
	float get_energy() const;
	void set_bias(float p_bias);
	float get_bias() const;
	void set_normal_bias(float p_bias);
	float get_normal_bias() const;
	void set_propagation(float p_propagation);
	float get_propagation() const;
	void set_interior(bool p_enable);
	bool is_interior() const;
	void set_compress(bool p_enable);
	bool is_compressed() const;
};
