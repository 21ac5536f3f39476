/*
 * Lets OpenGL draw a picture for each eye and shows both through Direct3D 9. A first successful
 * ensure_ready builds it all: create_device makes the device, the surfaces and the stereo handle,
 * then bind_gl_objects registers the surfaces with the interop extension and wraps them in
 * framebuffers. In each frame begin_eye locks what one eye draws into, end_eyes hands everything
 * back, and present copies the pictures, since the two interfaces must not use a shared object at
 * the same time. A failing step prints its reason and returns false, and release frees what was
 * made until then.
 */
#include "platform/windows/dx_interop_state.h"

#include "core/text/print_string.h"

// The result is false in every case, so a caller can write return fail(...) or chain it behind a
// condition with ||.
static bool fail(const String &p_text) {
	print_line("Ferro say: " + p_text);
	return false;
}

// Why OpenGL gets no share in the device, or in one of its surfaces.
static String get_device_error() {
	const DWORD error = GetLastError();
	// A failed opening adds nothing to the caller's message; a code without a text of its own,
	// such as 5, makes it end in ": unknown error 5".
	switch (error) {
		case ERROR_NOT_SUPPORTED: return ": device not supported";
		case ERROR_OPEN_FAILED: return "";
		default: return ": unknown error " + itos(error);
	}
}

static String get_surface_error() {
	const DWORD error = GetLastError();
	switch (error) {
		case ERROR_INVALID_HANDLE: return ": invalid handle";
		case ERROR_INVALID_DATA: return ": invalid data";
		case ERROR_OPEN_FAILED: return "";
		default: return ": unknown error " + itos(error);
	}
}

template <typename... Args>
int DXInteropState::_call_nvapi(const char *p_name, Args... p_args) const {
	using Function = int (*)(Args...);
	// The function's type is put together from the arguments of the call, so these must have
	// exactly the types that the library expects; nothing checks them.
	const Function function = nvapi_module ? reinterpret_cast<Function>(GetProcAddress(nvapi_module, p_name)) : nullptr;
	return function ? function(p_args...) : -1;
}

bool DXInteropState::ensure_ready(HWND p_window, int p_width, int p_height, bool p_fullscreen) {
	// Once it is ready, the window, size and mode passed in are ignored until release has been
	// called. A failed try is undone, so the next call starts over.
	if (!ready) {
		// Somebody may be drawing already.
		GLint previous_fbo = 0;
		gl::GetIntegerv(GL_FRAMEBUFFER_BINDING, &previous_fbo);
		ready = create_device(p_window, p_width, p_height, p_fullscreen) && bind_gl_objects();
		// _create_framebuffer leaves its own framebuffer bound, so the caller's is put back
		// whether or not the setup worked.
		gl::BindFramebuffer(GL_FRAMEBUFFER, previous_fbo);
		if (!ready) {
			release();
		}
	}
	return ready;
}

// With the driver model of Vista and later it takes the newer interface, which has its own way to be made.
bool DXInteropState::_create_direct3d(ComPointer<IDirect3D9> &r_direct3d, bool p_is_vista) {
	// Stays loaded when a later step fails; release frees it after the objects that run its code.
	d3d9_module = LoadLibraryW(u"d3d9.dll");
	if (!d3d9_module) {
		return fail("Failed to link to d3d9.dll");
	}
	if (!p_is_vista) {
		const auto create = reinterpret_cast<Direct3DCreate9_t>(GetProcAddress(d3d9_module, "Direct3DCreate9"));
		r_direct3d.take(create ? create(D3D_SDK_VERSION) : nullptr);
		return r_direct3d || fail("Failed to activate Direct3D 9 (no WDDM)");
	}
	const auto create = reinterpret_cast<Direct3DCreate9Ex_t>(GetProcAddress(d3d9_module, "Direct3DCreate9Ex"));
	if (!create) {
		return fail("Failed to link to Direct3D 9Ex (WDDM)");
	}
	IDirect3D9Ex *direct3d_ex = nullptr;
	if (create(D3D_SDK_VERSION, &direct3d_ex) != 0) {
		return fail("Failed to activate Direct3D 9Ex (WDDM)");
	}
	// The newer interface derives from the older one, so create_device goes on the same way with
	// either.
	r_direct3d.take(direct3d_ex);
	return true;
}

bool DXInteropState::_activate_stereo() {
	static constexpr int DEFAULT_REGISTRY_PROFILE = 1;
	// A process can load only libraries of its own word size, so 8-byte pointers take nvapi64.dll.
	nvapi_module = LoadLibraryW(sizeof(void *) == 8 ? u"nvapi64.dll" : u"nvapi.dll");
	if (_call_nvapi("NvAPI_Initialize") != 0) {
		return fail("Failed to initialize NV API");
	}
	if (_call_nvapi("NvAPI_Stereo_CreateConfigurationProfileRegistryKey", DEFAULT_REGISTRY_PROFILE) != 0) {
		return fail("Failed to register stereo profile");
	}
	return _call_nvapi("NvAPI_Stereo_Enable") == 0 || fail("Could not enable NV stereo");
}

bool DXInteropState::create_device(HWND p_window, int p_width, int p_height, bool p_fullscreen) {
	RECT rect;
	if (!GetClientRect(p_window, &rect)) {
		fail("Could not get window size");
	}
	width = p_width;
	height = p_height;
	// Needed just to look up the extension functions, and given back before the result is
	// examined, so that the early return can't leak it.
	const HDC hdc = GetDC(p_window);
	const bool has_extensions = wgl.load(hdc);
	ReleaseDC(p_window, hdc);
	if (!has_extensions) {
		return fail("Failed to link to WGL API");
	}
	if (wgl.get_flag(WglExtensions::NV_DX_INTEROP) != 1) {
		return fail("WGL NV_DX_interop extension not supported on this platform");
	}
	OSVERSIONINFOA version = { sizeof(OSVERSIONINFOA), 0, 0, 0, 0, "" };
	if (!GetVersionExA(&version)) {
		return fail("Could not get Windows version");
	}
	const bool is_vista = version.dwMajorVersion == 6;
	// Let go at the end of this function on every path; the device keeps a reference of its own to
	// the Direct3D object.
	ComPointer<IDirect3D9> direct3d;
	if (!_create_direct3d(direct3d, is_vista)) {
		return false;
	}
	// The desktop's format is used for the back buffer, both eyes' textures and the stereo
	// surface, so copies between them need no conversion.
	D3DDISPLAYMODE mode = {};
	if (direct3d->GetAdapterDisplayMode(D3DADAPTER_DEFAULT, &mode) != 0) {
		return fail("Failed to retrieve adapter display mode");
	}
	// Both the device's automatic depth buffer and the depth surface that the eyes share have this
	// format.
	if (direct3d->CheckDeviceFormat(
				D3DADAPTER_DEFAULT, D3DDEVTYPE_HAL, mode.Format, D3DUSAGE_DEPTHSTENCIL, D3DRTYPE_SURFACE, D3DFMT_D24S8) != 0) {
		return fail("Our required formats are not supported");
	}
	D3DCAPS9 caps = {};
	if (direct3d->GetDeviceCaps(D3DADAPTER_DEFAULT, D3DDEVTYPE_HAL, &caps) != 0) {
		return fail("Failed to retrieve device capabilities");
	}
	// The device is asked for with hardware vertex processing, which such an adapter can't give.
	if (caps.VertexProcessingCaps == 0) {
		return fail("Hardware vertex processing is not supported");
	}
	if (!_activate_stereo()) {
		return false;
	}

	D3DPRESENT_PARAMETERS parameters = {};
	// The back buffer has the size of one eye's picture; present squeezes the double-width surface
	// into it.
	parameters.BackBufferWidth = width;
	parameters.BackBufferHeight = height;
	parameters.BackBufferFormat = mode.Format;
	parameters.BackBufferCount = 1;
	parameters.SwapEffect = D3DSWAPEFFECT_DISCARD;
	parameters.hDeviceWindow = p_fullscreen ? nullptr : p_window;
	parameters.Windowed = !p_fullscreen;
	parameters.EnableAutoDepthStencil = TRUE;
	parameters.AutoDepthStencilFormat = D3DFMT_D24S8;
	parameters.Flags = D3DPRESENTFLAG_DISCARD_DEPTHSTENCIL;
	parameters.PresentationInterval = D3DPRESENT_INTERVAL_IMMEDIATE;
	// Without the FPU flag Direct3D 9 may lower the floating-point precision of the whole thread
	// to single.
	const HRESULT result = direct3d->CreateDevice(D3DADAPTER_DEFAULT, D3DDEVTYPE_HAL, p_window,
			D3DCREATE_FPU_PRESERVE | D3DCREATE_PUREDEVICE | D3DCREATE_HARDWARE_VERTEXPROCESSING, &parameters, &device);
	switch (result) {
		case 0: break;
		case D3DERR_OUTOFVIDEOMEMORY: return fail("Failed to create device: out of video memory");
		case D3DERR_DEVICELOST: return fail("Failed to create device: device lost");
		case D3DERR_NOTAVAILABLE: return fail("Failed to create device: not available");
		case D3DERR_INVALIDCALL: return fail("Failed to create device: invalid call");
		default: return fail("Failed to create device: unknown error " + itos(result));
	}
	interop_device = wgl.DXOpenDeviceNV(device);
	if (!interop_device) {
		return fail("Failed to enable OpenGL interop on device" + get_device_error());
	}
	// Otherwise the stereo handle stays null, which release takes as nothing to destroy.
	if (is_vista) {
		if (_call_nvapi("NvAPI_Stereo_CreateHandleFromIUnknown", static_cast<void *>(device), &stereo_handle) != 0) {
			return fail("Failed to create NV stereo handle");
		}
		if (_call_nvapi("NvAPI_Stereo_Activate", stereo_handle) != 0) {
			return fail("Failed to activate stereo");
		}
	}
	return _create_surfaces(mode.Format);
}

bool DXInteropState::_create_surfaces(D3DFORMAT p_format) {
	if (device->GetBackBuffer(0, 0, D3DBACKBUFFER_TYPE_MONO, &back_buffer) != 0) {
		return fail("Failed to retrieve device back buffer");
	}
	if (device->CreateTexture(width, height, 0, 0, p_format, D3DPOOL_DEFAULT, &left.color, nullptr) != 0) {
		return fail("Failed to create color texture (left)");
	}
	if (device->CreateTexture(width, height, 0, 0, p_format, D3DPOOL_DEFAULT, &right.color, nullptr) != 0) {
		return fail("Failed to create color texture (right)");
	}
	// A surface is level 0 of its texture but holds a reference of its own, so release lets go of
	// both.
	if (left.color->GetSurfaceLevel(0, &left.surface) != 0) {
		return fail("Failed to retrieve color buffer from color texture (left)");
	}
	if (right.color->GetSurfaceLevel(0, &right.surface) != 0) {
		return fail("Failed to retrieve color buffer from color texture (right)");
	}
	// For eyes of 1920 x 1080 this is 3840 x 1081: two pictures side by side and the signature's
	// row. TRUE makes the surface lockable, which _write_signature needs.
	if (device->CreateRenderTarget(width * 2, height + 1, p_format, D3DMULTISAMPLE_NONE, 0, TRUE, &stereo_surface, nullptr) != 0) {
		return fail("Failed to create render target surface (stereo)");
	}
	if (!_write_signature()) {
		return false;
	}
	if (device->CreateDepthStencilSurface(width, height, D3DFMT_D24S8, D3DMULTISAMPLE_NONE, 0, FALSE, &depth_surface, nullptr) != 0) {
		return fail("Failed to create depth/stencil surface)");
	}
	return true;
}

// By the row below the pictures the driver knows that these are two.
bool DXInteropState::_write_signature() {
	const uint32_t signature[] = { 0x4433564E, uint32_t(width * 2), 1, 32, 0 };
	D3DLOCKED_RECT locked = {};
	if (stereo_surface->LockRect(&locked, nullptr, 0) != 0) {
		return fail("Failed to lock surface rect (stereo)");
	}
	// Rows lie Pitch bytes apart, which may be more than their pixels take. Row number height is
	// the last one, as counting starts at 0.
	memcpy(static_cast<uint8_t *>(locked.pBits) + ptrdiff_t(locked.Pitch) * height, signature, sizeof(signature));
	return stereo_surface->UnlockRect() == 0 || fail("Failed to unlock surface rect (stereo)");
}

bool DXInteropState::_register_object(void *p_object, GLuint p_name, const char *p_what, HANDLE &r_interop) {
	static constexpr UINT ACCESS_READ_WRITE = 1;
	// From here on the texture name stands for the Direct3D object's memory. A null handle is
	// stored as well, and release passes over it.
	r_interop = wgl.DXRegisterObjectNV(interop_device, p_object, p_name, GL_TEXTURE_2D, ACCESS_READ_WRITE);
	return r_interop || fail(String("Failed to bind ") + p_what + get_surface_error());
}

bool DXInteropState::_create_framebuffer(Eye &r_eye, const char *p_side) {
	gl::BindFramebuffer(GL_FRAMEBUFFER, r_eye.fbo.make());
	gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, r_eye.texture, 0);
	// Both framebuffers share this texture, so the second eye starts with the depth and stencil
	// that the first has left, unless the drawing code clears them.
	gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_TEXTURE_2D, depth_tex, 0);
	gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_STENCIL_ATTACHMENT, GL_TEXTURE_2D, depth_tex, 0);
	const GLenum status = gl::CheckFramebufferStatus(GL_FRAMEBUFFER);
	const String text = String("Failed to create OpenGL frame buffer object (") + p_side + "): ";
	switch (status) {
		case GL_FRAMEBUFFER_COMPLETE: return true;
		case GL_FRAMEBUFFER_INCOMPLETE_ATTACHMENT: return fail(text + "attachment");
		case GL_FRAMEBUFFER_INCOMPLETE_MISSING_ATTACHMENT: return fail(text + "missing attachment");
		case GL_FRAMEBUFFER_INCOMPLETE_DRAW_BUFFER: return fail(text + "draw buffer");
		case GL_FRAMEBUFFER_INCOMPLETE_READ_BUFFER: return fail(text + "read buffer");
		case GL_FRAMEBUFFER_UNSUPPORTED: return fail(text + "unsupported");
		default: return fail(text + "unknown error " + itos(status));
	}
}

bool DXInteropState::bind_gl_objects() {
	if (!_register_object(left.color, left.texture.make(), "render target surface to OpenGL texture (left)", left.interop) ||
			!_register_object(right.color, right.texture.make(), "render target surface to OpenGL texture (right)", right.interop) ||
			!_register_object(depth_surface, depth_tex.make(), "depth/stencil surface to OpenGL render buffer", interop_depth)) {
		return false;
	}
	// OpenGL may touch the shared objects only while they are locked, and that includes attaching
	// them. The result is kept in a variable so that the unlocking below also follows a failure.
	for (const HANDLE interop : { left.interop, right.interop, interop_depth }) {
		_lock(interop);
	}
	const bool is_complete = _create_framebuffer(left, "left") && _create_framebuffer(right, "right");
	for (const HANDLE interop : { left.interop, right.interop, interop_depth }) {
		_unlock(interop);
	}
	return is_complete;
}

// Works on a half-built state and can be repeated, since each handle is set to null as it is given
// back. The order matters: the stereo handle goes while its library is loaded, and the objects are
// unregistered before the interop device closes, which in turn comes before the Direct3D device is
// released.
void DXInteropState::release() {
	ready = false;
	if (stereo_handle) {
		_call_nvapi("NvAPI_Stereo_DestroyHandle", std::exchange(stereo_handle, nullptr));
	}
	for (HANDLE *interop : { &left.interop, &right.interop, &interop_depth }) {
		if (*interop) {
			wgl.DXUnregisterObjectNV(interop_device, std::exchange(*interop, nullptr));
		}
	}
	if (interop_device) {
		wgl.DXCloseDeviceNV(std::exchange(interop_device, nullptr));
	}
	for (Eye *eye : { &left, &right }) {
		eye->surface.release();
		eye->color.release();
		eye->fbo.release();
		eye->texture.release();
	}
	depth_tex.release();
	stereo_surface.release();
	depth_surface.release();
	back_buffer.release();
	device.release();
	// Last, because the releases above still run code inside these libraries.
	for (HMODULE *module : { &nvapi_module, &d3d9_module }) {
		if (*module) {
			FreeLibrary(std::exchange(*module, nullptr));
		}
	}
}

// Needs a ready state, and end_eyes must follow before present.
void DXInteropState::begin_eye(bool p_is_right) {
	const Eye &eye = p_is_right ? right : left;
	_lock(eye.interop);
	// The second eye finds it locked, which does no harm.
	_lock(interop_depth);
	gl::BindFramebuffer(GL_FRAMEBUFFER, eye.fbo);
}

void DXInteropState::end_eyes() {
	// Unbound first, so that nothing draws into the pictures once they are unlocked.
	gl::BindFramebuffer(GL_FRAMEBUFFER, 0);
	for (const HANDLE interop : { left.interop, right.interop, interop_depth }) {
		_unlock(interop);
	}
}

// Expects both pictures to be unlocked. With a width of 1920 the right eye lands in columns 1920
// to 3839. Both rectangles end at height, so the signature below them survives and needs to be
// written just once.
void DXInteropState::present() {
	const RECT left_half = { 0, 0, width, height };
	const RECT right_half = { width, 0, width * 2, height };
	device->StretchRect(left.surface, nullptr, stereo_surface, &left_half, D3DTEXF_POINT);
	device->StretchRect(right.surface, nullptr, stereo_surface, &right_half, D3DTEXF_POINT);
	// Null rectangles mean the whole surfaces, so the signature's row goes along.
	device->StretchRect(stereo_surface, nullptr, back_buffer, nullptr, D3DTEXF_POINT);
	device->Present(nullptr, nullptr, nullptr, nullptr);
}
