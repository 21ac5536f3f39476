// Geometry that a script draws vertex by vertex. It stays until it is cleared:
//
//	lines.clear();
//	lines.begin(Mesh::PRIMITIVE_LINES);
//	lines.set_color(red);                for all vertices from here on
//	lines.add_vertex(from);
//	lines.add_vertex(to);
//	lines.end();
//
// The rendering server keeps the vertices, and refuses calls that come out of order.
#pragma once

#include "core/containers/list.h"
#include "scene/3d/drawing/geometry_instance.h"
#include "scene/meshes/mesh.h"
#include "scene/textures/texture.h"

class ImmediateGeometry : public GeometryInstance {
	OBJECT_CLASS(ImmediateGeometry, GeometryInstance);

	// As long as this object lives; empty only without a rendering server.
	RID im;
	// What is drawn refers to them.
	List<Ref<Texture>> cached_textures;
	// Since the last `clear`, which leaves the box as it is until then.
	bool empty = true;
	AABB aabb;

protected:
	static void _bind_methods();

public:
	ImmediateGeometry();
	~ImmediateGeometry() override;

	void begin(Mesh::PrimitiveType p_primitive, const Ref<Texture> &p_texture = Ref<Texture>());
	void set_normal(const Vector3 &p_normal);
	void set_tangent(const Plane &p_tangent);
	void set_color(const Color &p_color);
	void set_uv(const Vector2 &p_uv);
	void set_uv2(const Vector2 &p_uv2);
	void add_vertex(const Vector3 &p_vertex);
	// Triangles around the origin, with the poles on the y axis.
	void add_sphere(int p_lats, int p_lons, float p_radius, bool p_add_uv = true);
	void end();
	void clear();

	AABB get_aabb() const override { return aabb; }
	PoolVector<Face3> get_faces(uint32_t) const override { return PoolVector<Face3>(); }
};
