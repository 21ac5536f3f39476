/*
 * Holds the settings of particle systems without simulating them. Whether a system emits is worked
 * out from its emitting flag, its one-shot flag and the update in which it was started: a one-shot
 * system emits only during that update, others until they are switched off. Bounds are just the
 * custom box, and the draw passes are a list of meshes that must be sized before its entries are
 * set.
 */
#include "servers/visual/rasterizer/rasterizer_storage_memory.h"
#include "servers/visual/rasterizer/storage_accessors.h"

RID RasterizerStorageMemory::particles_create() { return particles_owner.make_rid(memnew(Particles)); }

// Each call stamps the current update, which is what a one-shot system is measured by: switched on
// in update 10, it emits in 10 and no longer in 11.
STORAGE_SETTER(particles_set_emitting, bool, particles, emitting, particles->started_at = update_count)
STORAGE_SETTER(hvk_particles_set_max_amount, int, particles, max_amount, )
STORAGE_SETTER(particles_set_amount, int, particles, amount, particles->instance_change_notify(false, true))
STORAGE_SETTER(particles_set_lifetime, float, particles, lifetime, )
STORAGE_SETTER(particles_set_pre_process_time, float, particles, pre_process_time, )
STORAGE_SETTER(particles_set_explosiveness_ratio, float, particles, explosiveness, )
STORAGE_SETTER(particles_set_randomness_ratio, float, particles, randomness, )
STORAGE_SETTER(particles_set_custom_aabb, const AABB &, particles, custom_aabb, particles->instance_change_notify(true, false))
STORAGE_SETTER(particles_set_speed_scale, float, particles, speed_scale, )
STORAGE_SETTER(particles_set_use_local_coordinates, bool, particles, use_local_coords, )
STORAGE_SETTER(particles_set_process_material, const RID &, particles, process_material, )
STORAGE_SETTER(particles_set_fixed_fps, int, particles, fixed_fps, )
STORAGE_SETTER(particles_set_fractional_delta, bool, particles, fractional_delta, )
STORAGE_SETTER(particles_set_draw_order, VisualServer::ParticlesDrawOrder, particles, draw_order, )
STORAGE_SETTER(particles_set_emission_transform, const Transform &, particles, emission_transform, )

STORAGE_GETTER(
		bool, particles_get_emitting, , particles, emitting && (!particles->one_shot || particles->started_at == update_count), false)
STORAGE_GETTER(AABB, particles_get_current_aabb, , particles, custom_aabb, AABB())
STORAGE_GETTER(AABB, particles_get_aabb, const, particles, custom_aabb, AABB())
STORAGE_GETTER(int, particles_get_draw_passes, const, particles, draw_passes.size(), 0)

// Nothing moves them here, so none are left when no new ones come.
bool RasterizerStorageMemory::particles_is_inactive(const RID &p_particles) {
	// An unknown system counts as not inactive, the opposite of what its missing emission would
	// suggest.
	FAIL_IF_V(!particles_owner.getornull(p_particles), false);
	return !particles_get_emitting(p_particles);
}

void RasterizerStorageMemory::particles_set_one_shot(const RID &p_particles, bool p_one_shot) {
	Particles *particles = particles_owner.getornull(p_particles);
	FAIL_IF(!particles);
	// A shot that is over stays so.
	particles->emitting = particles_get_emitting(p_particles);
	// The emitting flag has to be settled before this line, since the getter reads one_shot.
	// Otherwise a shot fired in update 10 and over by 12 would start emitting again once one_shot
	// is turned off.
	particles->one_shot = p_one_shot;
	// Without a new stamp, a system running since update 10 and made one-shot in 12 would count as
	// over at once.
	particles->started_at = update_count;
}

void RasterizerStorageMemory::particles_request_process(const RID &p_particles) {}

void RasterizerStorageMemory::particles_restart(const RID &p_particles) {
	Particles *particles = particles_owner.getornull(p_particles);
	FAIL_IF(!particles);
	particles->restart_request = true;
}

void RasterizerStorageMemory::particles_set_draw_passes(const RID &p_particles, int p_count) {
	Particles *particles = particles_owner.getornull(p_particles);
	FAIL_IF(!particles);
	constexpr int MAX_PASSES = 1024;
	FAIL_IF(p_count < 0 || p_count > MAX_PASSES);
	// Passes below the new count keep their meshes, and those above it are dropped.
	particles->draw_passes.resize(p_count);
	particles->instance_change_notify(false, true);
}

void RasterizerStorageMemory::particles_set_draw_pass_mesh(const RID &p_particles, int p_pass, const RID &p_mesh) {
	Particles *particles = particles_owner.getornull(p_particles);
	FAIL_IF(!particles);
	FAIL_INDEX(p_pass, particles->draw_passes.size());
	particles->draw_passes.set(p_pass, p_mesh);
	// Only the second flag is raised, as the bounds come from the custom box and not from the
	// meshes drawn.
	particles->instance_change_notify(false, true);
}

RID RasterizerStorageMemory::particles_get_draw_pass_mesh(const RID &p_particles, int p_pass) const {
	const Particles *particles = particles_owner.getornull(p_particles);
	FAIL_IF_V(!particles, RID());
	FAIL_INDEX_V(p_pass, particles->draw_passes.size(), RID());
	return particles->draw_passes[p_pass];
}
