// MIDI input. The platform's driver derives from this and hands every packet it receives, on whatever thread, to
// `receive_input_packet`, which makes an input event of it.
#pragma once

#include "core/containers/pool_vector.h"
#include "core/text/ustring.h"

class MIDIDriver {
	static MIDIDriver *singleton;

public:
	enum MessageType : int {
		MESSAGE_NOTE_OFF = 0x8,
		MESSAGE_NOTE_ON = 0x9,
		MESSAGE_AFTERTOUCH = 0xA,
		MESSAGE_CONTROL_CHANGE = 0xB,
		MESSAGE_PROGRAM_CHANGE = 0xC,
		MESSAGE_CHANNEL_PRESSURE = 0xD,
		MESSAGE_PITCH_BEND = 0xE,
	};

	// Fields that a message does not carry are 0. `message` is a `MessageType`, or the whole status byte of a system message.
	struct Message {
		int channel = 0;
		int message = 0;
		int pitch = 0;
		int velocity = 0;
		int instrument = 0;
		int pressure = 0;
		int controller_number = 0;
		int controller_value = 0;
	};

	static MIDIDriver *get_singleton() { return singleton; }

	MIDIDriver() { singleton = this; }
	virtual ~MIDIDriver();

	virtual Error open() = 0;
	virtual void close() = 0;
	virtual PoolVector<String> get_connected_inputs() { return PoolVector<String>(); }

	// Packets may leave out a status byte that repeats the last one.
	static Message parse_packet(const uint8_t *p_data, uint32_t p_length);
	static void receive_input_packet(uint64_t p_timestamp, const uint8_t *p_data, uint32_t p_length);
};
