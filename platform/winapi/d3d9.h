// What Direct3D 9, "d3d9.dll", and the driver of NVIDIA's stereo screens, "nvapi64.dll", are called with. See winapi.h; the libraries are
// the system's.
#pragma once

#include "platform/winapi/winapi.h"

// Declares enough of Direct3D 9 to call the library through function pointers and abstract
// interfaces. Either creation function yields the root interface, which reports the display mode
// and capabilities and makes the device. The device then makes textures and surfaces, copies
// between them and presents. Every interface method but `Release` answers with an `HRESULT` for
// the caller to check.
constexpr UINT D3D_SDK_VERSION = 32;
constexpr UINT D3DADAPTER_DEFAULT = 0;
// The casts make these codes negative, because the top bit is set and `HRESULT` is a signed 32-bit
// number: 0x8876086C becomes -2005530516. A failure is thus a value below 0.
constexpr HRESULT D3DERR_OUTOFVIDEOMEMORY = HRESULT(0x8876017C);
constexpr HRESULT D3DERR_DEVICELOST = HRESULT(0x88760868);
constexpr HRESULT D3DERR_NOTAVAILABLE = HRESULT(0x8876086A);
constexpr HRESULT D3DERR_INVALIDCALL = HRESULT(0x8876086C);

// Bits for `BehaviorFlags` of `CreateDevice`, joined with |. A pure device also needs hardware
// vertex processing: 0x10 | 0x40 gives 0x50.
constexpr DWORD D3DCREATE_FPU_PRESERVE = 0x2;
constexpr DWORD D3DCREATE_PUREDEVICE = 0x10;
constexpr DWORD D3DCREATE_HARDWARE_VERTEXPROCESSING = 0x40;
constexpr DWORD D3DUSAGE_DEPTHSTENCIL = 0x2;
constexpr DWORD D3DPRESENTFLAG_DISCARD_DEPTHSTENCIL = 0x2;
constexpr UINT D3DPRESENT_INTERVAL_IMMEDIATE = 0x80000000;

enum D3DFORMAT : DWORD { D3DFMT_UNKNOWN = 0, D3DFMT_D24S8 = 75 };
enum D3DDEVTYPE : DWORD { D3DDEVTYPE_HAL = 1 };
enum D3DRESOURCETYPE : DWORD { D3DRTYPE_SURFACE = 1 };
enum D3DMULTISAMPLE_TYPE : DWORD { D3DMULTISAMPLE_NONE = 0 };
enum D3DSWAPEFFECT : DWORD { D3DSWAPEFFECT_DISCARD = 1 };
enum D3DBACKBUFFER_TYPE : DWORD { D3DBACKBUFFER_TYPE_MONO = 0 };
enum D3DPOOL : DWORD { D3DPOOL_DEFAULT = 0 };
enum D3DTEXTUREFILTERTYPE : DWORD { D3DTEXF_POINT = 1 };

struct D3DDISPLAYMODE {
	UINT Width;
	UINT Height;
	UINT RefreshRate;
	D3DFORMAT Format;
};

struct D3DCAPS9 {
	DWORD VertexProcessingCaps;
};

struct D3DLOCKED_RECT {
	// Bytes from one row to the next, which can be more than the width needs. Row `y` begins `y` *
	// `Pitch` bytes after `pBits`, a pointer that holds only until `UnlockRect`.
	int Pitch;
	void *pBits;
};

// The library reads the fields by offset, so their order and sizes must stay. With 8-byte
// pointers, seven 4-byte fields and 4 bytes of padding put `hDeviceWindow` at 32, and the whole
// takes 64 bytes.
struct D3DPRESENT_PARAMETERS {
	UINT BackBufferWidth;
	UINT BackBufferHeight;
	D3DFORMAT BackBufferFormat;
	UINT BackBufferCount;
	D3DMULTISAMPLE_TYPE MultiSampleType;
	DWORD MultiSampleQuality;
	D3DSWAPEFFECT SwapEffect;
	HWND hDeviceWindow;
	BOOL Windowed;
	BOOL EnableAutoDepthStencil;
	D3DFORMAT AutoDepthStencilFormat;
	DWORD Flags;
	UINT FullScreen_RefreshRateInHz;
	UINT PresentationInterval;
};

struct IDirect3DSurface9 {
	virtual UINT Release() = 0;
	virtual HRESULT LockRect(D3DLOCKED_RECT *pLockedRect, const RECT *pRect, DWORD Flags) = 0;
	virtual HRESULT UnlockRect() = 0;
};

struct IDirect3DTexture9 {
	virtual UINT Release() = 0;
	// The surface comes with a reference of its own, so it needs a `Release` besides that of the
	// texture.
	virtual HRESULT GetSurfaceLevel(UINT Level, IDirect3DSurface9 **ppSurfaceLevel) = 0;
};

struct IDirect3DDevice9 {
	virtual UINT Release() = 0;
	virtual HRESULT Present(const RECT *pSourceRect, const RECT *pDestRect, HWND hDestWindowOverride, const void *pDirtyRegion) = 0;
	virtual HRESULT GetBackBuffer(UINT iSwapChain, UINT iBackBuffer, D3DBACKBUFFER_TYPE Type, IDirect3DSurface9 **ppBackBuffer) = 0;
	virtual HRESULT CreateTexture(UINT Width, UINT Height, UINT Levels, DWORD Usage, D3DFORMAT Format, D3DPOOL Pool,
			IDirect3DTexture9 **ppTexture, HANDLE *pSharedHandle) = 0;
	virtual HRESULT CreateRenderTarget(UINT Width, UINT Height, D3DFORMAT Format, D3DMULTISAMPLE_TYPE MultiSample, DWORD MultisampleQuality,
			BOOL Lockable, IDirect3DSurface9 **ppSurface, HANDLE *pSharedHandle) = 0;
	virtual HRESULT CreateDepthStencilSurface(UINT Width, UINT Height, D3DFORMAT Format, D3DMULTISAMPLE_TYPE MultiSample,
			DWORD MultisampleQuality, BOOL Discard, IDirect3DSurface9 **ppSurface, HANDLE *pSharedHandle) = 0;
	virtual HRESULT StretchRect(IDirect3DSurface9 *pSourceSurface, const RECT *pSourceRect, IDirect3DSurface9 *pDestSurface,
			const RECT *pDestRect, D3DTEXTUREFILTERTYPE Filter) = 0;
};

struct IDirect3D9 {
	virtual UINT Release() = 0;
	virtual HRESULT GetAdapterDisplayMode(UINT Adapter, D3DDISPLAYMODE *pMode) = 0;
	virtual HRESULT CheckDeviceFormat(
			UINT Adapter, D3DDEVTYPE DeviceType, D3DFORMAT AdapterFormat, DWORD Usage, D3DRESOURCETYPE RType, D3DFORMAT CheckFormat) = 0;
	virtual HRESULT GetDeviceCaps(UINT Adapter, D3DDEVTYPE DeviceType, D3DCAPS9 *pCaps) = 0;
	virtual HRESULT CreateDevice(UINT Adapter, D3DDEVTYPE DeviceType, HWND hFocusWindow, DWORD BehaviorFlags,
			D3DPRESENT_PARAMETERS *pPresentationParameters, IDirect3DDevice9 **ppReturnedDeviceInterface) = 0;
};

// Is all that the older one is.
struct IDirect3D9Ex : IDirect3D9 {};

using Direct3DCreate9_t = IDirect3D9 *(*)(UINT SDKVersion);
using Direct3DCreate9Ex_t = HRESULT (*)(UINT SDKVersion, IDirect3D9Ex **ppD3D);
