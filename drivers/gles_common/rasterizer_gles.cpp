/*
 * Runs the frame around the drawing: it advances the clock of the shaders, switches between render
 * targets and the window, and brings finished pictures to the screen. What differs between
 * renderers goes through the virtual methods for copying, starting the scene and lens distortion.
 * The current target and a pending clear are shared through storage->frame. A target is set,
 * perhaps asked to be cleared, and drawn into; then an invalid RID must be set to return to the
 * window, because the methods that copy a target there fail while one is current.
 */
#include "drivers/gles_common/rasterizer_gles.h"

#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "core/text/print_string.h"

#ifdef __GLIBC__
#include <malloc.h>
#endif

using RenderTarget = RasterizerStorageGLES::RenderTarget;

// A row of the tables that turn OpenGL's constants into text.
struct EnumName {
	GLenum value;
	const char *name;
};

// Takes the table's length from its type. The default is returned for values that aren't listed;
// null lets a caller tell that case apart.
template <size_t SIZE>
static const char *_find_name(const EnumName (&p_names)[SIZE], GLenum p_value, const char *p_default) {
	for (const EnumName &name : p_names) {
		if (name.value == p_value) {
			return name.name;
		}
	}
	return p_default;
}

// Called by the driver. The length is ignored, since OpenGL ends the message with a null
// character.
static void APIENTRY _gl_debug_print(
		GLenum p_source, GLenum p_type, GLuint p_id, GLenum p_severity, GLsizei, const GLchar *p_message, const void *) {
	static constexpr EnumName SOURCES[] = {
		{ GL_DEBUG_SOURCE_API, "OpenGL" },
		{ GL_DEBUG_SOURCE_WINDOW_SYSTEM, "Windows" },
		{ GL_DEBUG_SOURCE_SHADER_COMPILER, "Shader Compiler" },
		{ GL_DEBUG_SOURCE_THIRD_PARTY, "Third Party" },
		{ GL_DEBUG_SOURCE_APPLICATION, "Application" },
		{ GL_DEBUG_SOURCE_OTHER, "Other" },
	};
	static constexpr EnumName TYPES[] = {
		{ GL_DEBUG_TYPE_ERROR, "Error" },
		{ GL_DEBUG_TYPE_DEPRECATED_BEHAVIOR, "Deprecated behavior" },
		{ GL_DEBUG_TYPE_UNDEFINED_BEHAVIOR, "Undefined behavior" },
		{ GL_DEBUG_TYPE_PORTABILITY, "Portability" },
	};
	static constexpr EnumName SEVERITIES[] = {
		{ GL_DEBUG_SEVERITY_HIGH, "High" },
		{ GL_DEBUG_SEVERITY_MEDIUM, "Medium" },
		{ GL_DEBUG_SEVERITY_LOW, "Low" },
	};
	// These would flood the log. Other types without a row in TYPES are still printed, with an
	// empty type.
	if (p_type == GL_DEBUG_TYPE_PERFORMANCE || p_type == GL_DEBUG_TYPE_OTHER) {
		return;
	}
	PRINT_ERROR(String("GL ERROR: Source: ") + _find_name(SOURCES, p_source, "") + "\tType: " + _find_name(TYPES, p_type, "") +
			"\tID: " + itos(p_id) + "\tSeverity: " + _find_name(SEVERITIES, p_severity, "") + "\tMessage: " + p_message);
}

// Takes one error from OpenGL, which also resets it there. Null means there was none, or one that
// isn't in the table.
const char *RasterizerGLES::check_gl_error(bool p_print) {
	static constexpr EnumName ERRORS[] = {
		{ GL_INVALID_ENUM, "GL_INVALID_ENUM" },
		{ GL_INVALID_VALUE, "GL_INVALID_VALUE" },
		{ GL_INVALID_OPERATION, "GL_INVALID_OPERATION" },
		{ GL_OUT_OF_MEMORY, "GL_OUT_OF_MEMORY" },
		{ GL_INVALID_FRAMEBUFFER_OPERATION, "GL_INVALID_FRAMEBUFFER_OPERATION" },
	};
	const char *name = _find_name(ERRORS, gl::GetError(), nullptr);
	if (name && p_print) {
		print_line(name);
	}
	return name;
}

// Renderers in software take and release a lot of memory in each frame. Handing it back to the system costs more than the drawing.
static void _keep_freed_memory() {
#ifdef __GLIBC__
	// 32 MiB. Smaller blocks come from the heap instead of separate mappings, and up to 256 MiB
	// may lie free at its top before it is trimmed. Setting these also stops glibc from adjusting
	// them by itself.
	constexpr int THRESHOLD = 1 << 25;
	mallopt(M_MMAP_THRESHOLD, THRESHOLD);
	mallopt(M_TRIM_THRESHOLD, THRESHOLD * 8);
#endif
}

void RasterizerGLES::_start(const char *p_driver, const char *p_version) {
	_keep_freed_memory();
	print_verbose(String("Using ") + p_driver + " video driver");
	if (OS::get_singleton()->is_stdout_verbose()) {
		// The pointer is null where the driver lacks the extension.
		if (gl::DebugMessageCallbackARB) {
			// Messages then arrive within the call that caused them, so a debugger's stack shows
			// where it was.
			gl::Enable(GL_DEBUG_OUTPUT_SYNCHRONOUS);
			gl::DebugMessageCallbackARB(_gl_debug_print, nullptr);
			gl::Enable(GL_DEBUG_OUTPUT);
		} else {
			print_line("OpenGL debugging not supported!");
		}
	}
	// Has to come before the adapter's name is printed.
	storage->read_video_adapter();
	print_line(String("OpenGL ES ") + p_version + " Renderer: " + storage->get_video_adapter_name());
}

void RasterizerGLES::begin_frame(double p_frame_step) {
	time_total += p_frame_step * time_scale;
	// Shaders and others that divide by the step don't meet zero. The clock above isn't advanced
	// by this substitute.
	const double step = p_frame_step == 0 ? 0.001 : p_frame_step;
	// 0 for never.
	const double rollover = ProjectSettings::get_singleton()->get("rendering/limits/time/time_rollover_secs");
	// With a rollover of 3600, 3601.5 seconds become 1.5.
	if (rollover > 0) {
		time_total = std::fmod(time_total, rollover);
	}
	RasterizerStorageGLES::Frame &frame = storage->frame;
	// Shaders get the time whole and wrapped at these periods, as smaller numbers keep more
	// precision in a float. 3725 seconds give 3725, 125, 125 and 5.
	constexpr double PERIODS[] = { 3600, 900, 60 };
	frame.time[0] = time_total;
	for (int i = 0; i < 3; ++i) {
		frame.time[i + 1] = std::fmod(time_total, PERIODS[i]);
	}
	frame.delta = step;
	++frame.count;

	storage->update_dirty_resources();
	_begin_scene();
	// The counters start anew, and those of the last frame can be read from render_final. What the
	// two calls above count still belongs to the last frame.
	storage->info.render_final = std::exchange(storage->info.render, RasterizerStorageGLES::Info::Render());
}

// A valid RID makes its target current and sets the viewport, but binds nothing here. An invalid
// one finishes the current target and goes back to the window.
void RasterizerGLES::set_current_render_target(const RID &p_render_target) {
	RasterizerStorageGLES::Frame &frame = storage->frame;
	if (p_render_target.is_valid()) {
		RenderTarget *rt = storage->get_render_target(p_render_target);
		frame.current_rt = rt;
		FAIL_IF(!rt);
		frame.clear_request = false;
		gl::Viewport(0, 0, rt->width, rt->height);
		return;
	}

	// A scissor left from drawing would confine the clear below to its rectangle.
	gl::Disable(GL_SCISSOR_TEST);
	if (frame.current_rt && frame.clear_request) {
		// Nothing was drawn into it.
		const Color &color = frame.clear_request_color;
		storage->select_target(frame.current_rt);
		gl::ClearColor(color.r, color.g, color.b, color.a);
		gl::Clear(GL_COLOR_BUFFER_BIT);
		gl::Disable(GL_SCISSOR_TEST);
	}
	frame.current_rt = nullptr;
	frame.clear_request = false;
	const Vector2 size = OS::get_singleton()->get_window_size();
	gl::Viewport(0, 0, size.width, size.height);
	gl::BindFramebuffer(GL_FRAMEBUFFER, RasterizerStorageGLES::system_fbo);
}

void RasterizerGLES::restore_render_target(bool p_3d) {
	const RenderTarget *rt = storage->frame.current_rt;
	FAIL_IF(!rt);
	storage->select_target(rt);
	// 3D is drawn into the external framebuffer where the target has one.
	if (p_3d && rt->external.fbo) {
		gl::BindFramebuffer(GL_FRAMEBUFFER, rt->external.fbo);
	}
}

// Notes the color only. If the request is still pending when the window is set again,
// set_current_render_target carries it out.
void RasterizerGLES::clear_render_target(const Color &p_color) {
	FAIL_IF(!storage->frame.current_rt);
	storage->frame.clear_request = true;
	storage->frame.clear_request_color = p_color;
}

// The window counts its rows from the top, OpenGL from the bottom.
void RasterizerGLES::_blit(const RenderTarget *p_rt, const Rect2 &p_screen_rect, int p_window_height) {
	const Picture picture = { p_rt->get_output_fbo(), p_rt->external.fbo ? p_rt->external.color : GLuint(p_rt->color),
		Vector2(p_rt->width, p_rt->height) };
	// 0 is the window's own framebuffer in OpenGL, so there is no picture to copy.
	if (picture.fbo == 0) {
		return;
	}
	const Vector2 end = p_screen_rect.get_end();
	// The edges are rounded, not the size, so rectangles that share an edge leave no gap. In a
	// window 600 high, a rectangle at y 100 with height 200 gets bottom 300 and top 500.
	const int left = RasterizerStorageGLES::to_pixel(p_screen_rect.position.x);
	const int right = RasterizerStorageGLES::to_pixel(end.x);
	const int bottom = p_window_height - RasterizerStorageGLES::to_pixel(end.y);
	const int top = p_window_height - RasterizerStorageGLES::to_pixel(p_screen_rect.position.y);
	_copy_to_window(picture, Rect2(Vector2(), picture.size), Rect2(left, bottom, right - left, top - bottom), false);
}

void RasterizerGLES::blit_render_target_to_screen(const RID &p_render_target, const Rect2 &p_screen_rect, int) {
	FAIL_IF(storage->frame.current_rt);
	const RenderTarget *rt = storage->get_render_target(p_render_target);
	FAIL_IF(!rt);
	_blit(rt, p_screen_rect, OS::get_singleton()->get_window_size().height);
}

// Like blit_render_target_to_screen, but the caller gives the window's height, from which the rows
// are counted.
void RasterizerGLES::hvk_blit_render_target_to_screen(
		const RID &p_render_target, const Rect2 &p_screen_rect, const Size2 &p_window_size, int) {
	FAIL_IF(storage->frame.current_rt);
	const RenderTarget *rt = storage->get_render_target(p_render_target);
	FAIL_IF(!rt);
	_blit(rt, p_screen_rect, p_window_size.height);
}

void RasterizerGLES::output_lens_distorted_to_screen(
		const RID &p_render_target, const Rect2 &p_screen_rect, float p_k1, float p_k2, const Vector2 &p_eye_center, float p_oversample) {
	FAIL_IF(storage->frame.current_rt);
	const RenderTarget *rt = storage->get_render_target(p_render_target);
	FAIL_IF(!rt);
	// The picture replaces what is in the window, whatever its alpha.
	gl::Disable(GL_BLEND);
	gl::BindFramebuffer(GL_FRAMEBUFFER, RasterizerStorageGLES::system_fbo);
	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindTexture(GL_TEXTURE_2D, rt->color);
	_draw_lens_distortion(p_screen_rect, p_k1, p_k2, p_eye_center, p_oversample);
	gl::BindTexture(GL_TEXTURE_2D, 0);
}

// Leaves framebuffer 0 bound and the viewport over the whole window. Alpha is 1 whatever the color
// says.
static void _clear_window(const Color &p_color) {
	const Vector2 size = OS::get_singleton()->get_window_size();
	gl::BindFramebuffer(GL_FRAMEBUFFER, 0);
	gl::Viewport(0, 0, size.width, size.height);
	gl::ClearColor(p_color.r, p_color.g, p_color.b, 1);
	gl::Clear(GL_COLOR_BUFFER_BIT);
}

// Copying to the window doesn't blend. Most images are opaque and stay shared.
static void _blend_over(const Color &p_background, PoolVector<uint8_t> &r_pixels) {
	const int size = r_pixels.size();
	// Index of an alpha byte: 3, 7, 11 and so on, up to the first pixel that isn't opaque.
	int first = 3;
	{
		// The block ends the read access before write access is asked for below.
		const PoolVector<uint8_t>::Read pixels = r_pixels.read();
		while (first < size && pixels[first] == 255) {
			first += 4;
		}
	}
	if (first >= size) {
		return;
	}
	const float background[] = { p_background.r * 255, p_background.g * 255, p_background.b * 255 };
	// Half is added because the cast cuts off. White with alpha 51 over a background of 127.5
	// gives 51 + 102 + 0.5, stored as 153.
	const auto blend = [&background](const uint8_t *p_pixel, uint8_t *r_pixel) {
		const float alpha = p_pixel[3] / 255.0f;
		for (int i = 0; i < 3; ++i) {
			r_pixel[i] = uint8_t(CLAMP(p_pixel[i] * alpha + background[i] * (1 - alpha) + 0.5f, 0.0f, 255.0f));
		}
		r_pixel[3] = 255;
	};
	constexpr uint8_t CLEAR[4] = {};
	uint8_t plain[4];
	// Fully transparent pixels all become the background, whatever their color, so this is worked
	// out once.
	blend(CLEAR, plain);
	const PoolVector<uint8_t>::Write pixels = r_pixels.write();
	for (uint8_t *pixel = pixels.ptr() + first - 3, *end = pixels.ptr() + size; pixel < end; pixel += 4) {
		if (pixel[3] == 0) {
			memcpy(pixel, plain, sizeof(plain));
		} else if (pixel[3] != 255) {
			// Works in place, as alpha is read first and each channel is read before it is
			// written.
			blend(pixel, pixel);
		}
	}
}

// Draws and shows a whole frame by itself. Without an image or a window of at least one pixel,
// nothing changes on the screen.
void RasterizerGLES::set_boot_image(const Ref<Image> &p_image, const Color &p_color, bool p_scale, bool p_use_filter) {
	if (p_image.is_null() || p_image->is_empty()) {
		return;
	}
	const Vector2 window = OS::get_singleton()->get_window_size();
	if (window.width < 1 || window.height < 1) {
		return;
	}
	// The conversions below work on a copy, so the caller's image keeps its format.
	Ref<Image> image(memnew(Image));
	image->copy_internals_from(p_image);
	if (image->is_compressed()) {
		image->decompress();
	}
	FAIL_IF(image->is_compressed(), "The boot image can't be decompressed.");
	// _blend_over and the upload both count on four bytes per pixel.
	image->convert(Image::FORMAT_RGBA8);
	const Vector2 size(image->get_width(), image->get_height());

	// Shows either the middle of the image in the whole window, or the whole image in the middle of the window.
	Rect2 source(Vector2(), size);
	// An image larger than the window gets a negative position: 1000 x 200 in 800 x 600 starts at
	// -100, 200.
	Rect2 target(((window - size) / 2).floor(), size);
	if (p_scale) {
		// Image pixels per window pixel; the smaller ratio fills the window and crops the other
		// direction. For 400 x 200 in 800 x 600 it is 1/3, so the middle 266.7 x 200 of the image
		// is shown.
		const real_t scale = MIN(size.width / window.width, size.height / window.height);
		source = Rect2((size - window * scale) / 2, window * scale);
		target = Rect2(Vector2(), window);
	}

	PoolVector<uint8_t> pixels = image->get_data();
	_blend_over(p_color, pixels);

	_clear_window(p_color);
	GLuint texture = 0;
	gl::GenTextures(1, &texture);
	gl::BindTexture(GL_TEXTURE_2D, texture);
	gl::PixelStorei(GL_UNPACK_ALIGNMENT, 1);
	// There are no mipmaps, and with the default range of levels the texture would count as
	// incomplete.
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, 0);
	gl::TexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, size.width, size.height, 0, GL_RGBA, GL_UNSIGNED_BYTE, pixels.read().ptr());
	GLuint framebuffer = 0;
	gl::GenFramebuffers(1, &framebuffer);
	gl::BindFramebuffer(GL_FRAMEBUFFER, framebuffer);
	gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, 0);
	// The image's first row is its top, the window's its bottom.
	source = Rect2(source.position.x, source.get_end().y, source.size.x, -source.size.y);
	// From the top to the bottom: in a window 600 high, a target from 50 to 250 moves to 350.
	target.position.y = window.height - target.get_end().y;
	_copy_to_window({ framebuffer, texture, size }, source, target, p_use_filter);
	gl::BindFramebuffer(GL_FRAMEBUFFER, 0);
	gl::DeleteFramebuffers(1, &framebuffer);
	gl::DeleteTextures(1, &texture);
	end_frame(true);
}

void RasterizerGLES::end_frame(bool p_swap_buffers) {
	OS *os = OS::get_singleton();
	if (os->is_layered_allowed() && !os->get_window_per_pixel_transparency_enabled()) {
		// The desktop would shine through.
		gl::ColorMask(GL_FALSE, GL_FALSE, GL_FALSE, GL_TRUE);
		// The mask lets only alpha through, so the clear makes the window opaque and keeps its
		// colors.
		gl::ClearColor(0, 0, 0, 1);
		gl::Clear(GL_COLOR_BUFFER_BIT);
		// Later clears and drawing obey the mask too, so it has to be opened again.
		gl::ColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
	}
	if (p_swap_buffers) {
		os->swap_buffers();
	} else {
		// Without a swap, this waits until the driver has carried out all that was asked of it.
		gl::Finish();
	}
}
