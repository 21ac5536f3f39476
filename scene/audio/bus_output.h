// For nodes whose sound goes to a bus: how they name it, and how loud the sound arrives there.
#pragma once

#include "core/object/class_db.h"
#include "servers/audio/audio_frame.h"

// What is no number is silent: once mixed it would stay in the echoes of the buses for ever.
float get_audio_gain(float p_db);

// Adds the frames to what is in the buffer already, at gains that go from one to the other in a straight line.
void add_ramped_frames(AudioFrame *r_buffer, const AudioFrame *p_frames, int p_count, const AudioFrame &p_from, const AudioFrame &p_to);

// The name itself, or the first bus's when there is no such bus.
StringName get_heard_bus(const StringName &p_bus);

// For `validate_property_info`: the names to choose a bus from.
void list_buses(PropertyInfo &r_property, const char *p_name = "bus");

template <typename Node>
void bind_bus_property() {
	ClassDB::add_property(Node::get_class_static(), PropertyInfo(Variant::STRING, "bus", PROPERTY_HINT_ENUM, "", PROPERTY_USAGE_MARKED),
			"set_bus", "get_bus");
}
