// Shared by the sources of `AnimationPlayer`.
#pragma once

#include "core/object/object_guard.h"
#include "scene/animation/animation_player.h"

class AnimationPlayer::PassGuard {
	const AnimationPlayer *const player;
	const ObjectGuard guard;
	const uint32_t cache_generation;
	const uint32_t playback_generation;

public:
	explicit PassGuard(AnimationPlayer *p_player) :
			player(p_player), guard(p_player), cache_generation(p_player->cache_generation),
			playback_generation(p_player->playback_generation) {}

	bool is_player_alive() const { return bool(guard); }
	// Whether what tracks aim at is still known under the same records.
	bool are_caches_kept() const { return guard && player->cache_generation == cache_generation; }
	// Whether nobody has started, stopped or removed an animation.
	bool is_playback_kept() const { return guard && player->playback_generation == playback_generation; }
};
