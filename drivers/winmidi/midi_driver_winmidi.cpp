/*
 * Opens the MIDI inputs that Windows lists and hands their short messages to
 * `receive_input_packet()`. `open()` starts by closing, so repeated calls don't open a device
 * twice. A device that can't be opened is reported and passed over, and the result is OK all the
 * same. `connected_sources` holds just the handles that are open.
 */
#include "drivers/winmidi/midi_driver_winmidi.h"

Error MIDIDriverWinMidi::open() {
	close();
	for (UINT i = 0; i < midiInGetNumDevs(); ++i) {
		HMIDIIN source = nullptr;
		const MMRESULT result = midiInOpen(&source, i, UINT_PTR(midi_in_callback), UINT_PTR(this), CALLBACK_FUNCTION);
		if (result == MMSYSERR_NOERROR) {
			midiInStart(source);
			connected_sources.push_back(source);
			continue;
		}
		char text[256] = {};
		midiInGetErrorTextA(result, text, sizeof(text));
		PRINT_ERROR("midiInOpen error: " + String(text));
		MIDIINCAPSA device;
		if (midiInGetDevCapsA(i, &device, sizeof(device)) == MMSYSERR_NOERROR) {
			PRINT_ERROR("Can't open MIDI device \"" + String(device.szPname) + "\", is it being used by another application?");
		}
	}
	return OK;
}

void MIDIDriverWinMidi::close() {
	for (const HMIDIIN source : connected_sources) {
		midiInStop(source);
		midiInClose(source);
	}
	connected_sources.clear();
}

PoolVector<String> MIDIDriverWinMidi::get_connected_inputs() {
	PoolVector<String> names;
	for (const HMIDIIN source : connected_sources) {
		UINT id;
		MIDIINCAPSA device;
		if (midiInGetID(source, &id) == MMSYSERR_NOERROR && midiInGetDevCapsA(id, &device, sizeof(device)) == MMSYSERR_NOERROR) {
			names.push_back(device.szPname);
		}
	}
	return names;
}

void MIDIDriverWinMidi::midi_in_callback(HMIDIIN, UINT p_message, UINT_PTR, UINT_PTR p_data, UINT_PTR p_timestamp) {
	if (p_message == MIM_DATA) {
		// The message is packed with its first byte lowest: 0x403C90 becomes 0x90, 0x3C, 0x40.
		// Shorter messages are passed on as three bytes too.
		const uint8_t bytes[] = { uint8_t(p_data), uint8_t(p_data >> 8), uint8_t(p_data >> 16) };
		receive_input_packet(p_timestamp, bytes, sizeof(bytes));
	}
}
