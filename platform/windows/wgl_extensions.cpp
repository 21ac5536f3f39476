/*
 * Notes for each known extension whether the driver lists it and how many of its functions can't
 * be found. The table holds the names and functions; `load` walks the driver's text and fills the
 * flags by the table's index. After that it looks up the functions that work with Direct3D,
 * whatever the flags say.
 */
#include "platform/windows/wgl_extensions.h"

#include <cstring>
#include <string_view>

// Unused places in entry_points are null and aren't counted as missing. An extension without
// functions can only get the flag 0 or 1.
struct ExtensionRow {
	std::string_view name;
	const char *entry_points[8];
};

// In the order of the enumeration.
static constexpr ExtensionRow EXTENSIONS[] = {
	{ "WGL_NV_present_video", { "wglBindVideoDeviceNV", "wglEnumerateVideoDevicesNV", "wglQueryCurrentContextNV" } },
	{ "WGL_NV_video_output",
			{ "wglBindVideoImageNV", "wglGetVideoDeviceNV", "wglGetVideoInfoNV", "wglReleaseVideoDeviceNV", "wglReleaseVideoImageNV",
					"wglSendPbufferToVideoNV" } },
	{ "WGL_NV_gpu_affinity",
			{ "wglCreateAffinityDCNV", "wglDeleteDCNV", "wglEnumGpuDevicesNV", "wglEnumGpusFromAffinityDCNV", "wglEnumGpusNV" } },
	{ "WGL_NV_video_capture",
			{ "wglBindVideoCaptureDeviceNV", "wglEnumerateVideoCaptureDevicesNV", "wglLockVideoCaptureDeviceNV",
					"wglQueryVideoCaptureDeviceNV", "wglReleaseVideoCaptureDeviceNV" } },
	{ "WGL_NV_copy_image", { "wglCopyImageSubDataNV" } },
	{ "WGL_NV_multisample_coverage", {} },
	{ "WGL_NV_DX_interop",
			{ "wglDXCloseDeviceNV", "wglDXLockObjectsNV", "wglDXObjectAccessNV", "wglDXOpenDeviceNV", "wglDXRegisterObjectNV",
					"wglDXSetResourceShareHandleNV", "wglDXUnlockObjectsNV", "wglDXUnregisterObjectNV" } },
	{ "WGL_NV_DX_interop2", {} },
};
static_assert(std::size(EXTENSIONS) == WglExtensions::EXTENSION_MAX);

// Some drivers have other words for null.
static PROC find(const char *p_name) {
	const PROC address = WglExtensions::get_proc_address(p_name);
	const intptr_t number = reinterpret_cast<intptr_t>(address);
	return number >= -1 && number <= 3 ? nullptr : address;
}

template <typename Function>
static void find_function(Function &r_function, const char *p_name) {
	r_function = reinterpret_cast<Function>(find(p_name));
}

bool WglExtensions::load(HDC p_hdc) {
	static constexpr size_t MAX_NAME_LENGTH = 255;
	// Cleared first, so that a driver that doesn't answer leaves every extension at 0, even after
	// an earlier load that went well.
	std::fill(std::begin(flags), std::end(flags), 0);
	const char *(*get_extensions)(HDC) = nullptr;
	find_function(get_extensions, "wglGetExtensionsStringARB");
	const char *const text = get_extensions ? get_extensions(p_hdc) : nullptr;
	if (!text) {
		return false;
	}
	for (std::string_view names = text; !names.empty();) {
		const std::string_view name = names.substr(0, names.find(' '));
		if (name.size() > MAX_NAME_LENGTH) {
			break;
		}
		for (int i = 0; i < EXTENSION_MAX; ++i) {
			if (EXTENSIONS[i].name == name) {
				// Set, not added to, so a name that is listed twice counts once. With
				// WGL_NV_video_output listed and two of its six functions missing, the flag ends
				// at 1 + 2 = 3.
				flags[i] = 1;
				for (const char *entry_point : EXTENSIONS[i].entry_points) {
					flags[i] += entry_point && !find(entry_point);
				}
			}
		}
		// The last name has no space after it, hence the minimum. Two spaces in a row give an
		// empty name, which matches no row.
		names.remove_prefix(std::min(name.size() + 1, names.size()));
	}
	find_function(DXOpenDeviceNV, "wglDXOpenDeviceNV");
	find_function(DXCloseDeviceNV, "wglDXCloseDeviceNV");
	find_function(DXRegisterObjectNV, "wglDXRegisterObjectNV");
	find_function(DXUnregisterObjectNV, "wglDXUnregisterObjectNV");
	find_function(DXLockObjectsNV, "wglDXLockObjectsNV");
	find_function(DXUnlockObjectsNV, "wglDXUnlockObjectsNV");
	return true;
}
