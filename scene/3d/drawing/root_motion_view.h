// A grid on the ground that moves against the root motion of an animation tree, as the ground does under somebody who walks.
#pragma once

#include "scene/3d/visual_instance.h"
#include "scene/materials/spatial_material.h"

class RootMotionView : public VisualInstance {
	OBJECT_CLASS(RootMotionView, VisualInstance);

	RID grid_immediate;
	Ref<SpatialMaterial> material;
	NodePath animation_path;
	float cell_size = 1;
	// Where the grid has faded out.
	float radius = 10;
	Color color{ 0.5f, 0.5f, 1, 1 };
	bool zero_y = true;
	bool redraw_pending = false;
	Transform grid_transform;

	// The tree's last step. Moves on in the same kind of frame as the tree.
	Transform _get_motion();
	void _update();
	void _redraw();

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	void set_animation_path(const NodePath &p_path);
	NodePath get_animation_path() const { return animation_path; }
	void set_color(const Color &p_color);
	Color get_color() const { return color; }
	void set_cell_size(float p_size);
	float get_cell_size() const { return cell_size; }
	void set_radius(float p_radius);
	float get_radius() const { return radius; }
	// Whether the grid stays on the ground.
	void set_zero_y(bool p_zero_y) { zero_y = p_zero_y; }
	bool get_zero_y() const { return zero_y; }

	AABB get_aabb() const override { return AABB(Vector3(-radius, 0, -radius), Vector3(radius * 2, 0.001f, radius * 2)); }
	PoolVector<Face3> get_faces(uint32_t) const override { return PoolVector<Face3>(); }

	RootMotionView();
	~RootMotionView() override;
};
