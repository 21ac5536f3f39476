// A box in which surfaces reflect what is seen from a point in it. The rendering server captures the picture; everything set on the node
// goes there at once.
#pragma once

#include "scene/3d/visual_instance.h"
#include "servers/visual/visual_server.h"

class ReflectionProbe : public VisualInstance {
	OBJECT_CLASS(ReflectionProbe, VisualInstance);

public:
	enum UpdateMode : int {
		UPDATE_ONCE = VisualServer::REFLECTION_PROBE_UPDATE_ONCE,
		UPDATE_ALWAYS = VisualServer::REFLECTION_PROBE_UPDATE_ALWAYS,
	};

private:
	// As long as this object lives; empty only without a rendering server.
	RID probe;
	float intensity = 1;
	float max_distance = 0;
	// From the middle of the box to its sides.
	Vector3 extents{ 1, 1, 1 };
	// Where the picture is taken, always inside the box.
	Vector3 origin_offset;
	bool box_projection = false;
	bool enable_shadows = false;
	// Inside, the light around is the probe's own.
	bool interior = false;
	Color interior_ambient{ 0, 0, 0, 1 };
	float interior_ambient_energy = 1;
	float interior_ambient_probe_contribution = 0;
	// The render layers that it captures.
	uint32_t cull_mask = (1 << 20) - 1;
	UpdateMode update_mode = UPDATE_ONCE;

	void _keep_origin_inside();

protected:
	static void _bind_methods();
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	ReflectionProbe();
	~ReflectionProbe() override;

	void set_intensity(float p_intensity);
	float get_intensity() const { return intensity; }
	void set_interior_ambient(const Color &p_ambient);
	Color get_interior_ambient() const { return interior_ambient; }
	void set_interior_ambient_energy(float p_energy);
	float get_interior_ambient_energy() const { return interior_ambient_energy; }
	void set_interior_ambient_probe_contribution(float p_contribution);
	float get_interior_ambient_probe_contribution() const { return interior_ambient_probe_contribution; }
	void set_max_distance(float p_distance);
	float get_max_distance() const { return max_distance; }
	void set_extents(const Vector3 &p_extents);
	Vector3 get_extents() const { return extents; }
	void set_origin_offset(const Vector3 &p_offset);
	Vector3 get_origin_offset() const { return origin_offset; }
	void set_as_interior(bool p_enable);
	bool is_set_as_interior() const { return interior; }
	void set_enable_box_projection(bool p_enable);
	bool is_box_projection_enabled() const { return box_projection; }
	void set_enable_shadows(bool p_enable);
	bool are_shadows_enabled() const { return enable_shadows; }
	void set_cull_mask(uint32_t p_layers);
	uint32_t get_cull_mask() const { return cull_mask; }
	void set_update_mode(UpdateMode p_mode);
	UpdateMode get_update_mode() const { return update_mode; }

	// Not the box that is captured, but from the origin to its far corner.
	AABB get_aabb() const override { return AABB(-origin_offset, origin_offset + extents); }
	PoolVector<Face3> get_faces(uint32_t p_usage_flags) const override { return PoolVector<Face3>(); }
};
