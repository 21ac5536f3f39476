// The shadow maps of lights: where the cameras of their passes stand, and what is seen from there.
#include "servers/visual/rasterizer/rasterizer_storage.h"
#include "servers/visual/scene/cube_sides.h"
#include "servers/visual/scene/visual_server_scene.h"
#include "servers/visual/visual_server_globals.h"

// Instances without geometry are turned away before it is read. The depth range and the maps both
// ask here, so they agree on what casts.
static bool can_cast_shadow(const VisualServerScene::Instance *p_instance) {
	return p_instance->visible && p_instance->geometry && p_instance->geometry->can_cast_shadows;
}

// How far the box reaches beyond both sides of the plane.
static void get_reach(const AABB &p_box, const Plane &p_plane, real_t &r_min, real_t &r_max) {
	// Widens the range that is passed in, so callers set its start. The normal's absolute values
	// times half the size give the box's reach along it: a box from 4 to 6 on X, measured from the
	// plane at zero, has its center at 5 and a reach of 1.
	const Vector3 half = p_box.size * real_t(0.5);
	const real_t distance = p_plane.distance_to(p_box.position + half);
	const real_t reach = p_plane.normal.abs().dot(half);
	r_min = MIN(r_min, distance - reach);
	r_max = MAX(r_max, distance + reach);
}

// Leaves the casters in instance_shadow_cull_result, which the next call empties, so each pass has
// to be drawn before another is culled. Returns whether a material among them is animated, and the
// light's update passes that on.
bool VisualServerScene::_cull_shadow_casters(const Scenario *p_scenario, const Vector<Plane> &p_planes, const Plane &p_near) {
	bool is_animated = false;
	instance_shadow_cull_result.clear();
	const int count = _cull(p_scenario, p_planes, INSTANCE_GEOMETRY_MASK);
	for (int i = 0; i < count; ++i) {
		Instance *instance = found_instances[i];
		if (can_cast_shadow(instance)) {
			is_animated |= instance->geometry->material_is_animated;
			// Written to the instance itself, so it holds for the latest pass only. It counts from
			// the instance's origin and can be negative for what reaches across the plane.
			instance->depth = p_near.distance_to(instance->transform.origin);
			instance->depth_layer = 0;
			instance_shadow_cull_result.push_back(instance);
		}
	}
	return is_animated;
}

// Culling comes first because render_shadow gets the list that it fills. The pass number keeps the
// maps of one light apart: up to six for the sides of a cube, two for halves, one for a spot.
bool VisualServerScene::_render_shadow_pass(const View &p_view, const InstanceLightData *p_light, const CameraMatrix &p_projection,
		const Transform &p_transform, const Vector<Plane> &p_planes, const Plane &p_near, float p_far, int p_pass) {
	const bool is_animated = _cull_shadow_casters(p_view.scenario, p_planes, p_near);
	VSG::scene_render->light_instance_set_shadow_transform(p_light->instance, p_projection, p_transform, p_far, 0, p_pass);
	VSG::scene_render->render_shadow(
			p_light->instance, p_view.shadow_atlas, p_pass, instance_shadow_cull_result.ptr(), instance_shadow_cull_result.size());
	return is_animated;
}

bool VisualServerScene::_light_instance_update_shadow(const View &p_view, const Instance *p_instance) {
	bool is_animated = false;
	switch (VSG::storage->light_get_type(p_instance->base)) {
		case VisualServer::LIGHT_DIRECTIONAL: is_animated = _update_directional_shadow(p_view, p_instance); break;
		case VisualServer::LIGHT_OMNI: is_animated = _update_omni_shadow(p_view, p_instance); break;
		case VisualServer::LIGHT_SPOT: is_animated = _update_spot_shadow(p_view, p_instance); break;
	}
	// Runs for each type of light once its passes are through, even if the directional one
	// returned early.
	VSG::scene_render->hvk_render_msm(p_instance->get_light()->instance, p_view.shadow_atlas);
	return is_animated;
}

static int get_split_count(VisualServer::LightDirectionalShadowMode p_mode) {
	switch (p_mode) {
		case VisualServer::LIGHT_DIRECTIONAL_SHADOW_ORTHOGONAL: return 1;
		case VisualServer::LIGHT_DIRECTIONAL_SHADOW_PARALLEL_2_SPLITS: return 2;
		case VisualServer::LIGHT_DIRECTIONAL_SHADOW_PARALLEL_4_SPLITS: return 4;
	}
	// With no slices the loop in _update_directional_shadow doesn't run, and nothing is drawn.
	return 0;
}

static bool has_stable_shadow(const RID &p_light) {
	return VSG::storage->light_directional_get_shadow_depth_range_mode(p_light) ==
			VisualServer::LIGHT_DIRECTIONAL_SHADOW_DEPTH_RANGE_STABLE;
}

// Where the slices of the view begin and end that get a map of their own, from near to far. Returns their number.
int VisualServerScene::_get_shadow_slices(const View &p_view, const RID &p_light, real_t (&r_distances)[5]) {
	const real_t z_near = p_view.projection.get_z_near();
	real_t max_distance = p_view.projection.get_z_far();
	const real_t shadow_max = VSG::storage->light_get_param(p_light, VisualServer::LIGHT_PARAM_SHADOW_MAX_DISTANCE);
	// Zero or less means that the light sets no limit.
	if (shadow_max > 0 && !p_view.is_orthogonal) {
		max_distance = MIN(shadow_max, max_distance);
	}
	// Keeps the range from being empty or reversed: with near at 0.05 and a limit of 0.01 it ends
	// at 0.051.
	max_distance = MAX(max_distance, z_near + real_t(0.001));
	real_t min_distance = MIN(z_near, max_distance);

	// A stable shadow skips this. Bounds that follow the scenery would change the size of the map,
	// and with it the grid of texels that has to stand still.
	if (!has_stable_shadow(p_light)) {
		// Only as deep as there is something to see.
		const Plane camera_plane(p_view.transform.origin, -p_view.transform.basis.get_axis(2));
		// Starts reversed, so that the first caster sets both ends. If there is none it stays
		// reversed, and the check below keeps the full range.
		real_t z_min = 1e20;
		real_t z_max = -1e20;
		const int count = _cull(p_view.scenario, p_view.projection.get_projection_planes(p_view.transform), INSTANCE_GEOMETRY_MASK);
		for (int i = 0; i < count; ++i) {
			if (can_cast_shadow(found_instances[i])) {
				get_reach(found_instances[i]->transformed_aabb, camera_plane, z_min, z_max);
			}
		}
		if (z_min <= z_max) {
			// Can only narrow the range: a view from 0.1 to 100 with casters between 5 and 40
			// becomes 5 to 40.
			min_distance = MAX(min_distance, z_min);
			max_distance = MIN(max_distance, z_max);
		}
	}

	const int count = get_split_count(VSG::storage->light_directional_get_shadow_mode(p_light));
	r_distances[0] = min_distance;
	for (int i = 1; i < count; ++i) {
		// Counts on the split offsets following one another in the enum. Each is a fraction of the
		// whole range: 0.1, 0.2 and 0.5 of 0 to 100 give slices that end at 10, 20, 50 and 100.
		const auto offset = VisualServer::LightParam(VisualServer::LIGHT_PARAM_SHADOW_SPLIT_1_OFFSET + i - 1);
		r_distances[i] = min_distance + (max_distance - min_distance) * VSG::storage->light_get_param(p_light, offset);
	}
	r_distances[count] = max_distance;
	return count;
}

// Each slice's map just covers it.
bool VisualServerScene::_update_directional_shadow(const View &p_view, const Instance *p_instance) {
	const RID &base = p_instance->base;
	const RID &light = p_instance->get_light()->instance;
	const real_t texture_size = VSG::scene_render->get_directional_light_shadow_size(light);
	Vector3 corners[8];
	// A texel on each side stays free.
	if (texture_size <= 2 || !p_view.projection.get_endpoints(Transform(p_view.transform.basis, Vector3()), corners)) {
		return false;
	}

	real_t distances[5];
	const int split_count = _get_shadow_slices(p_view, base, distances);
	const real_t z_near = p_view.projection.get_z_near();
	const real_t z_far = p_view.projection.get_z_far();
	const bool is_stable = has_stable_shadow(base);
	const bool overlap = VSG::storage->light_directional_get_blend_splits(base);
	// Without scale, or lengths measured along the axes would no longer be those of the world.
	const Basis basis = p_instance->get_light_transform().basis.orthonormalized();
	const Vector3 axes[3] = { basis.get_axis(0), basis.get_axis(1), basis.get_axis(2) };
	bool is_animated = false;
	real_t first_radius = 0;
	for (int split = 0; split < split_count; ++split) {
		// To be blended, a slice also covers the one before it: with bounds 0, 10, 20, 50 and 100
		// the third reaches from 10 to 50 instead of from 20.
		const real_t begin = distances[overlap && split > 0 ? split - 1 : split];
		const real_t end = distances[split + 1];

		// Cut out of the camera's own view, whatever shape that has. As long as they count from the camera the points stay exact, and the
		// size of the map is the same wherever the camera goes.
		Vector3 points[8];
		Vector3 center;
		for (int i = 0; i < 8; ++i) {
			// The edges of the view are straight, so a depth is a fraction of the way from near to
			// far corner: 51 between 1 and 101 is 0.5. The first four points lie at the slice's
			// end, the others at its beginning.
			const real_t weight = ((i < 4 ? end : begin) - z_near) / (z_far - z_near);
			points[i] = corners[i % 4 + 4].linear_interpolate(corners[i % 4], weight);
			center += points[i] * real_t(0.125);
		}
		// A sphere around the slice keeps its size however the camera turns, which a box along the
		// light's axes would not.
		real_t radius = 0;
		for (const Vector3 &point : points) {
			radius = MAX(radius, center.distance_to(point));
		}
		// For 1024 texels the window grows by 1024/1022, so that the sphere takes up 1022 and one
		// is left on either side.
		radius *= texture_size / (texture_size - 2);
		if (split == 0) {
			first_radius = radius;
		}
		// Added only after the radius is measured, so that large world positions can't disturb it.
		center += p_view.transform.origin;

		// Along each axis of the light: what the slice takes up, and the window of the map.
		real_t mins[3];
		real_t maxs[3];
		real_t window_begin[3];
		real_t window_end[3];
		for (int axis = 0; axis < 3; ++axis) {
			const real_t camera = axes[axis].dot(p_view.transform.origin);
			mins[axis] = maxs[axis] = axes[axis].dot(points[0]) + camera;
			for (const Vector3 &point : points) {
				mins[axis] = MIN(mins[axis], axes[axis].dot(point) + camera);
				maxs[axis] = MAX(maxs[axis], axes[axis].dot(point) + camera);
			}
			window_begin[axis] = axes[axis].dot(center) - radius;
			window_end[axis] = axes[axis].dot(center) + radius;
			// Depth has no texels, so the third axis is left alone. With a texel of 0.1, a border
			// at 3.27 goes to 3.3 and stays there until the camera has moved far enough for the
			// next step.
			if (is_stable && axis < 2) {
				// In whole texels, so that edges of shadows stand still while the camera moves.
				const real_t texel = radius * 2 / texture_size;
				window_begin[axis] = Math::stepify(window_begin[axis], texel);
				window_end[axis] = Math::stepify(window_end[axis], texel);
			}
		}

		// With what lies between the slice and the sun.
		Vector<Plane> planes;
		// Bounded by the slice and not by the wider window, as nothing beside the slice can throw
		// a shadow into it. The third axis points back to the sun, and on that side the limit is
		// moved far out.
		for (int axis = 0; axis < 3; ++axis) {
			planes.push_back(Plane(axes[axis], maxs[axis] + (axis == 2 ? 1e6 : 0)));
			planes.push_back(Plane(-axes[axis], -mins[axis]));
		}
		is_animated |= _cull_shadow_casters(p_view.scenario, planes, Plane(p_instance->transform.origin, -axes[2]));
		// The camera has to stand above the highest caster, or its near plane would cut that off.
		// It starts at the top of the slice for when nothing reaches higher.
		real_t z_max = maxs[2];
		real_t unused = 0;
		for (const InstanceBase *caster : instance_shadow_cull_result) {
			get_reach(static_cast<const Instance *>(caster)->transformed_aabb, Plane(axes[2], 0), unused, z_max);
		}

		const real_t half_width = (window_end[0] - window_begin[0]) * real_t(0.5);
		const real_t half_height = (window_end[1] - window_begin[1]) * real_t(0.5);
		CameraMatrix camera;
		// Reaches from the highest caster down to the bottom of the sphere: from 50 to -10 makes a
		// depth of 60.
		camera.set_orthogonal(-half_width, half_width, -half_height, half_height, 0, z_max - window_begin[2]);
		const Vector3 origin = axes[0] * (window_begin[0] + half_width) + axes[1] * (window_begin[1] + half_height) + axes[2] * z_max;
		const Vector2 window(window_end[0] - window_begin[0], window_end[1] - window_begin[1]);
		// The part of the map that the slice takes up, in fractions: in a window from 0 to 20, a
		// slice from 4 to 14 begins at 0.2 and is 0.5 wide.
		const Rect2 seen(Vector2(mins[0] - window_begin[0], mins[1] - window_begin[1]) / window,
				Vector2(maxs[0] - mins[0], maxs[1] - mins[1]) / window);
		// The far distance is zero and the slice's end is given instead, the reverse of
		// _render_shadow_pass. The ratio of radii is 1 for the first slice and tells how much
		// coarser the others are.
		VSG::scene_render->light_instance_set_shadow_transform(
				light, camera, Transform(basis, origin), 0, end, split, radius / first_radius, seen);
		VSG::scene_render->render_shadow(
				light, p_view.shadow_atlas, split, instance_shadow_cull_result.ptr(), instance_shadow_cull_result.size());
	}
	return is_animated;
}

bool VisualServerScene::_update_omni_shadow(const View &p_view, const Instance *p_instance) {
	const InstanceLightData *light = p_instance->get_light();
	const Transform transform = p_instance->get_light_transform().orthonormalized();
	const float radius = VSG::storage->light_get_param(p_instance->base, VisualServer::LIGHT_PARAM_RANGE);
	bool is_animated = false;
	// Falls through to the two halves when the light doesn't ask for a cube or the renderer can't
	// draw one.
	if (VSG::storage->light_omni_get_shadow_mode(p_instance->base) == VisualServer::LIGHT_OMNI_SHADOW_CUBE &&
			VSG::scene_render->can_render_omni_shadow_cube()) {
		CameraMatrix camera;
		// Six square views of 90 degrees meet at their edges and leave no gap around the light.
		camera.set_perspective(90, 1, 0.01, radius);
		for (int side = 0; side < 6; ++side) {
			const Transform side_transform = transform * CUBE_SIDES[side].looking_from(Vector3());
			is_animated |= _render_shadow_pass(p_view, light, camera, side_transform, camera.get_projection_planes(side_transform),
					Plane(side_transform.origin, -side_transform.basis.get_axis(2)), radius, side);
		}
		// Whoever is lit looks at the light itself.
		VSG::scene_render->light_instance_set_shadow_transform(light->instance, CameraMatrix(), transform, radius, 0, 0);
		return is_animated;
	}
	// Two halves, each drawn as seen in a curved mirror.
	for (int half = 0; half < 2; ++half) {
		const real_t z = half == 0 ? -1 : 1;
		// A box around one half with its corners cut off, in the light's own space. With a radius
		// of 10 and z at -1, the point (9, 0, -9) passes the first plane but lies 12.7 along the
		// slanted one and is left out. The last plane goes through the light and parts the halves.
		const Plane sides[] = {
			Plane(Vector3(0, 0, z), radius),
			Plane(Vector3(1, 0, z).normalized(), radius),
			Plane(Vector3(-1, 0, z).normalized(), radius),
			Plane(Vector3(0, 1, z).normalized(), radius),
			Plane(Vector3(0, -1, z).normalized(), radius),
			Plane(Vector3(0, 0, -z), 0),
		};
		Vector<Plane> planes;
		for (const Plane &side : sides) {
			planes.push_back(transform.xform(side));
		}
		// Both halves get the same transform and no projection, so only the pass number tells the
		// renderer which one it draws. The near plane faces into the half, so depth grows away
		// from the light.
		is_animated |= _render_shadow_pass(
				p_view, light, CameraMatrix(), transform, planes, Plane(transform.origin, transform.basis.get_axis(2) * z), radius, half);
	}
	return is_animated;
}

bool VisualServerScene::_update_spot_shadow(const View &p_view, const Instance *p_instance) {
	const Transform transform = p_instance->get_light_transform().orthonormalized();
	const float radius = VSG::storage->light_get_param(p_instance->base, VisualServer::LIGHT_PARAM_RANGE);
	CameraMatrix camera;
	// The parameter measures from the axis to the edge of the cone, the projection from edge to
	// edge: 30 degrees make a view of 60.
	camera.set_perspective(VSG::storage->light_get_param(p_instance->base, VisualServer::LIGHT_PARAM_SPOT_ANGLE) * 2, 1, 0.01, radius);
	return _render_shadow_pass(p_view, p_instance->get_light(), camera, transform, camera.get_projection_planes(transform),
			Plane(transform.origin, -transform.basis.get_axis(2)), radius, 0);
}
