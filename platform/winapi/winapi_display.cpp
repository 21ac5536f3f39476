// The connection to the display's server, which may go before the program does.
#include "platform/winapi/winapi_sdl.h"

#include <SDL2/SDL_syswm.h>
#include <atomic>
#include <dlfcn.h>
#include <unistd.h>

static std::atomic<bool> is_lost = false;

static void report_loss(Display *, void *) {
	// Somebody may be waiting for an answer of the display, who won't come to hear of it.
	constexpr int PATIENCE_SECONDS = 10;
	if (!is_lost.exchange(true)) {
		alarm(PATIENCE_SECONDS);
	}
}

void watch_display(SDL_Window *p_window) {
	SDL_SysWMinfo info;
	SDL_VERSION(&info.version);
	if (!SDL_GetWindowWMInfo(p_window, &info) || info.subsystem != SDL_SYSWM_X11) {
		return;
	}
	// Xlib would end the program from within its next call, once when it tells and once when that returns.
	const auto set_handler = reinterpret_cast<decltype(&XSetIOErrorHandler)>(dlsym(RTLD_DEFAULT, "XSetIOErrorHandler"));
	const auto set_exit_handler = reinterpret_cast<decltype(&XSetIOErrorExitHandler)>(dlsym(RTLD_DEFAULT, "XSetIOErrorExitHandler"));
	if (set_handler && set_exit_handler) {
		set_handler([](Display *) { return 0; });
		set_exit_handler(info.info.x11.display, report_loss, nullptr);
	}
}

bool is_display_lost() { return is_lost; }
