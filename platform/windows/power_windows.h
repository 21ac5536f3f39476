// What the system tells of its battery at the moment that one of these is made.
#pragma once

#include "core/engine/os.h"
#include "platform/winapi/winapi.h"

struct PowerWindows {
	OS::PowerState power_state = OS::POWERSTATE_UNKNOWN;
	// -1 when unknown, like the percentage.
	int seconds_left = -1;
	int percent_left = -1;

	PowerWindows();
	explicit PowerWindows(const SYSTEM_POWER_STATUS &p_status);
};
