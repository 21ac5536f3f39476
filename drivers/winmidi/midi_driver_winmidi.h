// MIDI input through the calls of Windows: every device that nobody else holds. The platform owns the one object.
#pragma once

#include "core/containers/vector.h"
#include "core/input/midi_driver.h"
#include "platform/winapi/winapi_midi.h"

class MIDIDriverWinMidi : public MIDIDriver {
	// In the order in which they were opened.
	Vector<HMIDIIN> connected_sources;

public:
	~MIDIDriverWinMidi() override { close(); }

	Error open() override;
	void close() override;
	PoolVector<String> get_connected_inputs() override;

	static void midi_in_callback(HMIDIIN p_source, UINT p_message, UINT_PTR p_instance, UINT_PTR p_data, UINT_PTR p_timestamp);
};
