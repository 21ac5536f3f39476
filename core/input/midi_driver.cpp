/*
 * Decodes MIDI packets and passes them to `Input` as events. A packet may rely on the status byte
 * of an earlier one, so the decoder keeps the last status between calls, in one variable shared by
 * all callers; packets must therefore be decoded in the order they arrive.
 */
#include "core/input/midi_driver.h"

#include "core/input/input.h"

#include <atomic>

MIDIDriver *MIDIDriver::singleton = nullptr;

// Atomic since packets may come on different threads. Until a status has been seen it is 0, which
// yields message 0, not a `MessageType`.
static std::atomic<uint8_t> running_status = 0;

MIDIDriver::~MIDIDriver() {
	// A driver made later has taken the pointer over, and destroying the older one must not clear
	// it.
	if (singleton == this) {
		singleton = nullptr;
	}
}

MIDIDriver::Message MIDIDriver::parse_packet(const uint8_t *p_data, uint32_t p_length) {
	Message result;
	if (p_length == 0) {
		return result;
	}

	uint8_t status = p_data[0];
	if (status >= 0x80) {
		// Clock ticks and the like come between the notes and leave the running status alone.
		if (status < 0xF8) {
			running_status = status;
		}
		++p_data;
		--p_length;
	} else {
		status = running_status;
	}
	if (status >= 0xF0) {
		result.message = status;
		return result;
	}
	// The low half is the channel and the high half the type: 0x93 is a note-on for channel 3.
	result.channel = status & 0x0F;
	result.message = status >> 4;

	const int first = p_length > 0 ? p_data[0] : 0;
	const int second = p_length > 1 ? p_data[1] : 0;
	// These two carry a single data byte, so they are handled before the test for two.
	switch (result.message) {
		case MESSAGE_PROGRAM_CHANGE: result.instrument = first; return result;
		case MESSAGE_CHANNEL_PRESSURE: result.pressure = first; return result;
		default: break;
	}
	// A message cut short keeps its type and channel, with the data fields at 0.
	if (p_length < 2) {
		return result;
	}
	switch (result.message) {
		case MESSAGE_NOTE_OFF:
		case MESSAGE_NOTE_ON:
			result.pitch = first;
			result.velocity = second;
			// By MIDI convention a note-on with velocity 0 ends the note, which lets a sender
			// repeat one status byte for both.
			if (result.message == MESSAGE_NOTE_ON && second == 0) {
				result.message = MESSAGE_NOTE_OFF;
			}
			break;
		case MESSAGE_AFTERTOUCH:
			result.pitch = first;
			result.pressure = second;
			break;
		case MESSAGE_CONTROL_CHANGE:
			result.controller_number = first;
			result.controller_value = second;
			break;
		// Two 7-bit parts, the low one first: bytes 0x00 and 0x40 give 64 * 128 = 8192, the
		// centre.
		case MESSAGE_PITCH_BEND: result.pitch = second << 7 | first; break;
		default: break;
	}
	return result;
}

void MIDIDriver::receive_input_packet(uint64_t p_timestamp, const uint8_t *p_data, uint32_t p_length) {
	const Message message = parse_packet(p_data, p_length);
	const Ref<InputEventMIDI> event(memnew(InputEventMIDI));
	event->set_channel(message.channel);
	event->set_message(message.message);
	event->set_pitch(message.pitch);
	event->set_velocity(message.velocity);
	event->set_instrument(message.instrument);
	event->set_pressure(message.pressure);
	event->set_controller_number(message.controller_number);
	event->set_controller_value(message.controller_value);
	if (Input *input = Input::get_singleton()) {
		input->parse_input_event(event);
	}
}
