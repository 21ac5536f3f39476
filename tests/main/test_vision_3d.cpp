// NVIDIA's stereo screens, whose drivers are those of tests/stereo_driver/. OpenGL is real, but for the part of it that shares memory with
// Direct3D.
#include "platform/windows/gl_3dvision_manager.h"
#include "tests/gl_context.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

namespace {

// What the system claims to support. Its address also serves as the handle of the shared device,
// which just has to be something other than null.
std::string extensions;
// One "+" for each call that locks and one "-" for each that unlocks, however many objects the
// call names.
std::string shared_log;
// Where OpenGL gets no share: "share device", or "share " and the number of a surface, and what the system says then. With "picture" it
// gets a share of nothing.
std::string failing_share;
DWORD share_error = 0;
// Surfaces registered since the device was opened. The number tells them apart: 0 is the left eye,
// 1 the right eye and 2 depth with stencil.
int surface_count = 0;

// Fails the way the system does, with a null handle and the reason left as the thread's last
// error, from which the expected messages get their ending.
HANDLE fail_with(DWORD p_error) {
	SetLastError(p_error);
	return nullptr;
}

const char *get_extensions(HDC) { return extensions.c_str(); }
HANDLE open_device(void *) {
	// Counting starts again with each device, so "share 0" means the left eye on every new start.
	surface_count = 0;
	return failing_share == "share device" ? fail_with(share_error) : &extensions;
}
BOOL close_device(HANDLE) { return TRUE; }
// Takes the place of real sharing: the OpenGL texture gets storage of its own, 8 by 4 like the
// size that the tests give the manager.
HANDLE register_object(HANDLE, void *, UINT p_name, UINT, UINT) {
	const int index = surface_count++;
	if (failing_share == "share " + std::to_string(index)) {
		return fail_with(share_error);
	}
	gl::BindTexture(GL_TEXTURE_2D, p_name);
	if (index == 2) {
		gl::TexImage2D(GL_TEXTURE_2D, 0, GL_DEPTH24_STENCIL8, 8, 4, 0, GL_DEPTH_STENCIL, GL_UNSIGNED_INT_24_8, nullptr);
	} else if (failing_share != "picture") {
		// Skipped for "picture": the texture then has no storage, registering still succeeds, and
		// the fault shows up later, when the frame buffer turns out to be incomplete.
		gl::TexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 8, 4, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
	}
	// Three distinct addresses that outlive the call, used as handles and not for what they hold.
	static char objects[3];
	return &objects[index];
}
BOOL unregister_object(HANDLE, HANDLE) { return TRUE; }
BOOL lock_objects(HANDLE, int, HANDLE *) {
	shared_log += "+";
	return TRUE;
}
BOOL unlock_objects(HANDLE, int, HANDLE *) {
	shared_log += "-";
	return TRUE;
}

PROC get_address(const char *p_name) {
	// These names get an address that is not null, though not one of a function with the right
	// parameters, so they may be looked up but not called.
	constexpr std::string_view UNUSED[] = { "wglDXObjectAccessNV", "wglDXSetResourceShareHandleNV" };
	const std::pair<std::string_view, PROC> FUNCTIONS[] = {
		{ "wglGetExtensionsStringARB", PROC(get_extensions) },
		{ "wglDXOpenDeviceNV", PROC(open_device) },
		{ "wglDXCloseDeviceNV", PROC(close_device) },
		{ "wglDXRegisterObjectNV", PROC(register_object) },
		{ "wglDXUnregisterObjectNV", PROC(unregister_object) },
		{ "wglDXLockObjectsNV", PROC(lock_objects) },
		{ "wglDXUnlockObjectsNV", PROC(unlock_objects) },
	};
	for (const auto &[name, function] : FUNCTIONS) {
		if (name == p_name) {
			return function;
		}
	}
	// Another word for null.
	return std::find(std::begin(UNUSED), std::end(UNUSED), p_name) != std::end(UNUSED) ? PROC(get_address) : PROC(intptr_t(2));
}

// Each test gets an OpenGL context, the Direct3D driver and the replaced lookup of WGL functions.
// Members are made in this order, and the destructor's body puts the lookup back while the context
// still exists. The strings and counters above belong to no fixture and keep their values from
// test to test.
struct Vision3D : testing::Test {
	GLContext context;
	const HMODULE driver = LoadLibraryW(u"d3d9.dll");
	decltype(WglExtensions::get_proc_address) real_get_proc_address = std::exchange(WglExtensions::get_proc_address, get_address);

	// The wanted name comes second, so it has to be found behind another one.
	Vision3D() { extensions = "WGL_ARB_something WGL_NV_DX_interop"; }
	~Vision3D() override {
		WglExtensions::get_proc_address = real_get_proc_address;
		FreeLibrary(driver);
	}
	// Calls a function of the driver by name. Its signature is made from the types of the
	// arguments as passed, so these must match the exported function exactly: 0 is passed as an
	// int and a literal as const char *.
	template <typename Result, typename... Args>
	Result tell(const char *p_function, Args... p_args) const {
		return reinterpret_cast<Result (*)(Args...)>(GetProcAddress(driver, p_function))(p_args...);
	}
	// What a project reads that wants the output.
	std::string start(HVKGL3DVisionManager &r_output) {
		// Switches the output on and returns what was printed after the line about the window. The
		// output must be active exactly when nothing else was printed, so an empty result means
		// success.
		testing::internal::CaptureStdout();
		r_output.set_enabled(true);
		const bool is_active = r_output.is_active();
		const std::string text = testing::internal::GetCapturedStdout();
		// There is no window here, which does no harm.
		const std::string first_line = "Ferro say: Could not get window size\n";
		EXPECT_EQ(text.substr(0, first_line.size()), first_line);
		EXPECT_EQ(is_active, text.size() == first_line.size());
		return text.substr(first_line.size());
	}
};

} // namespace

TEST_F(Vision3D, PresentsBothEyes) {
	{
		// Made with false, a manager stays inactive even when it is enabled. The block destroys it
		// before the next one is made.
		HVKGL3DVisionManager unwanted(nullptr, Size2(8, 4), false);
		unwanted.set_enabled(true);
		EXPECT_FALSE(unwanted.is_active());
	}
	HVKGL3DVisionManager output(nullptr, Size2(8, 4), true);
	// The manager registers itself when it is made, before anything is enabled.
	EXPECT_EQ(StereoOutput::singleton, &output);
	EXPECT_FALSE(output.is_active());
	EXPECT_EQ(output.get_framebuffer(ARVRInterface::EYE_LEFT), 0u);
	EXPECT_EQ(start(output), "");
	EXPECT_STREQ(tell<const char *>("take_log"), "NV3D 16 1 32 0");
	// Starting locks each of the three surfaces once and releases them again.
	EXPECT_EQ(shared_log, "+++---");
	// From here on the log holds just what drawing and presenting do.
	shared_log.clear();
	for (const auto eye : { ARVRInterface::EYE_LEFT, ARVRInterface::EYE_RIGHT }) {
		output.bind_eye_target(eye);
		GLint bound = 0;
		gl::GetIntegerv(GL_FRAMEBUFFER_BINDING, &bound);
		EXPECT_NE(bound, 0);
		EXPECT_EQ(output.get_framebuffer(eye), GLuint(bound));
	}
	EXPECT_NE(output.get_color_texture(ARVRInterface::EYE_LEFT), output.get_color_texture(ARVRInterface::EYE_RIGHT));
	output.unbind_eye_targets();
	output.present_stereo_frame();
	// Going from the left eye to the right releases nothing: the four locks all come before the
	// first unlock.
	EXPECT_EQ(shared_log, "++++---");
	// Each eye is 8 wide, so the left goes to columns 0 to 8 and the right to 8 to 16 of one
	// picture of twice the width, which is then copied to the screen. The text from the start is
	// gone, since taking the log empties it.
	EXPECT_STREQ(tell<const char *>("take_log"), " left>both@0-8 right>both@8-16 both>screen present");

	const int object_count = tell<int>("get_object_count");
	output.set_enabled(false);
	EXPECT_FALSE(output.is_active());
	// Disabling keeps the Direct3D objects.
	EXPECT_EQ(tell<int>("get_object_count"), object_count);
	start(output);
	// An equal count rules out a second set beside the first.
	EXPECT_EQ(tell<int>("get_object_count"), object_count) << "What was there is made anew.";
	EXPECT_EQ(context.take_messages(), "");
}

TEST_F(Vision3D, SaysWhatIsMissing) {
	// The name has to match as a whole word, so "WGL_NV_DX_interop2" does not count. Behind a word
	// of 256 letters it is not found either.
	const std::string interop = "WGL_NV_DX_interop";
	const struct {
		std::string extensions;
		// Goes both to the driver and to the WGL functions above, which react to "share ..." and
		// "picture" and let other names pass.
		const char *failing_call;
		// The code that the failing call reports. Those of Direct3D are HRESULTs read as signed
		// numbers: -2005532292 is 0x8876017C, out of video memory. Those of sharing are Windows
		// error codes.
		int failure;
		const char *expected;
	} CASES[] = {
		{ "WGL_NV_DX_interop2 WGL_NV_copy_image", "", 0, "WGL NV_DX_interop extension not supported on this platform" },
		{ std::string(256, 'x') + " " + interop, "", 0, "WGL NV_DX_interop extension not supported on this platform" },
		{ interop, "direct3d", -1, "Failed to activate Direct3D 9Ex (WDDM)" },
		{ interop, "display mode", -1, "Failed to retrieve adapter display mode" },
		{ interop, "format", -1, "Our required formats are not supported" },
		{ interop, "capabilities", -1, "Failed to retrieve device capabilities" },
		{ interop, "vertices", 0, "Hardware vertex processing is not supported" },
		{ interop, "initialize", -1, "Failed to initialize NV API" },
		{ interop, "profile", -1, "Failed to register stereo profile" },
		{ interop, "enable", -1, "Could not enable NV stereo" },
		{ interop, "device", -2005532292, "Failed to create device: out of video memory" },
		{ interop, "device", -2005530520, "Failed to create device: device lost" },
		{ interop, "device", -2005530518, "Failed to create device: not available" },
		{ interop, "device", -2005530516, "Failed to create device: invalid call" },
		{ interop, "device", -7, "Failed to create device: unknown error -7" },
		{ interop, "share device", 50, "Failed to enable OpenGL interop on device: device not supported" },
		{ interop, "share device", 110, "Failed to enable OpenGL interop on device" },
		{ interop, "share device", 6, "Failed to enable OpenGL interop on device: unknown error 6" },
		{ interop, "handle", -1, "Failed to create NV stereo handle" },
		{ interop, "activate", -1, "Failed to activate stereo" },
		{ interop, "back buffer", -1, "Failed to retrieve device back buffer" },
		{ interop, "left texture", -1, "Failed to create color texture (left)" },
		{ interop, "right texture", -1, "Failed to create color texture (right)" },
		{ interop, "left", -1, "Failed to retrieve color buffer from color texture (left)" },
		{ interop, "right", -1, "Failed to retrieve color buffer from color texture (right)" },
		{ interop, "stereo surface", -1, "Failed to create render target surface (stereo)" },
		{ interop, "lock", -1, "Failed to lock surface rect (stereo)" },
		{ interop, "unlock", -1, "Failed to unlock surface rect (stereo)" },
		{ interop, "depth surface", -1, "Failed to create depth/stencil surface)" },
		{ interop, "share 0", 6, "Failed to bind render target surface to OpenGL texture (left): invalid handle" },
		{ interop, "share 1", 13, "Failed to bind render target surface to OpenGL texture (right): invalid data" },
		{ interop, "share 2", 110, "Failed to bind depth/stencil surface to OpenGL render buffer" },
		{ interop, "picture", 0, "Failed to create OpenGL frame buffer object (left): attachment" },
	};
	// One manager goes through all the cases, so each failure has to leave it in a state from
	// which it can start again.
	HVKGL3DVisionManager output(nullptr, Size2(8, 4), true);
	for (const auto &[names, call, failure, expected] : CASES) {
		extensions = names;
		failing_share = call;
		share_error = DWORD(failure);
		tell<void>("fail_at", call, failure);
		EXPECT_EQ(start(output), std::string("Ferro say: ") + expected + "\n");
		// A start that fails halfway has to release whatever it had made up to then.
		EXPECT_EQ(tell<int>("get_object_count"), 0) << expected;
	}
	// With nothing left to fail, the same manager must start after all those failures. Clearing
	// this also keeps the last case from reaching other tests.
	failing_share.clear();
	tell<void>("fail_at", "", 0);
	EXPECT_EQ(start(output), "");
}
