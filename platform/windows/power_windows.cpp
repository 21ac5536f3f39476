/*
 * Turns the battery status of Windows into the engine's power state, seconds and percentage; what
 * the system doesn't know keeps its default.
 */
#include "platform/windows/power_windows.h"

PowerWindows::PowerWindows() {
	if (SYSTEM_POWER_STATUS status; GetSystemPowerStatus(&status)) {
		*this = PowerWindows(status);
	}
}

PowerWindows::PowerWindows(const SYSTEM_POWER_STATUS &p_status) {
	// Has to come first: the unknown flag is 255, with every bit set, so the test below would take
	// it for a missing battery.
	if (p_status.BatteryFlag == BATTERY_FLAG_UNKNOWN) {
		return;
	}
	if (p_status.BatteryFlag & BATTERY_FLAG_NO_BATTERY) {
		power_state = OS::POWERSTATE_NO_BATTERY;
		return;
	}
	power_state = p_status.BatteryFlag & BATTERY_FLAG_CHARGING ? OS::POWERSTATE_CHARGING
			: p_status.ACLineStatus == 1					   ? OS::POWERSTATE_CHARGED
															   : OS::POWERSTATE_ON_BATTERY;
	if (p_status.BatteryLifePercent != 0xFF) {
		percent_left = MIN(int(p_status.BatteryLifePercent), 100);
	}
	if (p_status.BatteryLifeTime != 0xFFFFFFFF) {
		seconds_left = int(p_status.BatteryLifeTime);
	}
}
