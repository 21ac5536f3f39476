// What a `BakedLightmap` was baked to: which pictures light which nodes, and a lightmap capture of the rendering server, which lights what
// moves.
#pragma once

#include "scene/textures/texture.h"
#include "scene/textures/texture_layered.h"

class BakedLightmapData : public Resource {
	OBJECT_CLASS(BakedLightmapData, Resource);
	RESOURCE_EXTENSION("lmbake");

	friend class BakedLightmap;

	struct User {
		// From the node that applies the data.
		NodePath path;
		// One of them: the second for a slice.
		Ref<Texture> texture;
		Ref<TextureLayered> layered_texture;
		int lightmap_slice = -1;
		Rect2 lightmap_uv_rect{ 0, 0, 1, 1 };
		// Of the node's meshes, or -1 for the node itself.
		int instance = -1;
	};

	// Lives in the server, which alone knows its cells. Empty only without a server.
	RID capture;
	AABB bounds;
	float energy = 1;
	bool interior = false;
	// The number of levels.
	int cell_subdiv = 1;
	Transform cell_space_transform;
	Vector<User> users;
	// The nodes that have it.
	Vector<ObjectID> nodes;

	void _set_user_data(const Array &p_data);
	Array _get_user_data() const;
	void _free_capture();
	// All but energy and interior, which are settings.
	void _take_over(const BakedLightmapData &p_from);

protected:
	static void _bind_methods();

public:
	BakedLightmapData();
	~BakedLightmapData() override;

	RID get_rid() const override { return capture; }

	void set_bounds(const AABB &p_bounds);
	AABB get_bounds() const { return bounds; }
	void set_cell_space_transform(const Transform &p_xform);
	Transform get_cell_space_transform() const { return cell_space_transform; }
	void set_cell_subdiv(int p_cell_subdiv);
	int get_cell_subdiv() const { return cell_subdiv; }
	// The cells, as servers/visual/baked_cells.h tells them.
	void set_octree(const PoolVector<uint8_t> &p_octree);
	PoolVector<uint8_t> get_octree() const;
	void set_energy(float p_energy);
	float get_energy() const { return energy; }
	void set_interior(bool p_interior);
	bool is_interior() const { return interior; }

	// A lightmap is a `Texture`, or with a slice other than -1 a `TextureLayered`.
	void add_user(
			const NodePath &p_path, const Ref<Resource> &p_lightmap, int p_lightmap_slice, const Rect2 &p_lightmap_uv_rect, int p_instance);
	int get_user_count() const { return users.size(); }
	NodePath get_user_path(int p_user) const;
	Ref<Resource> get_user_lightmap(int p_user) const;
	int get_user_lightmap_slice(int p_user) const;
	Rect2 get_user_lightmap_uv_rect(int p_user) const;
	int get_user_instance(int p_user) const;
	void hvk_set_user_path(int p_user, const NodePath &p_path);
	void clear_users() { users.clear(); }
	// With the cells. The capture is another one then: who shows the old one has to be told.
	void clear_data();
};
