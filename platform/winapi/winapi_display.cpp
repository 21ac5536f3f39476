// The connection to the display's server, which may go before the program does, and who else is there.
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

// Null when it is no X server.
static Display *get_x11_display(SDL_Window *p_window) {
	SDL_SysWMinfo info;
	SDL_VERSION(&info.version);
	return SDL_GetWindowWMInfo(p_window, &info) && info.subsystem == SDL_SYSWM_X11 ? info.info.x11.display : nullptr;
}

void watch_display(SDL_Window *p_window) {
	Display *display = get_x11_display(p_window);
	if (!display) {
		return;
	}
	// Xlib would end the program from within its next call, once when it tells and once when that returns.
	const auto set_handler = reinterpret_cast<decltype(&XSetIOErrorHandler)>(dlsym(RTLD_DEFAULT, "XSetIOErrorHandler"));
	const auto set_exit_handler = reinterpret_cast<decltype(&XSetIOErrorExitHandler)>(dlsym(RTLD_DEFAULT, "XSetIOErrorExitHandler"));
	if (set_handler && set_exit_handler) {
		set_handler([](Display *) { return 0; });
		set_exit_handler(display, report_loss, nullptr);
	}
}

bool is_display_lost() { return is_lost; }

bool has_window_manager(SDL_Window *p_window) {
	Display *display = get_x11_display(p_window);
	const auto get_attributes = reinterpret_cast<decltype(&XGetWindowAttributes)>(dlsym(RTLD_DEFAULT, "XGetWindowAttributes"));
	XWindowAttributes root;
	// A manager is whoever has the others' requests redirected to it.
	return !display || !get_attributes || !get_attributes(display, DefaultRootWindow(display), &root) ||
			root.all_event_masks & SubstructureRedirectMask;
}
