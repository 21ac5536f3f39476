#include "drivers/gles3/rasterizer_gles3.h"

#include "core/engine/os.h"
#include "core/text/print_string.h"
#include "drivers/gles3/gl.h"

Error RasterizerGLES3::is_viable(void *(*p_get_address)(const char *p_name)) {
	if (!gl::load(p_get_address)) {
		PRINT_ERROR("Error initializing GLAD");
		return ERR_UNAVAILABLE;
	}
	GLint major = 0;
	GLint minor = 0;
	gl::GetIntegerv(GL_MAJOR_VERSION, &major);
	gl::GetIntegerv(GL_MINOR_VERSION, &minor);
	return major > 3 || (major == 3 && minor >= 3) ? OK : ERR_UNAVAILABLE;
}

void RasterizerGLES3::initialize() {
	print_verbose("Using GLES3 video driver");
	print_line("OpenGL ES 3.0 Renderer: " + storage.get_video_adapter_name());
	storage.initialize();
}

void RasterizerGLES3::begin_frame(double p_frame_step) {
	storage.update_dirty_resources();
	_clear_window(Color(0, 0, 0, 1));
}

void RasterizerGLES3::_clear_window(const Color &p_color) {
	const Vector2 size = OS::get_singleton()->get_window_size();
	gl::BindFramebuffer(GL_FRAMEBUFFER, 0);
	gl::Viewport(0, 0, size.width, size.height);
	gl::ClearColor(p_color.r, p_color.g, p_color.b, 1);
	gl::Clear(GL_COLOR_BUFFER_BIT);
}

void RasterizerGLES3::Canvas::draw_black_bars(const int p_margins[4], const RID p_images[4]) {
	const Vector2 size = OS::get_singleton()->get_window_size();
	const int width = size.width;
	const int height = size.height;
	const struct {
		int x;
		int y;
		int width;
		int height;
	} BARS[] = {
		{ 0, 0, p_margins[0], height },
		{ width - p_margins[2], 0, p_margins[2], height },
		{ 0, height - p_margins[1], width, p_margins[1] },
		{ 0, 0, width, p_margins[3] },
	};
	gl::Enable(GL_SCISSOR_TEST);
	gl::ClearColor(0, 0, 0, 1);
	for (const auto &bar : BARS) {
		if (bar.width > 0 && bar.height > 0) {
			gl::Scissor(bar.x, bar.y, bar.width, bar.height);
			gl::Clear(GL_COLOR_BUFFER_BIT);
		}
	}
	gl::Disable(GL_SCISSOR_TEST);
}

// Copying to the window doesn't blend. Most images are opaque and stay shared.
static void _blend_over(const Color &p_background, PoolVector<uint8_t> &r_pixels) {
	const int size = r_pixels.size();
	int first = 3;
	{
		const PoolVector<uint8_t>::Read pixels = r_pixels.read();
		while (first < size && pixels[first] == 255) {
			first += 4;
		}
	}
	if (first >= size) {
		return;
	}
	const float background[] = { p_background.r * 255, p_background.g * 255, p_background.b * 255 };
	const PoolVector<uint8_t>::Write pixels = r_pixels.write();
	for (uint8_t *pixel = pixels.ptr() + first - 3, *end = pixels.ptr() + size; pixel < end; pixel += 4) {
		const float alpha = pixel[3] / 255.0f;
		for (int i = 0; i < 3; ++i) {
			pixel[i] = uint8_t(CLAMP(pixel[i] * alpha + background[i] * (1 - alpha) + 0.5f, 0.0f, 255.0f));
		}
		pixel[3] = 255;
	}
}

void RasterizerGLES3::set_boot_image(const Ref<Image> &p_image, const Color &p_color, bool p_scale, bool p_use_filter) {
	if (p_image.is_null() || p_image->is_empty()) {
		return;
	}
	const Vector2 window = OS::get_singleton()->get_window_size();
	if (window.width < 1 || window.height < 1) {
		return;
	}
	Ref<Image> image(memnew(Image));
	image->copy_internals_from(p_image);
	if (image->is_compressed()) {
		image->decompress();
	}
	FAIL_IF(image->is_compressed(), "The boot image can't be decompressed.");
	image->convert(Image::FORMAT_RGBA8);
	const Vector2 size(image->get_width(), image->get_height());

	// Either the whole window from the middle of the image, or the middle of the window from the whole image.
	Rect2 source(Vector2(), size);
	Rect2 target(((window - size) / 2).floor(), size);
	if (p_scale) {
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
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, 0);
	gl::TexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, size.width, size.height, 0, GL_RGBA, GL_UNSIGNED_BYTE, pixels.read().ptr());
	GLuint framebuffer = 0;
	gl::GenFramebuffers(1, &framebuffer);
	gl::BindFramebuffer(GL_READ_FRAMEBUFFER, framebuffer);
	gl::FramebufferTexture2D(GL_READ_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, 0);
	// The image's first row is its top, the window's its bottom.
	const Vector2 source_end = source.position + source.size;
	const Vector2 target_end = target.position + target.size;
	gl::BlitFramebuffer(source.position.x, source.position.y, source_end.x, source_end.y, target.position.x,
			window.height - target.position.y, target_end.x, window.height - target_end.y, GL_COLOR_BUFFER_BIT,
			p_use_filter ? GL_LINEAR : GL_NEAREST);
	gl::BindFramebuffer(GL_FRAMEBUFFER, 0);
	gl::DeleteFramebuffers(1, &framebuffer);
	gl::DeleteTextures(1, &texture);
	end_frame(true);
}

void RasterizerGLES3::end_frame(bool p_swap_buffers) {
	if (p_swap_buffers) {
		OS::get_singleton()->swap_buffers();
	} else {
		gl::Finish();
	}
}
