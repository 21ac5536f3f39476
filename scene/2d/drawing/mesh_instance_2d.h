// Draws a mesh on the canvas: its x and y are those of the node.
#pragma once

#include "scene/2d/node_2d.h"
#include "scene/meshes/mesh.h"

class MeshInstance2D : public Node2D {
	OBJECT_CLASS(MeshInstance2D, Node2D);

	Ref<Mesh> mesh;
	Ref<Texture> texture;
	Ref<Texture> normal_map;

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	void set_mesh(const Ref<Mesh> &p_mesh);
	Ref<Mesh> get_mesh() const { return mesh; }
	void set_texture(const Ref<Texture> &p_texture);
	Ref<Texture> get_texture() const { return texture; }
	void set_normal_map(const Ref<Texture> &p_normal_map);
	Ref<Texture> get_normal_map() const { return normal_map; }
};
