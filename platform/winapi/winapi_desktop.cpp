// Screens, cursors, icons and the clipboard.
#include "platform/winapi/winapi_path.h"
#include "platform/winapi/winapi_sdl.h"

#include <algorithm>
#include <cstring>
#include <dlfcn.h>
#include <iterator>
#include <memory>
#include <png.h>
#include <utility>
#include <vector>

// Answers the Windows calls for screens, cursors, icons and the clipboard by way of SDL. A monitor
// handle is SDL's display index plus one, so that the first screen is not null. Pixels become
// either a cursor, which `SetCursor` shows, or a surface, which `DefWindowProcW` gives to a
// window. The standard cursors, the current cursor and the clipboard's memory are shared by the
// functions here without a lock.
struct HICON__ {
	// One of both: a cursor can be shown, an icon belongs to a window.
	SDL_Cursor *cursor = nullptr;
	SDL_Surface *surface = nullptr;
};

// The rows in `pixels` follow each other without padding, which is why `CreateIconIndirect` can
// give `width` * 4 as the pitch.
struct HBITMAP__ {
	int width;
	int height;
	// Blue, green, red, alpha; empty for a mask.
	std::vector<uint32_t> pixels;
};

namespace {

constexpr struct {
	int id;
	SDL_SystemCursor cursor;
} SYSTEM_CURSORS[] = {
	{ IDC_ARROW, SDL_SYSTEM_CURSOR_ARROW },
	{ IDC_IBEAM, SDL_SYSTEM_CURSOR_IBEAM },
	{ IDC_WAIT, SDL_SYSTEM_CURSOR_WAIT },
	{ IDC_CROSS, SDL_SYSTEM_CURSOR_CROSSHAIR },
	{ IDC_SIZENWSE, SDL_SYSTEM_CURSOR_SIZENWSE },
	{ IDC_SIZENESW, SDL_SYSTEM_CURSOR_SIZENESW },
	{ IDC_SIZEWE, SDL_SYSTEM_CURSOR_SIZEWE },
	{ IDC_SIZENS, SDL_SYSTEM_CURSOR_SIZENS },
	{ IDC_SIZEALL, SDL_SYSTEM_CURSOR_SIZEALL },
	{ IDC_NO, SDL_SYSTEM_CURSOR_NO },
	{ IDC_HAND, SDL_SYSTEM_CURSOR_HAND },
	{ IDC_APPSTARTING, SDL_SYSTEM_CURSOR_WAITARROW },
	{ IDC_HELP, SDL_SYSTEM_CURSOR_ARROW },
};
// One for each row of `SYSTEM_CURSORS`, at the same index. The addresses are the handles that
// `LoadCursorA` gives out, so `DestroyIcon`, which deletes its argument, must not get them.
HICON__ system_cursors[std::size(SYSTEM_CURSORS)];
HCURSOR current_cursor = nullptr;

// What the clipboard has handed out or was given, until it changes.
HGLOBAL clipboard_data = nullptr;

SDL_Surface *load_png(const BYTE *p_data, size_t p_size) {
	png_image image = {};
	image.version = PNG_IMAGE_VERSION;
	if (!png_image_begin_read_from_memory(&image, p_data, p_size)) {
		return nullptr;
	}
	// Set between the two reading steps, this makes libpng convert palettes and greys to four
	// bytes a pixel, in the byte order of `SDL_PIXELFORMAT_RGBA32`.
	image.format = PNG_FORMAT_RGBA;
	SDL_Surface *surface = nullptr;
	// Icons are small; anything else is no icon.
	if (image.width <= 1024 && image.height <= 1024) {
		surface = SDL_CreateRGBSurfaceWithFormat(0, image.width, image.height, 32, SDL_PIXELFORMAT_RGBA32);
	}
	if (surface && !png_image_finish_read(&image, nullptr, surface->pixels, surface->pitch, nullptr)) {
		SDL_FreeSurface(surface);
		surface = nullptr;
	}
	// Needed for the paths on which `png_image_finish_read` never ran, as with a picture that is
	// too large; after that call it does nothing.
	png_image_free(&image);
	return surface;
}

// The header counts the rows of the mask too, which follow those of the picture.
SDL_Surface *load_bitmap(const BYTE *p_data, DWORD p_size) {
	// SDL reads whole BMP files, so a copy of the picture gets the missing file header and a
	// height without the mask. The mask is then applied to the surface that SDL returns.
	constexpr DWORD FILE_HEADER_SIZE = 14;
	struct Header {
		DWORD size;
		LONG width;
		LONG height;
		WORD planes;
		WORD bits;
		DWORD compression;
		DWORD image_size;
		LONG resolution[2];
		DWORD colors;
		DWORD important_colors;
	} header;
	if (p_size < sizeof(header)) {
		return nullptr;
	}
	memcpy(&header, p_data, sizeof(header));
	// The limits keep the sizes computed below small. The height may be 2048 because it counts
	// picture and mask, and must exceed 1 so that half of it is at least one row. Negative heights
	// are refused.
	const bool is_sane = header.size == sizeof(header) && header.width > 0 && header.width <= 1024 && header.height > 1 &&
			header.height <= 2048 && header.compression == 0 && header.colors <= 256;
	if (!is_sane || (header.bits != 1 && header.bits != 4 && header.bits != 8 && header.bits != 24 && header.bits != 32)) {
		return nullptr;
	}
	const int height = header.height / 2;
	// A count of 0 means the full palette: 16 colours for 4 bits. Pictures above 8 bits have none.
	const size_t colors = header.bits > 8 ? 0 : header.colors ? header.colors : size_t(1) << header.bits;
	const size_t pixels_begin = sizeof(header) + colors * 4;
	// Rows are padded to 4 bytes. For 32 x 32 pixels at 4 bits with a full palette, the pixels
	// begin at 40 + 64 = 104, a row takes 16 bytes and the mask begins at 104 + 512 = 616.
	const size_t mask_begin = pixels_begin + (size_t(header.width) * header.bits + 31) / 32 * 4 * height;
	const size_t mask_pitch = (size_t(header.width) + 31) / 32 * 4;
	if (p_size < mask_begin) {
		return nullptr;
	}

	std::vector<BYTE> file(FILE_HEADER_SIZE + mask_begin);
	const DWORD file_size = DWORD(file.size());
	const DWORD offset = DWORD(FILE_HEADER_SIZE + pixels_begin);
	file[0] = 'B';
	file[1] = 'M';
	memcpy(&file[2], &file_size, sizeof(file_size));
	memcpy(&file[10], &offset, sizeof(offset));
	memcpy(&file[FILE_HEADER_SIZE], p_data, mask_begin);
	// Without the halved height SDL would look for the mask's rows as part of the picture.
	memcpy(&file[FILE_HEADER_SIZE + offsetof(Header, height)], &height, sizeof(height));
	SDL_Surface *bitmap = SDL_LoadBMP_RW(SDL_RWFromConstMem(file.data(), int(file.size())), 1);
	if (!bitmap) {
		return nullptr;
	}
	SDL_Surface *surface = SDL_ConvertSurfaceFormat(bitmap, SDL_PIXELFORMAT_ARGB8888, 0);
	SDL_FreeSurface(bitmap);
	// Pictures of 32 bits keep their own alpha. A mask that is cut short is ignored rather than
	// read past the end.
	if (surface && header.bits < 32 && p_size >= mask_begin + mask_pitch * height) {
		for (int y = 0; y < height; ++y) {
			uint32_t *row = reinterpret_cast<uint32_t *>(static_cast<BYTE *>(surface->pixels) + y * surface->pitch);
			// The mask is stored from the bottom up, while the surface begins at the top: of 32
			// rows, `y` = 0 takes row 31.
			const BYTE *mask = p_data + mask_begin + mask_pitch * (height - 1 - y);
			for (int x = 0; x < header.width; ++x) {
				// The highest bit is the leftmost pixel: `x` = 10 tests 0x20 in byte 1. A set bit
				// clears the pixel, any other becomes opaque.
				row[x] = mask[x / 8] & 0x80 >> x % 8 ? 0 : row[x] | 0xFF000000;
			}
		}
	}
	return surface;
}

} // namespace

BOOL EnumDisplayMonitors(HDC hdc, const RECT *lprcClip, MONITORENUMPROC lpfnEnum, LPARAM dwData) {
	const int count = SDL_WasInit(SDL_INIT_VIDEO) ? SDL_GetNumVideoDisplays() : 0;
	for (int i = 0; i < count; ++i) {
		SDL_Rect bounds = {};
		SDL_GetDisplayBounds(i, &bounds);
		RECT rect = { bounds.x, bounds.y, bounds.x + bounds.w, bounds.y + bounds.h };
		// A callback that returns `FALSE` ends the listing, and the caller gets `FALSE` too.
		// Without video there are no calls and the result is `TRUE`.
		if (!lpfnEnum(HMONITOR(intptr_t(i) + 1), nullptr, &rect, dwData)) {
			return FALSE;
		}
	}
	return TRUE;
}

HMONITOR MonitorFromWindow(HWND hwnd, DWORD dwFlags) {
	const NativeWindow *window = find_window(hwnd);
	// An unknown window, or an index of -1 from SDL, leads to the first screen, so the result is
	// never null.
	return HMONITOR(window ? intptr_t(std::max(SDL_GetWindowDisplayIndex(window->sdl), 0)) + 1 : intptr_t(1));
}

int GetSystemMetrics(int nIndex) {
	if (!SDL_WasInit(SDL_INIT_VIDEO)) {
		return 0;
	}
	SDL_Rect all = {};
	SDL_GetDisplayBounds(0, &all);
	if (nIndex == SM_CXSCREEN || nIndex == SM_CYSCREEN) {
		return nIndex == SM_CXSCREEN ? all.w : all.h;
	}
	for (int i = 1; i < SDL_GetNumVideoDisplays(); ++i) {
		SDL_Rect bounds = {};
		SDL_GetDisplayBounds(i, &bounds);
		// Screens left of or above the first have negative positions: two of 1920 pixels, one at
		// -1920 and one at 0, give `x` = -1920 and `w` = 3840.
		SDL_UnionRect(&all, &bounds, &all);
	}
	switch (nIndex) {
		case SM_XVIRTUALSCREEN: return all.x;
		case SM_YVIRTUALSCREEN: return all.y;
		case SM_CXVIRTUALSCREEN: return all.w;
		case SM_CYVIRTUALSCREEN: return all.h;
		default: return 0;
	}
}

// What the user has set for all programs, which need not be what the screen has. 0 where the desktop says nothing of it.
static float read_desktop_dpi() {
	struct Display;
	// SDL names no driver before video is started, and `strcmp` can't take null, so the caller
	// checks that first. Loading the library here spares the program a fixed dependency on it.
	void *x11 = !strcmp(SDL_GetCurrentVideoDriver(), "x11") ? dlopen("libX11.so.6", RTLD_LAZY) : nullptr;
	if (!x11) {
		return 0;
	}
	const auto open = reinterpret_cast<Display *(*)(const char *)>(dlsym(x11, "XOpenDisplay"));
	const auto get_default = reinterpret_cast<char *(*)(Display *, const char *, const char *)>(dlsym(x11, "XGetDefault"));
	const auto close = reinterpret_cast<int (*)(Display *)>(dlsym(x11, "XCloseDisplay"));
	float dpi = 0;
	if (Display *display = open(nullptr)) {
		// The text belongs to Xlib, so it is turned into a number before the display is closed.
		const char *value = get_default(display, "Xft", "dpi");
		dpi = value ? SDL_strtod(value, nullptr) : 0;
		close(display);
	}
	dlclose(x11);
	return dpi;
}

HRESULT GetDpiForMonitor(HMONITOR hmonitor, int dpiType, UINT *dpiX, UINT *dpiY) {
	// Comes before the static below, so that a call made too early does not settle the value for
	// the run.
	if (!SDL_WasInit(SDL_INIT_VIDEO)) {
		return E_INVALIDARG;
	}
	// Like on Windows it stays the same for the rest of the run.
	static const float desktop_dpi = read_desktop_dpi();
	float horizontal = desktop_dpi;
	float vertical = desktop_dpi;
	// A desktop setting counts for all screens; only without one is the screen itself asked, by
	// its handle less one.
	if (desktop_dpi <= 0 && SDL_GetDisplayDPI(int(intptr_t(hmonitor)) - 1, nullptr, &horizontal, &vertical) != 0) {
		return E_INVALIDARG;
	}
	*dpiX = UINT(horizontal + 0.5f);
	*dpiY = UINT(vertical + 0.5f);
	return 0;
}

HCURSOR LoadCursorA(HINSTANCE hInstance, const char *lpCursorName) {
	for (size_t i = 0; i < std::size(SYSTEM_CURSORS); ++i) {
		// The name is a number in the guise of a pointer and is never read as text.
		if (SYSTEM_CURSORS[i].id == int(intptr_t(lpCursorName))) {
			if (!system_cursors[i].cursor) {
				system_cursors[i].cursor = SDL_CreateSystemCursor(SYSTEM_CURSORS[i].cursor);
			}
			return &system_cursors[i];
		}
	}
	return nullptr;
}

void free_cursors() {
	for (HICON__ &icon : system_cursors) {
		// Emptying the slot lets `LoadCursorA` make the cursor anew, while handles given out
		// earlier keep pointing to it.
		SDL_FreeCursor(std::exchange(icon.cursor, nullptr));
	}
	current_cursor = nullptr;
}

HCURSOR SetCursor(HCURSOR hCursor) {
	set_pointer_hidden(!hCursor);
	if (hCursor && hCursor->cursor && !is_display_lost()) {
		SDL_SetCursor(hCursor->cursor);
	}
	// The handle is remembered even if nothing could be shown, and the previous one is returned so
	// that callers can restore it.
	return std::exchange(current_cursor, hCursor);
}

HBITMAP CreateBitmap(int nWidth, int nHeight, UINT nPlanes, UINT nBitCount, const void *lpBits) {
	HBITMAP bitmap = new HBITMAP__{ nWidth, nHeight, {} };
	if (nBitCount == 32 && lpBits) {
		const uint32_t *pixels = static_cast<const uint32_t *>(lpBits);
		// The copy lets the caller drop its buffer. Widening before the product keeps it from
		// overflowing an `int`.
		bitmap->pixels.assign(pixels, pixels + size_t(nWidth) * nHeight);
	}
	return bitmap;
}

BOOL DeleteObject(void *ho) {
	// Only bitmaps may come here. Null, which the region calls return, does no harm.
	delete static_cast<HBITMAP>(ho);
	return TRUE;
}

HICON CreateIconIndirect(const ICONINFO *piconinfo) {
	const HBITMAP bitmap = piconinfo->hbmColor;
	if (bitmap->pixels.empty()) {
		return nullptr;
	}
	// The surface borrows the bitmap's pixels and is freed before returning, so the caller may
	// delete the bitmap afterwards.
	SDL_Surface *surface = SDL_CreateRGBSurfaceWithFormatFrom(
			bitmap->pixels.data(), bitmap->width, bitmap->height, 32, bitmap->width * 4, SDL_PIXELFORMAT_ARGB8888);
	if (!surface) {
		return nullptr;
	}
	// The hot spot must lie on the picture. Off screen there are no cursors to see, but they have their handles.
	HICON icon = new HICON__;
	icon->cursor = SDL_CreateColorCursor(
			surface, std::min<int>(piconinfo->xHotspot, bitmap->width - 1), std::min<int>(piconinfo->yHotspot, bitmap->height - 1));
	SDL_FreeSurface(surface);
	return icon;
}

HICON CreateIconFromResource(const BYTE *presbits, DWORD dwResSize, BOOL fIcon, DWORD dwVer) {
	static constexpr BYTE PNG_MARK[] = { 0x89, 'P', 'N', 'G' };
	const bool is_png = dwResSize >= sizeof(PNG_MARK) && memcmp(presbits, PNG_MARK, sizeof(PNG_MARK)) == 0;
	SDL_Surface *surface = is_png ? load_png(presbits, dwResSize) : load_bitmap(presbits, dwResSize);
	if (!surface) {
		SetLastError(ERROR_INVALID_DATA);
		return nullptr;
	}
	// Only `surface` is set, which is what `WM_SETICON` needs; `SetCursor` shows no new picture
	// for such a handle.
	return new HICON__{ nullptr, surface };
}

BOOL DestroyIcon(HICON hIcon) {
	// Otherwise the next `SetCursor` would return a handle that has been deleted.
	if (current_cursor == hIcon) {
		current_cursor = nullptr;
	}
	SDL_FreeCursor(hIcon->cursor);
	SDL_FreeSurface(hIcon->surface);
	delete hIcon;
	return TRUE;
}

LRESULT DefWindowProcW(HWND hWnd, UINT Msg, WPARAM wParam, LPARAM lParam) {
	const NativeWindow *window = find_window(hWnd);
	if (window && Msg == WM_SETICON && lParam) {
		// Small and big icons are not told apart, so the one set last stays.
		SDL_SetWindowIcon(window->sdl, HICON(lParam)->surface);
	} else if (Msg == WM_ACTIVATE && LOWORD(wParam) != WA_INACTIVE) {
		SetFocus(hWnd);
	} else if (Msg == WM_CLOSE) {
		DestroyWindow(hWnd);
	}
	return 0;
}

// The handle is the address itself, which is why locking returns it unchanged and the flags don't
// matter.
HGLOBAL GlobalAlloc(UINT uFlags, size_t dwBytes) { return malloc(dwBytes); }

HGLOBAL GlobalFree(HGLOBAL hMem) {
	free(hMem);
	return nullptr;
}

void *GlobalLock(HGLOBAL hMem) { return hMem; }

BOOL GlobalUnlock(HGLOBAL hMem) { return TRUE; }

BOOL OpenClipboard(HWND hWndNewOwner) { return SDL_WasInit(SDL_INIT_VIDEO) && !is_display_lost(); }

BOOL CloseClipboard() {
	// Memory from `GetClipboardData` ends here, so callers copy the text before closing.
	GlobalFree(std::exchange(clipboard_data, nullptr));
	return TRUE;
}

BOOL EmptyClipboard() { return SDL_SetClipboardText("") == 0; }

BOOL IsClipboardFormatAvailable(UINT format) { return format == CF_UNICODETEXT && SDL_HasClipboardText(); }

HANDLE GetClipboardData(UINT uFormat) {
	char *text = SDL_GetClipboardText();
	std::u16string wide;
	for (const char16_t c : wide_text(text)) {
		// "a\nb" becomes "a\r\nb", while a line end that already has its '\r' stays as it is.
		if (c == '\n' && !wide.ends_with(u'\r')) {
			wide += u'\r';
		}
		wide += c;
	}
	SDL_free(text);
	GlobalFree(clipboard_data);
	// Includes the final zero: two characters take 6 bytes.
	const size_t size = (wide.size() + 1) * sizeof(char16_t);
	clipboard_data = GlobalAlloc(GMEM_MOVEABLE, size);
	memcpy(clipboard_data, wide.c_str(), size);
	return clipboard_data;
}

HANDLE SetClipboardData(UINT uFormat, HANDLE hMem) {
	// Other formats don't reach SDL, but their memory is taken over all the same, so the caller
	// must not free it.
	if (uFormat == CF_UNICODETEXT) {
		std::string text = native_text(static_cast<LPCWSTR>(hMem));
		std::erase(text, '\r');
		SDL_SetClipboardText(text.c_str());
	}
	// Other programs have their copy, and the other formats are made from it.
	GlobalFree(std::exchange(clipboard_data, hMem));
	return hMem;
}
