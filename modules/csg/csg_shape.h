// Part of a solid that is put together in the scene tree. Each shape has geometry of its own and joins to it what its children have, in
// their order, each by that child's operation. The topmost shape shows the result, and collides with it on request.
//
// Changes anywhere below a root mark everything on the way up and queue one update there. Brushes are kept, so that an update only builds
// what is marked.
//
// Sources: csg_shape.cpp, csg_shape_mesh.cpp (the mesh and the faces to collide with).
#pragma once

#include "modules/csg/csg_brush_operation.h"
#include "scene/3d/drawing/geometry_instance.h"
#include "scene/materials/spatial_material.h"
#include "scene/meshes/array_mesh.h"
#include "scene/shapes/concave_polygon_shape.h"

#include <memory>

class CSGShape : public GeometryInstance {
	OBJECT_CLASS(CSGShape, GeometryInstance);

public:
	enum Operation : int {
		OPERATION_UNION = CSGBrushOperation::OPERATION_UNION,
		OPERATION_INTERSECTION = CSGBrushOperation::OPERATION_INTERSECTION,
		OPERATION_SUBTRACTION = CSGBrushOperation::OPERATION_SUBTRACTION,
	};

private:
	Operation operation = OPERATION_UNION;
	// Inside the tree only. Null for a root.
	CSGShape *parent = nullptr;
	// With all that the children add; null before the first update.
	std::unique_ptr<CSGBrush> brush;
	// The brush's bounds.
	AABB node_aabb;
	// The brush is old. A hidden part may stay so for long.
	bool dirty = false;
	bool is_update_queued = false;
	float snap = 0.001f;
	bool calculate_tangents = true;
	bool use_collision = false;
	uint32_t collision_layer = 1;
	uint32_t collision_mask = 1;
	// Only a root has these.
	Ref<ConcavePolygonShape> root_collision_shape;
	RID root_collision_instance;
	Ref<ArrayMesh> root_mesh;
	// Made for the first outline.
	Ref<SpatialMaterial> outline_material;
	Color outline_color{ 1, 1, 0, 1 };

	const CSGBrush *_gather_brush();
	void _update_shape();
	void _send_collision_faces();
	void _create_collision();
	void _free_collision();

protected:
	static void _bind_methods();
	void _notification(int p_what);
	void validate_property_info(PropertyInfo &r_property) const override;

	// Whenever the shape's own geometry changes.
	void _mark_dirty();
	// The shape's own geometry, without the children's. Null when there can't be any.
	virtual std::unique_ptr<CSGBrush> _build_brush() = 0;

public:
	CSGShape();
	~CSGShape() override;

	bool is_root_shape() const { return !parent; }

	void set_operation(Operation p_operation);
	Operation get_operation() const { return operation; }
	// How near to each other corners are one. Counts from the next update on.
	void set_snap(float p_snap) { snap = p_snap; }
	float get_snap() const { return snap; }
	void set_calculate_tangents(bool p_enabled);
	bool is_calculating_tangents() const { return calculate_tangents; }

	// A static body of the finished solid.
	void set_use_collision(bool p_enable);
	bool is_using_collision() const { return use_collision; }
	void set_collision_layer(uint32_t p_layer);
	uint32_t get_collision_layer() const { return collision_layer; }
	void set_collision_mask(uint32_t p_mask);
	uint32_t get_collision_mask() const { return collision_mask; }
	void set_collision_layer_bit(int p_bit, bool p_value);
	bool get_collision_layer_bit(int p_bit) const;
	void set_collision_mask_bit(int p_bit, bool p_value);
	bool get_collision_mask_bit(int p_bit) const;

	void enable_outline(bool p_enable) override;
	void set_outline_color(const Color &p_color) override;

	// A transform and the mesh. Empty for all but a root.
	Array get_meshes() const;
	// Three corners for each triangle.
	virtual PoolVector<Vector3> get_brush_faces();
	AABB get_aabb() const override { return node_aabb; }
	PoolVector<Face3> get_faces(uint32_t p_usage_flags) const override { return PoolVector<Face3>(); }
};
