// MIDI input, on the raw devices of ALSA. See winapi.h.
#pragma once

#include "platform/winapi/winapi.h"

struct HMIDIIN__;
using HMIDIIN = HMIDIIN__ *;
using MMRESULT = UINT;

constexpr MMRESULT MMSYSERR_NOERROR = 0;
constexpr MMRESULT MMSYSERR_BADDEVICEID = 2;
constexpr MMRESULT MMSYSERR_ALLOCATED = 4;
constexpr DWORD CALLBACK_FUNCTION = 0x30000;
constexpr UINT MIM_DATA = 0x3C3;

struct MIDIINCAPSA {
	WORD wMid;
	WORD wPid;
	UINT vDriverVersion;
	char szPname[32];
	DWORD dwSupport;
};

UINT midiInGetNumDevs();
MMRESULT midiInGetDevCapsA(UINT_PTR uDeviceID, MIDIINCAPSA *pmic, UINT cbmic);
MMRESULT midiInGetErrorTextA(MMRESULT mmrError, char *pszText, UINT cchText);
// The function is called on a thread of its own, with the handle, the kind of message, `dwInstance`, the bytes of a short message from
// the lowest, and the milliseconds since the start. It hears of nothing else than such messages, each with its status byte.
MMRESULT midiInOpen(HMIDIIN *phmi, UINT uDeviceID, UINT_PTR dwCallback, UINT_PTR dwInstance, DWORD fdwOpen);
MMRESULT midiInStart(HMIDIIN hmi);
// Waits for a call that is under way.
MMRESULT midiInStop(HMIDIIN hmi);
MMRESULT midiInClose(HMIDIIN hmi);
MMRESULT midiInGetID(HMIDIIN hmi, UINT *puDeviceID);
