// Plays Direct3D 9 and the driver of stereo screens. Each call has a name; the test says through `fail_at` which one fails, and how, and
// learns through `take_log` of copies and through `get_object_count` what is still there.
#include "platform/winapi/d3d9.h"

#include <cstring>
#include <string>
#include <utility>
#include <vector>

// Hands out objects that do little more than report: call decides by name whether a step succeeds,
// Counted keeps the number of living objects, and the methods that copy, present or unlock add to
// one log. A creation that fails gives a null pointer and leaves the count as it was, so whatever
// remains after a test was not released by the caller. All of this state is shared by the whole
// library and has no lock, so it is meant for one thread at a time.
static std::string failing_call;
static HRESULT failure = 0;
static int object_count = 0;
static std::string call_log;

// Compares the text and not the pointer. p_name must not be null, so a Texture needs its name
// before GetSurfaceLevel is called.
static HRESULT call(const char *p_name) { return failing_call == p_name ? failure : 0; }

template <typename Interface>
struct Counted : Interface {
	Counted() { ++object_count; }
	// There is one reference to each object, so the first Release deletes it.
	UINT Release() override {
		--object_count;
		delete this;
		return 0;
	}
	// Virtual, because Release deletes through this base and the members of the derived struct,
	// such as the pixels, have to go too.
	virtual ~Counted() = default;
};

struct Surface : Counted<IDirect3DSurface9> {
	const std::string name;
	// Declared before the pixels, whose size is worked out from it: members are initialized in
	// this order. At 4 bytes a pixel, 10 x 3 gives a pitch of 40 and 120 bytes.
	const size_t pitch;
	std::vector<uint8_t> pixels;

	Surface(const char *p_name, UINT p_width, UINT p_height) : name(p_name), pitch(p_width * 4), pixels(pitch * p_height) {}
	HRESULT LockRect(D3DLOCKED_RECT *pLockedRect, const RECT *, DWORD) override {
		*pLockedRect = { int(pitch), pixels.data() };
		return call("lock");
	}
	// Logs the start of the last row, the first 4 bytes as text and the next four numbers after
	// it. That takes 20 bytes, so the surface has to be at least 5 pixels wide.
	HRESULT UnlockRect() override {
		uint32_t row[5];
		memcpy(row, pixels.data() + pixels.size() - pitch, sizeof(row));
		call_log += std::string(reinterpret_cast<const char *>(row), 4);
		for (const int i : { 1, 2, 3, 4 }) {
			call_log += " " + std::to_string(row[i]);
		}
		return call("unlock");
	}
};

struct Texture : Counted<IDirect3DTexture9> {
	const char *name = nullptr;

	// The surface inherits the texture's name, by which StretchRect logs it. It is counted by
	// itself and needs its own Release.
	HRESULT GetSurfaceLevel(UINT, IDirect3DSurface9 **ppSurfaceLevel) override {
		const HRESULT result = call(name);
		*ppSurfaceLevel = result ? nullptr : new Surface(name, 1, 1);
		return result;
	}
};

struct Device : Counted<IDirect3DDevice9> {
	// Even numbers are left and odd ones right, so the caller has to create the left texture
	// first. A new device starts with left again.
	int texture_count = 0;

	HRESULT Present(const RECT *, const RECT *, HWND, const void *) override {
		call_log += " present";
		return 0;
	}
	// The object is built before it is known whether the call fails. In that case it is released
	// here, which brings the count back.
	template <typename Interface, typename Object>
	static HRESULT give(const char *p_name, Interface **r_object, Object *p_object) {
		const HRESULT result = call(p_name);
		*r_object = result ? nullptr : p_object;
		if (result) {
			p_object->Release();
		}
		return result;
	}
	HRESULT GetBackBuffer(UINT, UINT, D3DBACKBUFFER_TYPE, IDirect3DSurface9 **ppBackBuffer) override {
		return give("back buffer", ppBackBuffer, new Surface("screen", 1, 1));
	}
	HRESULT CreateTexture(UINT, UINT, UINT, DWORD, D3DFORMAT, D3DPOOL, IDirect3DTexture9 **ppTexture, HANDLE *) override {
		Texture *texture = new Texture;
		const bool is_left = texture_count++ % 2 == 0;
		texture->name = is_left ? "left" : "right";
		return give(is_left ? "left texture" : "right texture", ppTexture, texture);
	}
	HRESULT CreateRenderTarget(
			UINT Width, UINT Height, D3DFORMAT, D3DMULTISAMPLE_TYPE, DWORD, BOOL, IDirect3DSurface9 **ppSurface, HANDLE *) override {
		return give("stereo surface", ppSurface, new Surface("both", Width, Height));
	}
	HRESULT CreateDepthStencilSurface(
			UINT, UINT, D3DFORMAT, D3DMULTISAMPLE_TYPE, DWORD, BOOL, IDirect3DSurface9 **ppSurface, HANDLE *) override {
		return give("depth surface", ppSurface, new Surface("depth", 1, 1));
	}
	// Copies no pixels and only logs the names, with the left and right edge if there is a target
	// rectangle: " left>both@0-10". Both pointers must be a Surface from here.
	HRESULT StretchRect(IDirect3DSurface9 *pSourceSurface, const RECT *, IDirect3DSurface9 *pDestSurface, const RECT *pDestRect,
			D3DTEXTUREFILTERTYPE) override {
		call_log += " " + static_cast<Surface *>(pSourceSurface)->name + ">" + static_cast<Surface *>(pDestSurface)->name;
		if (pDestRect) {
			call_log += "@" + std::to_string(pDestRect->left) + "-" + std::to_string(pDestRect->right);
		}
		return 0;
	}
};

struct Direct3D : Counted<IDirect3D9Ex> {
	HRESULT GetAdapterDisplayMode(UINT, D3DDISPLAYMODE *pMode) override {
		*pMode = { 0, 0, 0, D3DFORMAT(22) };
		return call("display mode");
	}
	HRESULT CheckDeviceFormat(UINT, D3DDEVTYPE, D3DFORMAT, DWORD, D3DRESOURCETYPE, D3DFORMAT) override { return call("format"); }
	HRESULT GetDeviceCaps(UINT, D3DDEVTYPE, D3DCAPS9 *pCaps) override {
		// "vertices" is no failing call but a missing ability: the value becomes 0 while
		// GetDeviceCaps still succeeds.
		pCaps->VertexProcessingCaps = failing_call != "vertices";
		return call("capabilities");
	}
	HRESULT CreateDevice(UINT, D3DDEVTYPE, HWND, DWORD, D3DPRESENT_PARAMETERS *, IDirect3DDevice9 **ppDevice) override {
		return Device::give("device", ppDevice, new Device);
	}
};

extern "C" {

// The name is copied, and it holds until the next call of fail_at.
void fail_at(const char *p_call, HRESULT p_failure) {
	failing_call = p_call;
	failure = p_failure;
}

int get_object_count() { return object_count; }

const char *take_log() {
	// Keeps the text alive after the return; the pointer is good until the next take_log, which
	// also starts from an emptied log.
	static std::string taken;
	taken = std::exchange(call_log, std::string());
	return taken.c_str();
}

HRESULT Direct3DCreate9Ex(UINT, IDirect3D9Ex **ppD3D) {
	const HRESULT result = call("direct3d");
	*ppD3D = result ? nullptr : new Direct3D;
	return result;
}

int NvAPI_Initialize() { return call("initialize"); }
// Any profile but 1 is refused, whatever fail_at says.
int NvAPI_Stereo_CreateConfigurationProfileRegistryKey(int p_profile) { return p_profile == 1 ? call("profile") : -1; }
int NvAPI_Stereo_Enable() { return call("enable"); }
int NvAPI_Stereo_CreateHandleFromIUnknown(void *, void **r_handle) {
	const int result = call("handle");
	// A handle counts like an object, so one that is never destroyed shows in get_object_count.
	// Its address only has to be something other than null.
	object_count += result == 0;
	*r_handle = result ? nullptr : &object_count;
	return result;
}
int NvAPI_Stereo_Activate(void *) { return call("activate"); }
int NvAPI_Stereo_DestroyHandle(void *) {
	--object_count;
	return 0;
}
}
