// The arrangement of buses: what changes it, on the main thread.
#include "core/engine/project_settings.h"
#include "core/resources/resource_loader.h"
#include "servers/audio/audio_bus_layout.h"
#include "servers/audio/audio_server.h"
#include "servers/audio/effects/audio_effect_compressor.h"
#include "servers/audio/effects/audio_effect_record.h"

#include <mutex>

// Records.

void AudioServer::init_channels_and_buffers() {
	// _resize_channels reads channel_count and buffer_size from the server, so both must be up to
	// date before the buses are gone through.
	channel_count = get_channel_count();
	temp_buffer.resize(channel_count);
	for (int i = 0; i < channel_count; ++i) {
		temp_buffer.write[i].resize(buffer_size);
	}
	for (int i = 0; i < buses.size(); ++i) {
		// The count from before the resize tells which channels are new. Going from 1 to 4
		// channels makes instances for channels 1, 2 and 3 only, and channel 0 keeps its own with
		// whatever they still hold. When the count shrinks, the loop for instances doesn't run at
		// all.
		const int former_count = buses[i]->channels.size();
		_resize_channels(buses[i]);
		_rebuild_effect_instances(i, former_count);
	}
}

// Leaves effect_instances alone: a new channel starts with an empty list, and for a bus that has
// effects the caller must fill it before the next block.
void AudioServer::_resize_channels(Bus *p_bus) {
	p_bus->channels.resize(channel_count);
	for (int i = 0; i < channel_count; ++i) {
		p_bus->channels.write[i].buffer.resize(buffer_size);
	}
}

// The result may be empty. Callers store it even so, because place j in effect_instances has to
// belong to effect j.
static Ref<AudioEffectInstance> _make_effect_instance(Ref<AudioEffect> p_effect, int p_channel) {
	// It records one pair of speakers, and everything is heard from the first.
	if (p_channel > 0 && Object::cast_to<AudioEffectRecord>(p_effect.ptr())) {
		return Ref<AudioEffectInstance>();
	}
	const Ref<AudioEffectInstance> instance = p_effect->instance();
	// instance() isn't told which channel it works for, so a compressor learns it here.
	if (AudioEffectCompressorInstance *compressor = Object::cast_to<AudioEffectCompressorInstance>(instance.ptr())) {
		compressor->set_sidechain_channel(p_channel);
	}
	return instance;
}

// Replaces the instances from p_first_channel on, and what the former ones remembered goes with
// them. The channels must have been resized before.
void AudioServer::_rebuild_effect_instances(int p_bus, int p_first_channel) {
	Bus *bus = buses[p_bus];
	for (int i = p_first_channel; i < bus->channels.size(); ++i) {
		Vector<Ref<AudioEffectInstance>> &instances = bus->channels.write[i].effect_instances;
		instances.resize(bus->effects.size());
		for (int j = 0; j < bus->effects.size(); ++j) {
			instances.write[j] = _make_effect_instance(bus->effects[j].effect, i);
		}
	}
}

// find_bus_index trusts index_cache instead of searching, so whatever changes the order of buses
// has to call this before it gives up the lock.
void AudioServer::_update_bus_indices() {
	for (int i = 0; i < buses.size(); ++i) {
		buses[i]->index_cache = i;
	}
}

// Looks at the first p_bus_count buses only, so it can be used while later places in the list are
// still unfilled. The number is put after the name that was asked for, not after the last try:
// with "New Bus" and "New Bus 2" taken, the result is "New Bus 3".
StringName AudioServer::_get_free_name(const String &p_name, int p_bus_count) const {
	String name = p_name;
	const auto is_taken = [&] {
		return std::any_of(buses.begin(), buses.begin() + p_bus_count, [&](const Bus *p_bus) { return p_bus->name == name; });
	};
	for (int number = 2; is_taken(); ++number) {
		name = p_name + " " + itos(number);
	}
	return name;
}

// The bus is in bus_map at once but not yet in buses. The caller holds the lock, puts it in its
// place and then updates the indices.
AudioServer::Bus *AudioServer::_create_bus(const StringName &p_name, const StringName &p_send) {
	Bus *bus = memnew(Bus);
	bus->name = p_name;
	bus->send = p_send;
	_resize_channels(bus);
	bus_map[p_name] = bus;
	return bus;
}

// The pointer in buses stays behind, so the caller must remove or overwrite it under the same
// lock.
void AudioServer::_destroy_bus(Bus *p_bus) {
	bus_map.erase(p_bus->name);
	memdelete(p_bus);
}

// The list of buses.

void AudioServer::set_bus_count(int p_count) {
	FAIL_IF(p_count < 1);
	// Together with the check above this allows 1 to 255 buses; the first one can't be dropped.
	FAIL_INDEX(p_count, 256);
	{
		// The server has lock and unlock itself, which is all that std::lock_guard asks for.
		const std::lock_guard guard(*this);
		const int former_count = buses.size();
		// Surplus buses are freed first, since the resize forgets their pointers.
		for (int i = p_count; i < former_count; ++i) {
			_destroy_bus(buses[i]);
		}
		buses.resize(p_count);
		for (int i = former_count; i < p_count; ++i) {
			// Only the i buses before this one exist yet, hence the i for the name. Going from 1
			// bus to 3 adds "New Bus" and "New Bus 2".
			buses.write[i] = _create_bus(_get_free_name("New Bus", i), i > 0 ? "Master" : "");
		}
		_update_bus_indices();
	}
	// The guard's block has ended, so handlers of the signal don't run under the lock taken here.
	emit_signal("bus_layout_changed");
}

void AudioServer::add_bus(int p_at_position) {
	{
		const std::lock_guard guard(*this);
		const int count = buses.size();
		// With 3 buses, 0 and 1 both insert at 1, 2 inserts at 2, and everything else, such as -1
		// or 3, appends.
		const bool is_inside = p_at_position >= 0 && p_at_position < count && count > 1;
		Bus *bus = _create_bus(_get_free_name("New Bus", count), "");
		buses.insert(is_inside ? MAX(p_at_position, 1) : count, bus);
		_update_bus_indices();
	}
	emit_signal("bus_layout_changed");
}

void AudioServer::remove_bus(int p_index) {
	FAIL_INDEX(p_index, buses.size());
	FAIL_IF(p_index == 0);
	{
		const std::lock_guard guard(*this);
		// Buses that send to this one keep its name as their send; nothing is rewritten here.
		_destroy_bus(buses[p_index]);
		buses.remove(p_index);
		_update_bus_indices();
	}
	emit_signal("bus_layout_changed");
}

void AudioServer::move_bus(int p_bus, int p_to_pos) {
	FAIL_IF(p_bus < 1 || p_bus >= buses.size());
	// The place just after the last bus is allowed too and means the end, like -1.
	FAIL_IF(p_to_pos != -1 && (p_to_pos < 1 || p_to_pos > buses.size()));
	if (p_bus == p_to_pos) {
		return;
	}
	{
		const std::lock_guard guard(*this);
		Bus *bus = buses[p_bus];
		buses.remove(p_bus);
		if (p_to_pos == -1) {
			buses.push_back(bus);
		} else {
			// p_to_pos was counted with the bus still in the list; once it is out, the places
			// behind it are one lower. In Master, A, B, C, moving 1 to 3 inserts at 2 and gives
			// Master, B, A, C. Moving 3 to 1 needs no correction and gives Master, C, A, B.
			buses.insert(p_to_pos < p_bus ? p_to_pos : p_to_pos - 1, bus);
		}
		_update_bus_indices();
	}
	emit_signal("bus_layout_changed");
}

void AudioServer::set_bus_name(int p_bus, const String &p_name) {
	FAIL_INDEX(p_bus, buses.size());
	// Other names for the first bus are ignored without an error.
	if (p_bus == 0 && p_name != "Master") {
		return;
	}
	{
		const std::lock_guard guard(*this);
		Bus *bus = buses[p_bus];
		// Must come before the search for a free name, which looks at this bus as well: "Music"
		// renamed to "Music" would turn into "Music 2".
		if (bus->name == p_name) {
			return;
		}
		const StringName name = _get_free_name(p_name, buses.size());
		// The map's key is the old name, so it has to go before the name changes.
		bus_map.erase(bus->name);
		bus->name = name;
		bus_map[name] = bus;
	}
	emit_signal("bus_layout_changed");
}

String AudioServer::get_bus_name(int p_bus) const {
	FAIL_INDEX_V(p_bus, buses.size(), String());
	return buses[p_bus]->name;
}

// Walks the list, so of two buses with one name it finds the one that comes first, whereas
// find_bus_index finds the one in bus_map.
int AudioServer::get_bus_index(const StringName &p_bus_name) const {
	for (int i = 0; i < buses.size(); ++i) {
		if (buses[i]->name == p_bus_name) {
			return i;
		}
	}
	return -1;
}

int AudioServer::find_bus_index(const StringName &p_name) const {
	const Map<StringName, Bus *>::Element *E = bus_map.find(p_name);
	return E ? E->get()->index_cache : 0;
}

int AudioServer::get_bus_channels(int p_bus) const {
	FAIL_INDEX_V(p_bus, buses.size(), 0);
	return buses[p_bus]->channels.size();
}

// Settings of a bus.

void AudioServer::set_bus_volume_db(int p_bus, float p_volume_db) {
	FAIL_INDEX(p_bus, buses.size());
	buses[p_bus]->volume_db = p_volume_db;
}

float AudioServer::get_bus_volume_db(int p_bus) const {
	FAIL_INDEX_V(p_bus, buses.size(), 0);
	return buses[p_bus]->volume_db;
}

void AudioServer::set_bus_send(int p_bus, const StringName &p_send) {
	FAIL_INDEX(p_bus, buses.size());
	// Unlike solo and mute, the send is no atomic value, so it takes the lock. The name isn't
	// checked; a bus may get it later.
	const std::lock_guard guard(*this);
	buses[p_bus]->send = p_send;
}

StringName AudioServer::get_bus_send(int p_bus) const {
	FAIL_INDEX_V(p_bus, buses.size(), StringName());
	return buses[p_bus]->send;
}

void AudioServer::set_bus_solo(int p_bus, bool p_enable) {
	FAIL_INDEX(p_bus, buses.size());
	buses[p_bus]->solo = p_enable;
}

bool AudioServer::is_bus_solo(int p_bus) const {
	FAIL_INDEX_V(p_bus, buses.size(), false);
	return buses[p_bus]->solo;
}

void AudioServer::set_bus_mute(int p_bus, bool p_enable) {
	FAIL_INDEX(p_bus, buses.size());
	buses[p_bus]->mute = p_enable;
}

bool AudioServer::is_bus_mute(int p_bus) const {
	FAIL_INDEX_V(p_bus, buses.size(), false);
	return buses[p_bus]->mute;
}

void AudioServer::set_bus_bypass_effects(int p_bus, bool p_enable) {
	FAIL_INDEX(p_bus, buses.size());
	const std::lock_guard guard(*this);
	Bus *bus = buses[p_bus];
	// exchange returns the former value, so the effects forget only on the step from bypassed to
	// active. The lock keeps a block from being mixed between the switch and the forgetting.
	if (bus->bypass.exchange(p_enable) && !p_enable) {
		for (int i = 0; i < bus->effects.size(); ++i) {
			_forget_echoes(bus, i);
		}
	}
}

bool AudioServer::is_bus_bypassing_effects(int p_bus) const {
	FAIL_INDEX_V(p_bus, buses.size(), false);
	return buses[p_bus]->bypass;
}

float AudioServer::get_bus_peak_volume_left_db(int p_bus, int p_channel) const {
	FAIL_INDEX_V(p_bus, buses.size(), 0);
	FAIL_INDEX_V(p_channel, buses[p_bus]->channels.size(), 0);
	return buses[p_bus]->channels[p_channel].peak_volume.l;
}

float AudioServer::get_bus_peak_volume_right_db(int p_bus, int p_channel) const {
	FAIL_INDEX_V(p_bus, buses.size(), 0);
	FAIL_INDEX_V(p_channel, buses[p_bus]->channels.size(), 0);
	return buses[p_bus]->channels[p_channel].peak_volume.r;
}

// Effects.

// When an effect is switched on again. Those of what was heard before that would come now.
void AudioServer::_forget_echoes(const Bus *p_bus, int p_effect) {
	for (const Bus::Channel &channel : p_bus->channels) {
		// Places without an instance, such as a recorder's beyond the first channel, are skipped.
		if (const Ref<AudioEffectInstance> instance = channel.effect_instances[p_effect]; instance.is_valid()) {
			instance->forget();
		}
	}
}

void AudioServer::add_bus_effect(int p_bus, const Ref<AudioEffect> &p_effect, int p_at_position) {
	FAIL_IF(p_effect.is_null());
	FAIL_INDEX(p_bus, buses.size());
	const std::lock_guard guard(*this);
	Bus *bus = buses[p_bus];
	const int count = bus->effects.size();
	// Any place outside the present effects means the end.
	const int position = p_at_position >= 0 && p_at_position < count ? p_at_position : count;
	bus->effects.insert(position, { p_effect, true });
	for (int i = 0; i < bus->channels.size(); ++i) {
		// Inserting at the same place in every channel keeps the lists matched; a rebuild would
		// restart the other effects too.
		bus->channels.write[i].effect_instances.insert(position, _make_effect_instance(p_effect, i));
	}
}

void AudioServer::remove_bus_effect(int p_bus, int p_effect) {
	FAIL_INDEX(p_bus, buses.size());
	const std::lock_guard guard(*this);
	Bus *bus = buses[p_bus];
	const int count = bus->effects.size();
	bus->effects.remove(p_effect);
	// If the removal left the size as it was, no instance is taken out either, and both lists
	// still match.
	for (int i = 0; i < bus->channels.size() && bus->effects.size() < count; ++i) {
		bus->channels.write[i].effect_instances.remove(p_effect);
	}
}

void AudioServer::swap_bus_effects(int p_bus, int p_effect, int p_by_effect) {
	FAIL_INDEX(p_bus, buses.size());
	FAIL_INDEX(p_effect, buses[p_bus]->effects.size());
	FAIL_INDEX(p_by_effect, buses[p_bus]->effects.size());
	const std::lock_guard guard(*this);
	Bus::Effect *effects = buses[p_bus]->effects.ptrw();
	// The switch and the measured time move along with the effect.
	std::swap(effects[p_effect], effects[p_by_effect]);
	_rebuild_effect_instances(p_bus);
}

int AudioServer::get_bus_effect_count(int p_bus) {
	FAIL_INDEX_V(p_bus, buses.size(), 0);
	return buses[p_bus]->effects.size();
}

Ref<AudioEffect> AudioServer::get_bus_effect(int p_bus, int p_effect) {
	FAIL_INDEX_V(p_bus, buses.size(), Ref<AudioEffect>());
	FAIL_INDEX_V(p_effect, buses[p_bus]->effects.size(), Ref<AudioEffect>());
	return buses[p_bus]->effects[p_effect].effect;
}

Ref<AudioEffectInstance> AudioServer::get_bus_effect_instance(int p_bus, int p_effect, int p_channel) {
	FAIL_INDEX_V(p_bus, buses.size(), Ref<AudioEffectInstance>());
	FAIL_INDEX_V(p_effect, buses[p_bus]->effects.size(), Ref<AudioEffectInstance>());
	FAIL_INDEX_V(p_channel, buses[p_bus]->channels.size(), Ref<AudioEffectInstance>());
	return buses[p_bus]->channels[p_channel].effect_instances[p_effect];
}

void AudioServer::set_bus_effect_enabled(int p_bus, int p_effect, bool p_enabled) {
	FAIL_INDEX(p_bus, buses.size());
	FAIL_INDEX(p_effect, buses[p_bus]->effects.size());
	const std::lock_guard guard(*this);
	// Switching on what is on already forgets nothing; only the step from off to on does.
	if (!std::exchange(buses[p_bus]->effects.write[p_effect].enabled, p_enabled) && p_enabled) {
		_forget_echoes(buses[p_bus], p_effect);
	}
}

bool AudioServer::is_bus_effect_enabled(int p_bus, int p_effect) const {
	FAIL_INDEX_V(p_bus, buses.size(), false);
	FAIL_INDEX_V(p_effect, buses[p_bus]->effects.size(), false);
	return buses[p_bus]->effects[p_effect].enabled;
}

// Layouts.

void AudioServer::set_bus_layout(const Ref<AudioBusLayout> &p_bus_layout) {
	// An empty layout is refused because the mix needs its first bus.
	FAIL_IF(p_bus_layout.is_null() || p_bus_layout->buses.size() == 0);
	const std::lock_guard guard(*this);
	// The freed pointers stay in the list until the loop below overwrites them, so the lock is
	// held to the end.
	for (Bus *bus : buses) {
		_destroy_bus(bus);
	}
	buses.resize(p_bus_layout->buses.size());
	for (int i = 0; i < buses.size(); ++i) {
		const AudioBusLayout::Bus &source = p_bus_layout->buses[i];
		// Whatever the layout says, its first bus becomes "Master" and sends nowhere.
		Bus *bus = _create_bus(i == 0 ? "Master" : source.name, i == 0 ? "" : source.send);
		bus->solo = source.solo;
		bus->mute = source.mute;
		bus->bypass = source.bypass;
		bus->volume_db = source.volume_db;
		for (const AudioBusLayout::Bus::Effect &effect : source.effects) {
			// Empty entries are left out and later ones move up: A, nothing, B becomes A at 0 and
			// B at 1.
			if (effect.effect.is_valid()) {
				bus->effects.push_back({ effect.effect, effect.enabled });
			}
		}
		// The bus has to be in the list by now, since the rebuild looks it up by its index.
		buses.write[i] = bus;
		_rebuild_effect_instances(i);
	}
	_update_bus_indices();
}

Ref<AudioBusLayout> AudioServer::generate_bus_layout() const {
	const Ref<AudioBusLayout> layout(memnew(AudioBusLayout));
	// Makes sure that the list holds the server's buses and nothing else.
	layout->buses.clear();
	for (const Bus *bus : buses) {
		AudioBusLayout::Bus copy{ bus->name, bus->solo, bus->mute, bus->bypass, {}, bus->volume_db, bus->send };
		for (const Bus::Effect &effect : bus->effects) {
			// The effect itself is shared, not copied: a later change to its settings shows in the
			// layout as well.
			copy.effects.push_back({ effect.effect, effect.enabled });
		}
		layout->buses.push_back(copy);
	}
	return layout;
}

void AudioServer::load_default_bus_layout() {
	const String path = ProjectSettings::get_singleton()->get("audio/default_bus_layout");
	// Having no layout file is no error; the present buses stay.
	if (!ResourceLoader::exists(path)) {
		return;
	}
	if (const Ref<AudioBusLayout> layout = ResourceLoader::load(path); layout.is_valid()) {
		set_bus_layout(layout);
	}
}
