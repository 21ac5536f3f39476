// Draws the many copies of a mesh that a `MultiMesh` describes. What changes in there shows without a redraw of the node.
#pragma once

#include "scene/2d/node_2d.h"
#include "scene/meshes/multimesh.h"

class MultiMeshInstance2D : public Node2D {
	OBJECT_CLASS(MultiMeshInstance2D, Node2D);

	Ref<MultiMesh> multimesh;
	Ref<Texture> texture;
	Ref<Texture> normal_map;

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	void set_multimesh(const Ref<MultiMesh> &p_multimesh);
	Ref<MultiMesh> get_multimesh() const { return multimesh; }
	void set_texture(const Ref<Texture> &p_texture);
	Ref<Texture> get_texture() const { return texture; }
	void set_normal_map(const Ref<Texture> &p_normal_map);
	Ref<Texture> get_normal_map() const { return normal_map; }
};
