// Shared by the sources of `AnimationPlayer`.
#pragma once

#include "core/object/object_guard.h"
#include "scene/animation/animation_player.h"

class AnimationPlayer::PassGuard {
	const AnimationPlayer *const _player;
	const ObjectGuard _guard;
	const uint32_t _cache_generation;
	const uint32_t _playback_generation;

public:
	explicit PassGuard(AnimationPlayer *p_player) :
			_player(p_player), _guard(p_player), _cache_generation(p_player->cache_generation),
			_playback_generation(p_player->playback_generation) {}

	bool is_player_alive() const { return bool(_guard); }
	// Whether what tracks aim at is still known under the same records.
	bool are_caches_kept() const { return _guard && _player->cache_generation == _cache_generation; }
	// Whether nobody has started, stopped or removed an animation.
	bool is_playback_kept() const { return _guard && _player->playback_generation == _playback_generation; }
};
