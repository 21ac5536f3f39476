/*
 * Maps the buses to property names and back, so that a layout can be stored like other resources.
 * A name is cut at its slashes: in "bus/1/effect/0/enabled", slice 1 is the bus, slice 2 its
 * field, slice 3 the effect and slice 4 the field of the effect. _get_property_list names what
 * there is, _get reads it and _set writes it, so a new field must be added to all three under the
 * same name.
 */
#include "servers/audio/audio_bus_layout.h"

AudioBusLayout::AudioBusLayout() {
	Bus master;
	master.name = "Master";
	buses.push_back(master);
}

bool AudioBusLayout::_set(const StringName &p_name, const Variant &p_value) {
	const String name = p_name;
	const int index = name.get_slice("/", 1).to_int();
	// The limit must be checked before the list grows, since the index comes from the name and
	// decides how much is allocated.
	if (!name.begins_with("bus/") || index < 0 || index >= MAX_BUSES) {
		return false;
	}
	if (index >= buses.size()) {
		// Names may come in any order: "bus/3/name" on a new layout also makes buses 1 and 2, with
		// default values.
		buses.resize(index + 1);
	}
	// Taken only after the resize, which may move the buses.
	Bus &bus = buses.write[index];
	const String field = name.get_slice("/", 2);
	if (field == "name") {
		bus.name = p_value;
	} else if (field == "solo") {
		bus.solo = p_value;
	} else if (field == "mute") {
		bus.mute = p_value;
	} else if (field == "bypass_fx") {
		bus.bypass = p_value;
	} else if (field == "volume_db") {
		bus.volume_db = p_value;
	} else if (field == "send") {
		bus.send = p_value;
	} else if (field == "effect") {
		const int effect_index = name.get_slice("/", 3).to_int();
		if (effect_index < 0 || effect_index >= MAX_EFFECTS) {
			return false;
		}
		if (effect_index >= bus.effects.size()) {
			// Gaps are filled with disabled entries that have no effect.
			bus.effects.resize(effect_index + 1);
		}
		Bus::Effect &effect = bus.effects.write[effect_index];
		const String effect_field = name.get_slice("/", 4);
		if (effect_field == "effect") {
			effect.effect = Ref<AudioEffect>(p_value);
		} else if (effect_field == "enabled") {
			effect.enabled = p_value;
		} else {
			return false;
		}
	} else {
		return false;
	}
	return true;
}

bool AudioBusLayout::_get(const StringName &p_name, Variant &r_value) const {
	const String name = p_name;
	const int index = name.get_slice("/", 1).to_int();
	// Reading never makes a bus: unlike in _set, an index past the end is refused.
	if (!name.begins_with("bus/") || index < 0 || index >= buses.size()) {
		return false;
	}
	const Bus &bus = buses[index];
	const String field = name.get_slice("/", 2);
	if (field == "name") {
		r_value = String(bus.name);
	} else if (field == "solo") {
		r_value = bus.solo;
	} else if (field == "mute") {
		r_value = bus.mute;
	} else if (field == "bypass_fx") {
		r_value = bus.bypass;
	} else if (field == "volume_db") {
		r_value = bus.volume_db;
	} else if (field == "send") {
		r_value = String(bus.send);
	} else if (field == "effect") {
		const int effect_index = name.get_slice("/", 3).to_int();
		if (effect_index < 0 || effect_index >= bus.effects.size()) {
			return false;
		}
		const Bus::Effect &effect = bus.effects[effect_index];
		const String effect_field = name.get_slice("/", 4);
		if (effect_field == "effect") {
			r_value = effect.effect;
		} else if (effect_field == "enabled") {
			r_value = effect.enabled;
		} else {
			return false;
		}
	} else {
		return false;
	}
	return true;
}

void AudioBusLayout::_get_property_list(List<PropertyInfo> *p_list) const {
	const auto add = [p_list](Variant::Type p_type, const String &p_name) {
		p_list->push_back(
				PropertyInfo(p_type, p_name, PROPERTY_HINT_NONE, String(), PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL));
	};
	for (int i = 0; i < buses.size(); ++i) {
		const String bus = "bus/" + itos(i);
		add(Variant::STRING, bus + "/name");
		add(Variant::BOOL, bus + "/solo");
		add(Variant::BOOL, bus + "/mute");
		add(Variant::BOOL, bus + "/bypass_fx");
		add(Variant::REAL, bus + "/volume_db");
		add(Variant::STRING, bus + "/send");
		// Two buses of which one has a single effect give 6 + 6 + 2 = 14 names.
		for (int j = 0; j < buses[i].effects.size(); ++j) {
			const String effect = bus + "/effect/" + itos(j);
			add(Variant::OBJECT, effect + "/effect");
			add(Variant::BOOL, effect + "/enabled");
		}
	}
}
