// A whole arrangement of buses as a resource: names, switches, volumes, sends and effects, shared with the server that it is set
// on. Its contents are properties such as "bus/0/name" and "bus/1/effect/0/enabled".
#pragma once

#include "servers/audio/audio_effect.h"

class AudioBusLayout : public Resource {
	OBJECT_CLASS(AudioBusLayout, Resource);

	friend class AudioServer;

	struct Bus {
		struct Effect {
			// May be empty; the server leaves such an entry out.
			Ref<AudioEffect> effect;
			bool enabled = false;
		};

		StringName name;
		bool solo = false;
		bool mute = false;
		bool bypass = false;
		Vector<Effect> effects;
		float volume_db = 0;
		StringName send;
	};

	// Far more than anyone can hear; a file can't ask for more.
	static constexpr int MAX_BUSES = 4096;
	static constexpr int MAX_EFFECTS = 1024;

	Vector<Bus> buses;

protected:
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

public:
	// One bus, "Master".
	AudioBusLayout();
};
