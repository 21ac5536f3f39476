/*
 * Answers the midiIn calls from the raw MIDI devices in /dev/snd. A device ID is a position in a
 * sorted list that is read anew when needed. midiInOpen makes the handle, midiInStart gives it a
 * thread that reads bytes, makes messages of them and passes these to the callback, and midiInStop
 * ends that thread, which has to happen before midiInClose.
 */
#include "platform/winapi/winapi_midi.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <poll.h>
#include <string>
#include <sys/eventfd.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

using Callback = void (*)(HMIDIIN, UINT, UINT_PTR, UINT_PTR, UINT_PTR);

// Their names are "midiC", the number of the card, "D" and the number of the device there.
std::vector<std::string> list_devices() {
	std::vector<std::string> names;
	std::error_code error;
	// With the error code, a missing directory gives an empty list instead of an exception.
	for (const auto &entry : std::filesystem::directory_iterator("/dev/snd", error)) {
		if (const std::string name = entry.path().filename(); name.starts_with("midiC")) {
			names.push_back(name);
		}
	}
	// Directories have no fixed order, and IDs must mean the same device from call to call. The
	// order is that of text: "midiC10D0" comes before "midiC1D0".
	std::sort(names.begin(), names.end());
	return names;
}

// Makes whole messages of a stream that leaves out repeated status bytes and mixes clock ticks into everything.
class Assembler {
	uint8_t message[3] = {};
	int length = 0;
	// Length of the whole message with its status byte, or 0 while data bytes are to be dropped.
	int expected = 0;

	static int get_length(uint8_t p_status) {
		if (p_status < 0xF0) {
			// Statuses 0xC0 to 0xDF have one data byte, the others two: 0xD5 & 0xE0 is 0xC0, 0x93
			// & 0xE0 is 0x80.
			return (p_status & 0xE0) == 0xC0 ? 2 : 3;
		}
		return p_status == 0xF2 ? 3 : p_status == 0xF1 || p_status == 0xF3 ? 2 : p_status == 0xF6 ? 1 : 0;
	}

public:
	// True when the byte ends a message.
	bool add(uint8_t p_byte, UINT_PTR *r_message) {
		// Leaves the collected bytes alone, so a tick in the middle of a note doesn't spoil it.
		if (p_byte >= 0xF8) {
			*r_message = p_byte;
			return true;
		}
		if (p_byte >= 0x80) {
			// Otherwise a message of two bytes would carry an old third one.
			memset(message, 0, sizeof(message));
			message[0] = p_byte;
			length = 1;
			// The data of system exclusive messages have nobody to go to.
			expected = get_length(p_byte);
		} else if (expected != 0) {
			message[length++] = p_byte;
		}
		if (expected == 0 || length < expected) {
			return false;
		}
		*r_message = message[0] | message[1] << 8 | message[2] << 16;
		// The status byte stays for the next message: 90 3C 64 3E 64 gives 0x643C90, then
		// 0x643E90.
		length = 1;
		// Only statuses below 0xF0 may be left out when they repeat.
		expected = message[0] < 0xF0 ? expected : 0;
		return true;
	}
};

} // namespace

struct HMIDIIN__ {
	UINT id;
	int device;
	// Readable when the thread shall end.
	int stop;
	Callback callback;
	UINT_PTR instance;
	std::thread thread;

	// The body of the thread, so the callback is called on it and not on the one that opened the
	// device.
	void run() {
		const auto start = std::chrono::steady_clock::now();
		Assembler assembler;
		while (true) {
			pollfd waits[] = { { device, POLLIN, 0 }, { stop, POLLIN, 0 } };
			if (poll(waits, 2, -1) < 0 && errno != EINTR) {
				return;
			}
			// Comes before reading, so bytes that are still waiting aren't delivered after a stop.
			if (waits[1].revents) {
				return;
			}
			uint8_t bytes[256];
			const ssize_t count = read(device, bytes, sizeof(bytes));
			// EAGAIN and EINTR only mean that there is nothing yet: the count is -1, the loop
			// below does nothing and the thread waits again.
			if (count == 0 || (count < 0 && errno != EAGAIN && errno != EINTR)) {
				// Unplugged.
				return;
			}
			// In milliseconds since the thread started, and the same for all messages of one read.
			const auto time = std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start).count();
			for (ssize_t i = 0; i < count; ++i) {
				if (UINT_PTR message; assembler.add(bytes[i], &message)) {
					callback(this, MIM_DATA, instance, message, UINT_PTR(time));
				}
			}
		}
	}
};

UINT midiInGetNumDevs() { return UINT(list_devices().size()); }

MMRESULT midiInGetDevCapsA(UINT_PTR uDeviceID, MIDIINCAPSA *pmic, UINT cbmic) {
	const std::vector<std::string> devices = list_devices();
	if (uDeviceID >= devices.size()) {
		return MMSYSERR_BADDEVICEID;
	}
	*pmic = {};
	const std::string &device = devices[uDeviceID];
	// "midiC1D0" leads to /proc/asound/card1/midi0, whose first line is the name.
	const size_t separator = device.find('D');
	std::ifstream description("/proc/asound/card" + device.substr(5, separator - 5) + "/midi" + device.substr(separator + 1));
	std::string name;
	if (!std::getline(description, name)) {
		name = device;
	}
	// The structure was zeroed and the last byte is left out, so the name stays terminated.
	name.copy(pmic->szPname, sizeof(pmic->szPname) - 1);
	return MMSYSERR_NOERROR;
}

MMRESULT midiInGetErrorTextA(MMRESULT mmrError, char *pszText, UINT cchText) {
	snprintf(pszText, cchText, "%s",
			mmrError == MMSYSERR_ALLOCATED ? "The specified device is already in use."
										   : "The specified device can't be opened on this system.");
	return MMSYSERR_NOERROR;
}

MMRESULT midiInOpen(HMIDIIN *phmi, UINT uDeviceID, UINT_PTR dwCallback, UINT_PTR dwInstance, DWORD fdwOpen) {
	const std::vector<std::string> devices = list_devices();
	if (uDeviceID >= devices.size()) {
		return MMSYSERR_BADDEVICEID;
	}
	// O_NONBLOCK makes a busy device fail at once instead of waiting for it, and keeps read from
	// blocking the thread where it wouldn't see the stop.
	const int device = open(("/dev/snd/" + devices[uDeviceID]).c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
	if (device == -1) {
		return errno == EBUSY || errno == EAGAIN ? MMSYSERR_ALLOCATED : MMSYSERR_BADDEVICEID;
	}
	*phmi = new HMIDIIN__{ uDeviceID, device, eventfd(0, EFD_CLOEXEC), Callback(dwCallback), dwInstance, {} };
	return MMSYSERR_NOERROR;
}

// Mustn't be called while a thread is running: assigning over it would end the program.
MMRESULT midiInStart(HMIDIIN hmi) {
	hmi->thread = std::thread(&HMIDIIN__::run, hmi);
	return MMSYSERR_NOERROR;
}

MMRESULT midiInStop(HMIDIIN hmi) {
	if (hmi->thread.joinable()) {
		eventfd_write(hmi->stop, 1);
		// No callback comes after this. Called from the callback, the thread would wait for
		// itself.
		hmi->thread.join();
	}
	return MMSYSERR_NOERROR;
}

MMRESULT midiInClose(HMIDIIN hmi) {
	close(hmi->device);
	close(hmi->stop);
	delete hmi;
	return MMSYSERR_NOERROR;
}

MMRESULT midiInGetID(HMIDIIN hmi, UINT *puDeviceID) {
	*puDeviceID = hmi->id;
	return MMSYSERR_NOERROR;
}
