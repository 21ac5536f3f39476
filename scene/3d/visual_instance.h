// A node that the 3D renderer draws, or draws with: geometry, lights, probes. It owns an instance of the rendering server, which is in
// the scenario of the node's world while the node is in one, and is kept where the node is as long as it can be seen.
//
// Classes derived from it say what the instance shows, with `set_base`.
#pragma once

#include "core/math/face3.h"
#include "scene/3d/spatial.h"

class VisualInstance : public Spatial {
	OBJECT_CLASS(VisualInstance, Spatial);

	// Not owned.
	RID base;
	// As long as this object lives; empty only without a rendering server.
	RID instance;
	// A bit for each render layer.
	uint32_t layers = 1;
	// The instance is shown, and its transform is up to date but for changes that the node will still be told of.
	bool server_visible = true;

protected:
	static void _bind_methods();
	void _notification(int p_what);

	void _sync_visibility();
	virtual bool _is_shown() const { return is_visible_in_tree(); }

public:
	VisualInstance();
	~VisualInstance() override;

	RID get_instance() const { return instance; }
	void set_base(const RID &p_base);
	RID get_base() const { return base; }

	void set_layer_mask(uint32_t p_mask);
	uint32_t get_layer_mask() const { return layers; }
	void set_layer_mask_bit(int p_layer, bool p_enabled);
	bool get_layer_mask_bit(int p_layer) const;

	enum : uint32_t {
		FACES_SOLID = 1,
		FACES_ENCLOSING = 2,
	};

	// Both in the node's own space. Only what bakes or builds from geometry asks for its triangles.
	virtual AABB get_aabb() const = 0;
	virtual PoolVector<Face3> get_faces(uint32_t p_usage_flags) const = 0;
	AABB get_transformed_aabb() const { return get_global_transform().xform(get_aabb()); }
};
