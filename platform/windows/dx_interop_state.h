// The pictures of both eyes in memory that OpenGL draws into and Direct3D 9 presents, as NVIDIA's driver for stereo screens wants them:
// side by side in one surface, with a row below that says so.
//
// All calls come from the thread that has the OpenGL context.
#pragma once

#include "drivers/gles_common/gl_name.h"
#include "platform/winapi/d3d9.h"
#include "platform/windows/wgl_extensions.h"

#include <memory>

class DXInteropState {
	// Holds what Direct3D gave.
	template <typename T>
	class ComPointer {
		T *object = nullptr;

	public:
		ComPointer() = default;
		~ComPointer() { release(); }
		ComPointer(const ComPointer &) = delete;
		ComPointer &operator=(const ComPointer &) = delete;

		void take(T *p_object) { object = p_object; }
		void release() {
			if (object) {
				std::exchange(object, nullptr)->Release();
			}
		}
		T **operator&() { return &object; }
		T *operator->() const { return object; }
		operator T *() const { return object; }
	};

	// An eye's picture: Direct3D's texture with its surface, and the same memory as OpenGL sees it.
	struct Eye {
		ComPointer<IDirect3DTexture9> color;
		ComPointer<IDirect3DSurface9> surface;
		HANDLE interop = nullptr;
		TextureName texture;
		FramebufferName fbo;
	};

	WglExtensions wgl;
	int width = 0;
	int height = 0;
	// Null where Direct3D needs no loading.
	HMODULE d3d9_module = nullptr;
	HMODULE nvapi_module = nullptr;
	ComPointer<IDirect3DDevice9> device;
	Eye left;
	Eye right;
	// Both eyes' depth and stencil.
	ComPointer<IDirect3DSurface9> depth_surface;
	HANDLE interop_depth = nullptr;
	TextureName depth_tex;
	ComPointer<IDirect3DSurface9> stereo_surface;
	ComPointer<IDirect3DSurface9> back_buffer;
	HANDLE interop_device = nullptr;
	void *stereo_handle = nullptr;
	bool ready = false;

	// Only 0 is a success; a library without the function has none.
	template <typename... Args>
	int _call_nvapi(const char *p_name, Args... p_args) const;
	bool _create_direct3d(ComPointer<IDirect3D9> &r_direct3d, bool p_is_vista);
	bool _activate_stereo();
	bool _create_surfaces(D3DFORMAT p_format);
	bool _write_signature();
	bool _register_object(void *p_object, GLuint p_name, const char *p_what, HANDLE &r_interop);
	bool _create_framebuffer(Eye &r_eye, const char *p_side);
	void _lock(HANDLE p_interop) { wgl.DXLockObjectsNV(interop_device, 1, &p_interop); }
	void _unlock(HANDLE p_interop) { wgl.DXUnlockObjectsNV(interop_device, 1, &p_interop); }

	// Both tell what went wrong, and leave the rest to `release`.
	bool create_device(HWND p_window, int p_width, int p_height, bool p_fullscreen);
	bool bind_gl_objects();

public:
	~DXInteropState() { release(); }

	bool ensure_ready(HWND p_window, int p_width, int p_height, bool p_fullscreen);
	bool is_ready() const { return ready; }
	void release();

	// 0 until it was ready.
	GLuint get_framebuffer(bool p_is_right) const { return (p_is_right ? right : left).fbo; }
	GLuint get_color_texture(bool p_is_right) const { return (p_is_right ? right : left).texture; }
	GLuint get_depth_texture() const { return depth_tex; }

	// In each frame, when it is ready.
	void begin_eye(bool p_is_right);
	void end_eyes();
	void present();
};
