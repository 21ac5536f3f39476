/*
 * Measures what a 3D node draws and builds an area with a box shape around it, so that a physics
 * ray can hit it. The measuring methods collect global boxes in `visual_box`, or set
 * `has_collision` when a shape is there already. `build_manual_pick_area` then turns the global
 * box into the target's own coordinates, so measuring has to come first.
 */
#include "modules/visual_script/task_flow/pick_area.h"

#include "scene/3d/drawing/mesh_instance.h"
#include "scene/3d/physics/area.h"
#include "scene/3d/physics/collision_shape.h"
#include "scene/shapes/primitive_shapes.h"

// Half the size of the box around something that shows nothing.
static constexpr float SMALLEST_EXTENT = 0.1f;

// Only direct children count, as a shape belongs to the collision object right above it.
static bool has_shape(const Node *p_node) {
	for (int i = 0; i < p_node->get_child_count(); ++i) {
		if (Object::cast_to<CollisionShape>(p_node->get_child(i))) {
			return true;
		}
	}
	return false;
}

// The first box replaces the empty default, which would otherwise stretch the result to the origin
// of the world.
void PickAreaMeasure::merge_visual_box(const AABB &p_box) {
	if (found) {
		visual_box.merge_with(p_box);
	} else {
		visual_box = p_box;
	}
	found = true;
}

void PickAreaMeasure::measure_node_visual_box(const Spatial *p_target) {
	const VisualInstance *visual = Object::cast_to<VisualInstance>(p_target);
	const bool is_mesh = Object::cast_to<MeshInstance>(visual);
	if (!is_mesh && (Object::cast_to<CollisionShape>(p_target) || (Object::cast_to<CollisionObject>(p_target) && has_shape(p_target)))) {
		has_collision = true;
	} else if (!found && visual && (is_mesh || visual->is_class("CSGShape"))) {
		merge_visual_box(visual->get_transformed_aabb());
	}
}

void PickAreaMeasure::measure_subtree_visual_box(const Node *p_node) {
	for (int i = 0; i < p_node->get_child_count(); ++i) {
		Node *child = p_node->get_child(i);
		// All levels are visited, also below hidden nodes, since areas count whether they are
		// visible or not.
		measure_subtree_visual_box(child);
		const VisualInstance *visual = Object::cast_to<VisualInstance>(child);
		if (visual && visual->is_visible_in_tree() && (Object::cast_to<MeshInstance>(visual) || visual->is_class("CSGPrimitive"))) {
			merge_visual_box(visual->get_transformed_aabb());
		} else if (Area *area = Object::cast_to<Area>(child); area && has_shape(area)) {
			has_collision = true;
			area->set_ray_pickable(true);
		}
	}
}

Area *PickAreaMeasure::build_manual_pick_area(Spatial *p_target) const {
	static constexpr const char *NAME = "hvk_visual_node_manual_area";
	// An area from an earlier call is found by its name and given back as it is, without fitting
	// it to the new measurement.
	if (Area *built = Object::cast_to<Area>(p_target->get_node_or_null(NodePath(NAME)))) {
		return built;
	}
	Area *area = memnew(Area);
	area->set_name(NAME);
	area->set_ray_pickable(true);
	CollisionShape *shape_node = memnew(CollisionShape);
	const Ref<BoxShape> box(memnew(BoxShape));
	area->add_child(shape_node);
	shape_node->set_shape(box);
	p_target->add_child(area);
	if (area->get_parent() != p_target) {
		// The target takes no children while its own are just becoming ready.
		memdelete(area);
		return nullptr;
	}

	const Transform global = p_target->get_global_transform();
	Vector3 center, extents(SMALLEST_EXTENT, SMALLEST_EXTENT, SMALLEST_EXTENT);
	Basis against_rotation;
	// A target without any volume has no directions, either.
	if (global.basis.determinant() != 0) {
		// For a rotation the transposed matrix is the inverse, so this cancels the target's
		// rotation and the box follows the world's axes.
		against_rotation = Basis(global.basis.get_rotation_quat()).transposed();
		if (found) {
			center = global.affine_inverse().xform(visual_box.position + visual_box.size * 0.5f);
			// The area is scaled with its target.
			extents = visual_box.size * 0.5f / global.basis.get_scale().abs();
		}
	}
	// An unrotated target scaled by 2 with a box 4 wide gets an extent of 4 * 0.5 / 2 = 1, which
	// its scale brings back to 2.
	area->set_transform(Transform(against_rotation, center));
	box->set_extents(extents);
	// This hides the drawing of the shape only; physics still finds it.
	shape_node->set_visible(false);
	return area;
}
