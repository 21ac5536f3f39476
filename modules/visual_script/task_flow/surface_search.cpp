/*
 * Measures the boxes of visible geometry below a node, and finds where a ray first meets a mesh or
 * a physics body. VisibleBounds walks the subtree once, when it is constructed. The two searches
 * of SurfaceHit add to the same result through _keep_nearest, so they can run in either order or
 * alone, but must share one starting point, and a new ray needs a new SurfaceHit. Outlines are set
 * by a similar walk.
 */
#include "modules/visual_script/task_flow/surface_search.h"

#include "core/algorithms/triangle_mesh.h"
#include "modules/visual_script/task_flow/custom_node_base.h"
#include "scene/3d/drawing/mesh_instance.h"
#include "scene/worlds/world.h"
#include "servers/physics_3d/physics_server.h"
#include "servers/visual/visual_server.h"

static constexpr float BODY_DISTANCE = 100;

void VisibleBounds::_add(const Node *p_node) {
	const VisualInstance *visual = Object::cast_to<VisualInstance>(p_node);
	if (visual && visual->is_visible_in_tree()) {
		const MeshInstance *mesh_instance = Object::cast_to<MeshInstance>(visual);
		if (mesh_instance ? mesh_instance->get_mesh().is_valid() : visual->is_class("CSGPrimitive")) {
			const Transform transform = visual->get_global_transform();
			const AABB box = visual->get_aabb();
			// Without the origin, the first box ignores where the node stands. A box from -0.5 to
			// 0.5, scaled by 2 and placed at x = 10, spans -1 to 1 in x when turned and 9 to 11
			// when placed.
			const AABB turned = Transform(transform.basis).xform(box), placed = transform.xform(box);
			// The first box is taken as it is, since merging with the empty default would draw in
			// the point (0, 0, 0).
			oriented = found ? oriented.merge(turned) : turned;
			global = found ? global.merge(placed) : placed;
			found = true;
		}
	}
	for (int i = 0; i < p_node->get_child_count(); ++i) {
		_add(p_node->get_child(i));
	}
}

void SurfaceHit::_keep_nearest(const Vector3 &p_from, const Vector3 &p_point, const Vector3 &p_normal) {
	// Squares order distances just as well without a root. At equal distance the earlier hit
	// stays.
	if (!found || p_from.distance_squared_to(p_point) < p_from.distance_squared_to(point)) {
		found = true;
		point = p_point;
		normal = p_normal;
	}
}

static Ref<Mesh> get_shown_mesh(VisualInstance *p_visual) {
	if (const MeshInstance *mesh_instance = Object::cast_to<MeshInstance>(p_visual)) {
		return mesh_instance->get_mesh();
	}
	if (p_visual->is_class("CSGPrimitive")) {
		// A transform and the mesh of the whole solid, if this is where it is built.
		const Array meshes = p_visual->call("get_meshes");
		if (meshes.size() == 2) {
			return meshes[1];
		}
	}
	return Ref<Mesh>();
}

void SurfaceHit::search_meshes(const World &p_world, const Vector3 &p_from, const Vector3 &p_direction, const Node *p_ignored) {
	// Culling only names candidates; their triangles decide below.
	for (const ObjectID id : VisualServer::get_singleton()->instances_cull_ray(p_from, p_direction, p_world.get_scenario())) {
		VisualInstance *visual = Object::cast_to<VisualInstance>(ObjectDB::get_instance(id));
		if (!visual || !visual->is_visible_in_tree() || is_in_subtree(visual, p_ignored)) {
			continue;
		}
		const Ref<Mesh> mesh = get_shown_mesh(visual);
		if (mesh.is_null()) {
			continue;
		}
		const Transform transform = visual->get_global_transform();
		Vector3 hit_point, hit_normal;
		// A scale of (2, 0, 1) has the determinant 0, and an inverse would divide by it. The
		// triangles are tested in world space instead, so the hit needs no conversion.
		if (transform.basis.determinant() == 0) {
			// What is pressed flat has no way back into the mesh's own space.
			const Ref<TriangleMesh> flat = mesh->hvk_generate_triangle_mesh(transform);
			if (flat.is_valid() && flat->intersect_ray(p_from, p_direction, hit_point, hit_normal)) {
				_keep_nearest(p_from, hit_point, hit_normal);
			}
			continue;
		}
		// In the mesh's own space its triangles stay as they are.
		const Ref<TriangleMesh> triangles = mesh->generate_triangle_mesh();
		const Transform to_local = transform.affine_inverse();
		if (triangles.is_valid() &&
				triangles->intersect_ray(to_local.xform(p_from), to_local.basis.xform(p_direction).normalized(), hit_point, hit_normal)) {
			// Distances are compared in the world, as the local ones change with scale. The normal
			// takes the transposed inverse to stay upright on the surface: scaled by (2, 1, 1),
			// the direction (1, -1, 0) becomes (2, -1, 0) and the normal (1, 1, 0) becomes (0.5,
			// 1, 0), whose product is still 0.
			_keep_nearest(p_from, transform.xform(hit_point), to_local.basis.transposed().xform(hit_normal).normalized());
		}
	}
}

void SurfaceHit::search_bodies(const World &p_world, const Vector3 &p_from, const Vector3 &p_direction, const Node *p_ignored) {
	PhysicsDirectSpaceState *space = p_world.get_direct_space_state();
	PhysicsDirectSpaceState::RayResult hit;
	if (space && space->intersect_ray(p_from, p_from + p_direction * BODY_DISTANCE, hit) &&
			!is_in_subtree(Object::cast_to<Node>(ObjectDB::get_instance(hit.collider_id)), p_ignored)) {
		_keep_nearest(p_from, hit.position, hit.normal);
	}
}

void set_subtree_outline(Node *p_node, bool p_enable, const Color &p_color) {
	if (Spatial *spatial = Object::cast_to<Spatial>(p_node)) {
		spatial->set_outline_color(p_color);
		spatial->enable_outline(p_enable);
	}
	// Nodes that aren't Spatial have no outline but are walked through, so that those below them
	// are reached.
	for (int i = 0; i < p_node->get_child_count(); ++i) {
		set_subtree_outline(p_node->get_child(i), p_enable, p_color);
	}
}
