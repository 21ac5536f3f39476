// Lights that are in a scene, and which of them has which part of the shadow maps that omni and spot lights share.
#include "core/engine/os.h"
#include "drivers/gles_common/rasterizer_scene_gles.h"

using ShadowAtlas = RasterizerSceneGLES::ShadowAtlas;

// Keeps the light instances of scenes and gives them slots in shadow atlases. An atlas has four
// quadrants, each a square grid of equal slots, and needs a size and a subdivision before a light
// can get one. shadow_atlas_update_light picks quadrants by the light's coverage, finds a slot
// through _shadow_atlas_find_shadow and tells whether the shadow must be drawn again. Ownership is
// recorded in the atlas's shadow_owners and in the light's shadow_atlases, and both must change
// together.
RID RasterizerSceneGLES::light_instance_create(const RID &p_light) {
	LightInstance *light_instance = memnew(LightInstance);
	light_instance->light = p_light;
	light_instance->light_ptr = storage->get_light(p_light);
	// Other methods read light_ptr without testing it, so an instance without a light must not get
	// a RID.
	if (!light_instance->light_ptr) {
		memdelete(light_instance);
		FAIL_NOW_V(RID(), "Condition ' !light_instance->light_ptr ' is true.");
	}
	light_instance->creation_index = light_instance_count++;
	light_instance->self = light_instance_owner.make_rid(light_instance);
	return light_instance->self;
}

void RasterizerSceneGLES::light_instance_set_transform(const RID &p_light_instance, const Transform &p_transform) {
	LightInstance *light_instance = light_instance_owner.getornull(p_light_instance);
	FAIL_IF(!light_instance);
	light_instance->transform = p_transform;
}

void RasterizerSceneGLES::light_instance_set_shadow_transform(const RID &p_light_instance, const CameraMatrix &p_projection,
		const Transform &p_transform, float p_far, float p_split, int p_pass, float p_bias_scale, const Rect2 &p_seen_part) {
	LightInstance *light_instance = light_instance_owner.getornull(p_light_instance);
	FAIL_IF(!light_instance);
	// Other lights have one transform, in entry 0, which each side of a cube overwrites. Without
	// this, sides 4 and 5 would fail the range check below.
	if (light_instance->light_ptr->type != VisualServer::LIGHT_DIRECTIONAL) {
		p_pass = 0;
	}
	FAIL_INDEX(p_pass, 4);
	light_instance->shadow_transform[p_pass] = { p_projection, p_transform, p_far, p_split, p_bias_scale, p_seen_part };
}

void RasterizerSceneGLES::light_instance_mark_visible(const RID &p_light_instance) {
	LightInstance *light_instance = light_instance_owner.getornull(p_light_instance);
	FAIL_IF(!light_instance);
	light_instance->last_scene_pass = scene_pass;
}

// Must run before the first directional shadow of a scene pass, as _setup_directional_shadow
// counts current_light up from here and picks the layout by light_count.
void RasterizerSceneGLES::set_directional_shadow_count(int p_count) {
	directional_shadow.light_count = p_count;
	directional_shadow.current_light = 0;
}

// Turns a number of slots into slots per row. 5 is rounded up to 8, and as 2 * 2 is less than 8
// the row gets 4. 0 stays 0, which leaves a quadrant unused.
int RasterizerSceneGLES::_get_row_length(int p_cell_count) {
	const int count = next_power_of_2(p_cell_count);
	int length = 1;
	while (length * length < count) {
		length *= 2;
	}
	return count > 0 ? length : 0;
}

// The light may be gone already, and then only the atlas's record is removed. The slot still names
// its owner afterwards, so callers overwrite or clear it.
void RasterizerSceneGLES::_forget_owner(const RID &p_atlas, ShadowAtlas *r_atlas, const RID &p_light_instance) {
	r_atlas->shadow_owners.erase(p_light_instance);
	LightInstance *li = light_instance_owner.getornull(p_light_instance);
	if (li) {
		li->shadow_atlases.erase(p_atlas);
	}
}

void RasterizerSceneGLES::_clear_quadrant(const RID &p_atlas, ShadowAtlas *r_atlas, int p_quadrant, int p_subdivision) {
	ShadowAtlas::Quadrant &quadrant = r_atlas->quadrants[p_quadrant];
	// Owners go first, or shadow_owners would keep keys of slots that are emptied below.
	for (const ShadowAtlas::Quadrant::Shadow &shadow : quadrant.shadows) {
		if (shadow.owner.is_valid()) {
			_forget_owner(p_atlas, r_atlas, shadow.owner);
		}
	}
	quadrant.subdivision = p_subdivision;
	quadrant.shadows.clear();
	quadrant.shadows.resize(p_subdivision * p_subdivision);
}

void RasterizerSceneGLES::shadow_atlas_set_size(const RID &p_atlas, int p_size) {
	ShadowAtlas *shadow_atlas = shadow_atlas_owner.getornull(p_atlas);
	FAIL_IF(!shadow_atlas);
	FAIL_IF(p_size < 0);
	_report_map_size(p_size, "shadow atlas");
	const int size = _get_map_size(p_size, GL_RGBA32F);
	if (size == shadow_atlas->size) {
		return;
	}
	// _choose_shadow_maps makes the maps again at the next light update. Without owners in the
	// slots, each light then has to ask for a new one and is drawn again.
	shadow_atlas->map = ShadowMap();
	shadow_atlas->moments = MomentMap();
	for (int i = 0; i < 4; ++i) {
		_clear_quadrant(p_atlas, shadow_atlas, i, shadow_atlas->quadrants[i].subdivision);
	}
	shadow_atlas->size = size;
}

void RasterizerSceneGLES::shadow_atlas_set_quadrant_subdivision(const RID &p_atlas, int p_quadrant, int p_subdivision) {
	ShadowAtlas *shadow_atlas = shadow_atlas_owner.getornull(p_atlas);
	FAIL_IF(!shadow_atlas);
	FAIL_INDEX(p_quadrant, 4);
	FAIL_INDEX(p_subdivision, 16384);
	const int subdivision = _get_row_length(p_subdivision);
	ShadowAtlas::Quadrant(&quadrants)[4] = shadow_atlas->quadrants;
	if (subdivision == int(quadrants[p_quadrant].subdivision)) {
		return;
	}
	_clear_quadrant(p_atlas, shadow_atlas, p_quadrant, subdivision);

	// The smallest subdivision means the largest slots. 0 is left if no quadrant has slots.
	shadow_atlas->smallest_subdiv = 0;
	for (const ShadowAtlas::Quadrant &quadrant : quadrants) {
		const int other = quadrant.subdivision;
		if (other > 0 && (shadow_atlas->smallest_subdiv == 0 || other < shadow_atlas->smallest_subdiv)) {
			shadow_atlas->smallest_subdiv = other;
		}
	}
	// From the smallest slots to the largest, with unused quadrants last.
	// shadow_atlas_update_light relies on this order.
	std::stable_sort(std::begin(shadow_atlas->size_order), std::end(shadow_atlas->size_order),
			[&quadrants](int p_a, int p_b) { return quadrants[p_a].subdivision > quadrants[p_b].subdivision; });
}

bool RasterizerSceneGLES::_shadow_atlas_find_shadow(const ShadowAtlas *p_atlas, const int *p_quadrants, int p_quadrant_count,
		int p_current_subdivision, uint64_t p_tick, int &r_quadrant, int &r_shadow) const {
	// From the best fitting quadrants back to smaller slots. A quadrant divided like the light's
	// present one ends the search, as moving there gains nothing; -1, for a light without a slot,
	// matches none.
	for (int i = p_quadrant_count - 1; i >= 0; --i) {
		const ShadowAtlas::Quadrant &quadrant = p_atlas->quadrants[p_quadrants[i]];
		if (int(quadrant.subdivision) == p_current_subdivision) {
			return false;
		}
		// A free slot, or else the one that was out of sight for the longest time.
		int found = -1;
		uint64_t oldest_pass = 0;
		for (int j = 0; j < int(quadrant.shadows.size()); ++j) {
			const ShadowAtlas::Quadrant::Shadow &shadow = quadrant.shadows[j];
			if (shadow.owner.is_null()) {
				found = j;
				break;
			}
			const LightInstance *sli = light_instance_owner.getornull(shadow.owner);
			CONTINUE_IF(!sli);
			// Lights seen in this scene pass keep their slots, and so do those that got them too
			// recently, which stops lights from pushing each other out all the time.
			if (sli->last_scene_pass != scene_pass && p_tick - shadow.alloc_tick >= shadow_atlas_realloc_tolerance_msec &&
					(found < 0 || sli->last_scene_pass < oldest_pass)) {
				found = j;
				oldest_pass = sli->last_scene_pass;
			}
		}
		if (found >= 0) {
			r_quadrant = p_quadrants[i];
			r_shadow = found;
			return true;
		}
	}
	return false;
}

bool RasterizerSceneGLES::shadow_atlas_update_light(
		const RID &p_atlas, const RID &p_light_instance, float p_coverage, uint64_t p_light_version) {
	ShadowAtlas *shadow_atlas = shadow_atlas_owner.getornull(p_atlas);
	FAIL_IF_V(!shadow_atlas, false);
	LightInstance *li = light_instance_owner.getornull(p_light_instance);
	FAIL_IF_V(!li, false);
	// Also keeps smallest_subdiv from being a zero divisor below.
	if (shadow_atlas->size == 0 || shadow_atlas->smallest_subdiv == 0) {
		return false;
	}
	// Must come before versions are compared, because it resets them when the kind of map changes.
	_choose_shadow_maps(shadow_atlas);

	// The quadrants whose slots are too small, and those that fit best.
	const int quad_size = shadow_atlas->size / 2;
	const float coverage = p_coverage > 0 ? MIN(p_coverage, 1.0f) : 0;
	// The slot size in pixels that the light should have. With a quad_size of 2048, a coverage of
	// 0.3 gives 614, rounded up to 1024, but never more than the largest slots offer.
	const int desired_fit = MIN(quad_size / shadow_atlas->smallest_subdiv, int(next_power_of_2(uint32_t(quad_size * coverage))));
	int valid_quadrants[4];
	int valid_quadrant_count = 0;
	int best_size = -1;
	int best_subdiv = -1;
	// For 1024 and subdivisions 8, 4, 2 and 1, the slots are 256, 512, 1024 and 2048 wide. The
	// first three are kept, the third sets best_size, and the last ends the loop.
	for (const int quadrant : shadow_atlas->size_order) {
		const int subdivision = shadow_atlas->quadrants[quadrant].subdivision;
		if (subdivision == 0) {
			continue;
		}
		const int max_fit = quad_size / subdivision;
		if (best_size != -1 && max_fit > best_size) {
			break;
		}
		valid_quadrants[valid_quadrant_count++] = quadrant;
		best_subdiv = subdivision;
		if (max_fit >= desired_fit) {
			best_size = max_fit;
		}
	}
	FAIL_IF_V(valid_quadrant_count == 0, false);

	const uint64_t tick = OS::get_singleton()->get_ticks_msec();
	ShadowAtlas::Quadrant::Shadow *old = nullptr;
	int old_subdivision = -1;
	if (shadow_atlas->shadow_owners.has(p_light_instance)) {
		const uint32_t key = shadow_atlas->shadow_owners[p_light_instance];
		ShadowAtlas::Quadrant &quadrant = shadow_atlas->quadrants[key >> ShadowAtlas::QUADRANT_SHIFT];
		old = &quadrant.shadows[key & ShadowAtlas::SHADOW_INDEX_MASK];
		old_subdivision = quadrant.subdivision;
	}
	int new_quadrant = 0;
	int new_shadow = 0;
	const bool should_move = !old || (old_subdivision != best_subdiv && tick - old->alloc_tick > shadow_atlas_realloc_tolerance_msec);
	if (!should_move ||
			!_shadow_atlas_find_shadow(
					shadow_atlas, valid_quadrants, valid_quadrant_count, old_subdivision, tick, new_quadrant, new_shadow)) {
		// The light stays where it is, and is drawn again only if its version changed. Without a
		// slot there is nothing to draw.
		return old && std::exchange(old->version, p_light_version) != p_light_version;
	}

	// The search never returns a slot in a quadrant divided like the old one, so this can't empty
	// the new slot.
	if (old) {
		*old = {};
	}
	ShadowAtlas::Quadrant::Shadow &shadow = shadow_atlas->quadrants[new_quadrant].shadows[new_shadow];
	if (shadow.owner.is_valid()) {
		_forget_owner(p_atlas, shadow_atlas, shadow.owner);
	}
	shadow = { p_light_instance, p_light_version, tick };
	li->shadow_atlases.insert(p_atlas);
	// The key holds the quadrant in its high bits and the slot's index in the low ones. It
	// replaces the key of the old slot.
	shadow_atlas->shadow_owners[p_light_instance] = uint32_t(new_quadrant) << ShadowAtlas::QUADRANT_SHIFT | new_shadow;
	return true;
}
