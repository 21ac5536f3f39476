// Mouse cursors and window icons.
#include "core/files/file_access.h"
#include "core/image/image.h"
#include "core/math/truncation.h"
#include "platform/windows/cursor_source.h"
#include "platform/windows/os_windows.h"

#include <utility>

// By shape.
static constexpr int SYSTEM_CURSORS[OS::CURSOR_MAX] = { IDC_ARROW, IDC_IBEAM, IDC_HAND, IDC_CROSS, IDC_WAIT, IDC_APPSTARTING, IDC_ARROW,
	IDC_ARROW, IDC_NO, IDC_SIZENS, IDC_SIZEWE, IDC_SIZENESW, IDC_SIZENWSE, IDC_SIZEALL, IDC_SIZENS, IDC_SIZEWE, IDC_HELP };

// The shape is recorded even when it can't be shown: without a window, or in a mouse mode other
// than visible and confined, SetCursor isn't called. An unchanged shape returns early, so a new
// picture for the current shape has to go through _reapply_cursor_shape instead.
void OS_Windows::set_cursor_shape(CursorShape p_shape) {
	FAIL_INDEX(p_shape, CURSOR_MAX);
	if (cursor_shape == p_shape) {
		return;
	}
	cursor_shape = p_shape;
	if (main_window.hwnd && (mouse_mode == MOUSE_MODE_VISIBLE || mouse_mode == MOUSE_MODE_CONFINED)) {
		// A custom cursor goes before the system's. The table holds resource numbers, which
		// LoadCursorA takes in place of a name pointer; the null module picks the system's own
		// cursors.
		const HCURSOR custom = custom_cursors[p_shape];
		SetCursor(custom ? custom : LoadCursorA(nullptr, reinterpret_cast<const char *>(intptr_t(SYSTEM_CURSORS[p_shape]))));
	}
}

namespace {

// Without an image it stands for a resource that can't serve as a cursor, which
// set_custom_mouse_cursor turns down.
struct CursorPicture {
	Ref<Image> image;
	// What of it is the cursor.
	Rect2 region;
};

Ref<Image> get_image(Object *p_texture) { return p_texture ? Ref<Image>(p_texture->call("get_data")) : Ref<Image>(); }

// Textures are known by what scripts know of them.
CursorPicture get_cursor_picture(const Ref<Resource> &p_texture) {
	if (!p_texture->is_class("Texture")) {
		return {};
	}
	// A texture that gives its own image is used whole. An AtlasTexture comes this far only if it
	// gave none, and then its region is cut from the atlas's image.
	if (const Ref<Image> image = get_image(p_texture.ptr()); image.is_valid()) {
		return { image, Rect2(0, 0, image->get_width(), image->get_height()) };
	}
	if (p_texture->is_class("AtlasTexture")) {
		return { get_image(p_texture->get("atlas")), p_texture->get("region") };
	}
	return {};
}

} // namespace

// A null cursor brings back the system's shape. Otherwise the picture is copied pixel by pixel
// into a bitmap, made into a cursor and stored by shape, with its source in custom_cursor_cache so
// that the same request needn't build it again.
void OS_Windows::set_custom_mouse_cursor(const RefPtr &p_cursor, CursorShape p_shape, const Vector2 &p_hotspot) {
	FAIL_INDEX(p_shape, CURSOR_MAX);
	const Ref<Resource> resource(p_cursor);
	if (resource.is_null()) {
		// The handle leaves the table first, then the screen, and is destroyed last, since a
		// cursor must not be destroyed while it is in use.
		const HCURSOR old_cursor = std::exchange(custom_cursors[p_shape], nullptr);
		_reapply_cursor_shape();
		if (old_cursor) {
			DestroyIcon(old_cursor);
		}
		custom_cursor_cache.erase(p_shape);
		return;
	}
	if (const auto *cached = custom_cursor_cache.find(p_shape)) {
		if (cached->get()->matches(resource, p_hotspot)) {
			set_cursor_shape(p_shape);
			return;
		}
		// The entry goes before the checks below. If one of them fails, the old cursor stays in
		// custom_cursors, but the next call can't take it for a match and tries to build again.
		custom_cursor_cache.erase(p_shape);
	}

	// Before the picture is read, so that no change is missed.
	const Ref<CursorSource> source(memnew(CursorSource(resource, p_hotspot)));
	const CursorPicture picture = get_cursor_picture(resource);
	// Whole pixels only: a region of 32.7 by 20.5 makes a cursor of 32 by 20, and one narrower
	// than a pixel is refused below.
	const Vector2 size = picture.region.size.floor();
	FAIL_IF(picture.image.is_null() || size.width < 1 || size.height < 1);
	FAIL_IF(p_hotspot.x < 0 || p_hotspot.y < 0);
	FAIL_IF(size.width > 256 || size.height > 256);
	FAIL_IF(p_hotspot.x > size.width || p_hotspot.y > size.height);
	// Without a window nothing is made or cached, so the same call builds the cursor once there is
	// one.
	if (!main_window.hwnd) {
		return;
	}

	Ref<Image> image = picture.image;
	// Decompression changes an image in place, so it is done to a duplicate and the texture's
	// image stays as it was.
	if (image->is_compressed()) {
		image = image->duplicate();
		FAIL_IF(image->decompress() != OK);
	}
	// Past the edge of an atlas its last row and column go on.
	const int last_column = image->get_width() - 1;
	const int last_row = image->get_height() - 1;
	Vector<uint32_t> pixels;
	pixels.resize(int(size.width) * int(size.height));
	uint32_t *pixel = pixels.ptrw();
	image->lock();
	for (int y = 0; y < int(size.height); ++y) {
		for (int x = 0; x < int(size.width); ++x) {
			// In an atlas 64 wide, a region that starts at 48 and is 32 wide reaches column 68 at
			// x = 20, and reads column 63 instead.
			const int column = CLAMP(int(picture.region.position.x) + x, 0, last_column);
			const int row = CLAMP(int(picture.region.position.y) + y, 0, last_row);
			*pixel++ = image->get_pixel(column, row).to_argb32();
		}
	}
	image->unlock();

	ICONINFO info = {};
	info.fIcon = FALSE;
	info.xHotspot = DWORD(truncate_to_int(p_hotspot.x));
	info.yHotspot = DWORD(truncate_to_int(p_hotspot.y));
	info.hbmMask = CreateBitmap(size.width, size.height, 1, 1, nullptr);
	info.hbmColor = CreateBitmap(size.width, size.height, 1, 32, pixels.ptr());
	// CreateIconIndirect copies both bitmaps, so they are deleted here whether or not it
	// succeeded. The old cursor is held back until the new one is on screen.
	const HCURSOR old_cursor = std::exchange(custom_cursors[p_shape], CreateIconIndirect(&info));
	DeleteObject(info.hbmMask);
	DeleteObject(info.hbmColor);
	custom_cursor_cache[p_shape] = source;
	// Other shapes aren't showing, so theirs waits in the table until set_cursor_shape asks for
	// it.
	if (p_shape == cursor_shape) {
		_reapply_cursor_shape();
	}
	if (old_cursor) {
		DestroyIcon(old_cursor);
	}
}

// The window keeps a copy.
static void give_icon(HWND p_hwnd, HICON p_icon, bool p_is_small, bool p_is_big) {
	if (p_is_small) {
		SendMessageW(p_hwnd, WM_SETICON, ICON_SMALL, LPARAM(p_icon));
	}
	if (p_is_big) {
		SendMessageW(p_hwnd, WM_SETICON, ICON_BIG, LPARAM(p_icon));
	}
	DestroyIcon(p_icon);
}

static constexpr DWORD ICON_VERSION = 0x00030000;

// From an image of RGBA8, by way of a bitmap without its file header: twice as high as it is, its rows from the bottom, blue first.
static HICON make_icon(const Ref<Image> &p_image) {
	static constexpr int HEADER_SIZE = 40;
	const int width = p_image->get_width();
	const int height = p_image->get_height();
	// The fourth number packs two 16-bit fields: 1 plane in the low half, 32 bits per pixel in the
	// high half, 0x00200001 together. The four fields not given are zero. A 16 by 16 icon takes 40
	// + 16 * 16 * 4 = 1064 bytes.
	const uint32_t header[HEADER_SIZE / 4] = { HEADER_SIZE, uint32_t(width), uint32_t(height * 2), 1 | 32 << 16, 0,
		uint32_t(width * height * 4) };
	Vector<uint8_t> resource;
	resource.resize(HEADER_SIZE + width * height * 4);
	uint8_t *target = resource.ptrw();
	memcpy(target, header, HEADER_SIZE);
	target += HEADER_SIZE;
	const PoolVector<uint8_t> pixels = p_image->get_data();
	const PoolVector<uint8_t>::Read read = pixels.read();
	for (int y = height - 1; y >= 0; --y) {
		const uint8_t *source = read.ptr() + y * width * 4;
		for (int x = 0; x < width; ++x, source += 4, target += 4) {
			target[0] = source[2];
			target[1] = source[1];
			target[2] = source[0];
			target[3] = source[3];
		}
	}
	return CreateIconFromResource(resource.ptr(), resource.size(), TRUE, ICON_VERSION);
}

// A null p_window means the main window. The work is done on a duplicate, so the caller's image
// keeps its format.
void OS_Windows::set_icon(const Ref<Image> &p_icon, const RID &p_window) {
	FAIL_IF(!p_icon.is_valid());
	const HVKWindowInfo *window = p_window.is_null() ? &main_window : windows.getornull(p_window);
	if (!window || !window->hwnd) {
		return;
	}
	Ref<Image> image = p_icon->duplicate();
	if (image->is_compressed()) {
		image->decompress();
	}
	FAIL_IF(image->is_compressed(), "The icon's image can't be decompressed.");
	image->convert(Image::FORMAT_RGBA8);
	// make_icon reads four bytes per pixel, so an image that convert left in another format must
	// not reach it.
	if (image->get_format() != Image::FORMAT_RGBA8) {
		return;
	}
	// Only the main window's icon is remembered, as the caller gave it, and only that window gets
	// the big icon as well as the small one.
	if (window == &main_window) {
		icon = p_icon;
	}
	if (const HICON handle = make_icon(image)) {
		give_icon(window->hwnd, handle, true, window == &main_window);
	}
}

namespace {

struct IconEntry {
	int width = 0;
	int colors = 0;
	uint32_t size = 0;
	uint32_t offset = 0;
};

// Null when there is no such picture in the file.
HICON load_icon(FileAccess *p_file, const IconEntry &p_entry) {
	const uint64_t length = p_file->get_len();
	// The offset is checked first so that the subtraction can't wrap. In a file of 1000 bytes, a
	// picture of 200 at offset 900 fails because 200 > 100. The error code is set for the message
	// that set_native_icon prints.
	if (p_entry.size == 0 || p_entry.offset > length || p_entry.size > length - p_entry.offset) {
		SetLastError(ERROR_INVALID_DATA);
		return nullptr;
	}
	Vector<uint8_t> data;
	data.resize(p_entry.size);
	p_file->seek(p_entry.offset);
	p_file->get_buffer(data.ptrw(), p_entry.size);
	return CreateIconFromResource(data.ptr(), p_entry.size, TRUE, ICON_VERSION);
}

} // namespace

// Reads the file's directory, picks one entry for each of the two sizes, and only then loads their
// pictures by offset.
void OS_Windows::set_native_icon(const String &p_filename) {
	FileAccessRef file = FileAccess::open(p_filename, FileAccess::READ);
	FAIL_IF(!file, "Cannot open file with icon '" + p_filename + "'.");
	file->get_16();
	const int type = file->get_16();
	FAIL_IF(type != 1, "Invalid icon file format!");
	const int count = file->get_16();

	// The most colours win, then the later one; of the big ones the widest.
	IconEntry small;
	IconEntry big;
	big.width = 16;
	for (int i = 0; i < count; ++i) {
		IconEntry entry;
		entry.width = file->get_8();
		// One byte can't hold 256, so the format writes it as 0. A colour count of 0 likewise
		// means more than a byte can say, and 32768 ranks it above any count that is given.
		entry.width = entry.width ? entry.width : 256;
		file->get_8();
		entry.colors = file->get_8();
		entry.colors = entry.colors ? entry.colors : 32768;
		file->get_8();
		file->get_32();
		entry.size = file->get_32();
		entry.offset = file->get_32();
		// An entry cut off by the end of the file is dropped; those read before it still count.
		if (file->eof_reached()) {
			break;
		}
		if (entry.width == 16 && entry.colors >= small.colors) {
			small = entry;
		}
		// Neither width nor colours may go down. After 32 wide with 32768 colours, 48 wide with 16
		// is passed over, while 48 wide with 32768 is taken. Entries narrower than 16 don't
		// qualify.
		if (entry.width >= big.width && entry.colors >= big.colors) {
			big = entry;
		}
	}
	FAIL_IF(big.colors == 0, "No valid icons found!");
	if (small.colors == 0) {
		PRINT_WARNING(vformat("No small icon found, reusing %dx%d @%d icon!", big.width, big.width, big.colors));
		small = big;
	}
	if (!main_window.hwnd) {
		return;
	}

	const HICON icon_big = load_icon(file.ptr(), big);
	FAIL_IF(!icon_big, vformat("Could not create %dx%d @%d icon, error: %d.", big.width, big.width, big.colors, int(GetLastError())));
	give_icon(main_window.hwnd, icon_big, false, true);
	// Loaded anew even when small is a copy of big, because give_icon has destroyed the first
	// handle. If this fails, the big icon is already in place and stays.
	const HICON icon_small = load_icon(file.ptr(), small);
	FAIL_IF(!icon_small, vformat("Could not create 16x16 @%d icon, error: %d.", small.colors, int(GetLastError())));
	give_icon(main_window.hwnd, icon_small, true, false);
}
