// What scripts reach the players with: `MultiPlayerLoader.new().get_multi_player()`.
#pragma once

#include "modules/multi_player/multi_player.h"

class MultiPlayerLoader : public Reference {
	OBJECT_CLASS(MultiPlayerLoader, Reference);

protected:
	static void _bind_methods();

public:
	Ref<MultiPlayer> get_multi_player() const;
	String get_device_id() const;
};
