// Libraries, the process and the battery.
#include "platform/winapi/winapi_path.h"

#include <SDL2/SDL_power.h>
#include <csignal>
#include <dlfcn.h>
#include <link.h>
#include <unistd.h>

HMODULE LoadLibraryW(LPCWSTR lpLibFileName) {
	// With RTLD_NOW a library whose functions can't be resolved fails here, not at the first call
	// into it.
	void *library = dlopen(native_path(lpLibFileName).c_str(), RTLD_NOW);
	if (!library) {
		SetLastError(ERROR_MOD_NOT_FOUND);
	}
	return HMODULE(library);
}

BOOL FreeLibrary(HMODULE hLibModule) { return hLibModule && dlclose(hLibModule) == 0; }

PROC GetProcAddress(HMODULE hModule, const char *lpProcName) { return PROC(dlsym(hModule, lpProcName)); }

BOOL GetModuleHandleExW(DWORD dwFlags, LPCWSTR lpModuleName, HMODULE *phModule) {
	Dl_info info;
	// What dlopen gives out, too.
	link_map *library = nullptr;
	// `lpModuleName` is taken as an address inside the library, not as a name, and the flags are
	// not looked at.
	if (!dladdr1(lpModuleName, &info, reinterpret_cast<void **>(&library), RTLD_DL_LINKMAP)) {
		return FALSE;
	}
	*phModule = HMODULE(library);
	return TRUE;
}

BOOL GetVersionExA(OSVERSIONINFOA *lpVersionInformation) {
	*lpVersionInformation = { sizeof(OSVERSIONINFOA), 6, 2, 9200, 2, "" };
	return TRUE;
}

DWORD GetCurrentProcessId() { return DWORD(getpid()); }

HANDLE OpenProcess(DWORD dwDesiredAccess, BOOL bInheritHandle, DWORD dwProcessId) {
	// Signal 0 is not delivered; it only checks that the process exists and may be signalled. The
	// id itself then serves as the handle.
	if (kill(pid_t(dwProcessId), 0) != 0) {
		set_last_error_from_errno();
		return nullptr;
	}
	return HANDLE(uintptr_t(dwProcessId));
}

BOOL GetSystemPowerStatus(SYSTEM_POWER_STATUS *lpSystemPowerStatus) {
	int seconds;
	int percent;
	// SDL gives -1 for what it doesn't know, so an unknown charge becomes 255 and an unknown time
	// 0xFFFFFFFF, as Windows reports them.
	const SDL_PowerState state = SDL_GetPowerInfo(&seconds, &percent);
	// -1 has all bits set.
	*lpSystemPowerStatus = { BYTE(state == SDL_POWERSTATE_CHARGING || state == SDL_POWERSTATE_CHARGED ? 1 : 0), 0, BYTE(percent), 0,
		DWORD(seconds), DWORD(-1) };
	lpSystemPowerStatus->BatteryFlag = state == SDL_POWERSTATE_UNKNOWN ? BATTERY_FLAG_UNKNOWN
			: state == SDL_POWERSTATE_NO_BATTERY					   ? BATTERY_FLAG_NO_BATTERY
			: state == SDL_POWERSTATE_CHARGING						   ? BATTERY_FLAG_CHARGING
																	   : 0;
	return TRUE;
}
