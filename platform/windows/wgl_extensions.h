// What the graphics driver offers for windows beyond OpenGL itself.
#pragma once

#include "platform/winapi/winapi.h"

class WglExtensions {
public:
	enum Extension : int {
		NV_PRESENT_VIDEO,
		NV_VIDEO_OUTPUT,
		NV_GPU_AFFINITY,
		NV_VIDEO_CAPTURE,
		NV_COPY_IMAGE,
		NV_MULTISAMPLE_COVERAGE,
		NV_DX_INTEROP,
		NV_DX_INTEROP2,
		EXTENSION_MAX,
	};

	// Where entry points come from.
	static inline PROC (*get_proc_address)(const char *p_name) = wglGetProcAddress;

	// Of WGL_NV_DX_interop: OpenGL draws into what belongs to Direct3D.
	HANDLE (*DXOpenDeviceNV)(void *dxDevice) = nullptr;
	BOOL (*DXCloseDeviceNV)(HANDLE hDevice) = nullptr;
	HANDLE (*DXRegisterObjectNV)(HANDLE hDevice, void *dxObject, UINT name, UINT type, UINT access) = nullptr;
	BOOL (*DXUnregisterObjectNV)(HANDLE hDevice, HANDLE hObject) = nullptr;
	BOOL (*DXLockObjectsNV)(HANDLE hDevice, int count, HANDLE *hObjects) = nullptr;
	BOOL (*DXUnlockObjectsNV)(HANDLE hDevice, int count, HANDLE *hObjects) = nullptr;

	// With a current context. False when the driver doesn't tell.
	bool load(HDC p_hdc);
	// 0 when the driver doesn't have it, else 1 more than how many of its entry points are missing.
	int get_flag(Extension p_extension) const { return flags[p_extension]; }

private:
	int flags[EXTENSION_MAX] = {};
};
