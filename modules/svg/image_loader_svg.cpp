/*
 * Turns the text of an SVG file into a picture: load_image() reads the rest of the file, and
 * _create_image() parses it, draws it at twice the wanted size and halves the result. Sizes are
 * checked before memory is taken for the pixels.
 */
#include "modules/svg/image_loader_svg.h"

#include "libraries/svg/svg.h"

// Drawn larger and then shrunk, which smooths edges further.
static constexpr int UPSAMPLING = 2;
static constexpr float DOTS_PER_INCH = 96;

// The document may say anything.
static int to_size(float p_pixels) { return p_pixels > 0 ? int(MIN(p_pixels, 1e6f)) : 0; }

Error ImageLoaderSVG::_create_image(const Ref<Image> &p_image, const PoolVector<uint8_t> &p_text, float p_scale) {
	// Owns the drawing, so each early return below frees it.
	std::unique_ptr<SvgImage, decltype(&svg_delete)> drawing(nullptr, &svg_delete);
	{
		const PoolVector<uint8_t>::Read r = p_text.read();
		drawing.reset(svg_parse({ reinterpret_cast<const char *>(r.ptr()), size_t(r.size()) }, "px", DOTS_PER_INCH));
	}
	FAIL_IF_V(!drawing, ERR_FILE_CORRUPT, "SVG Corrupted");

	// A width of 100 at scale 1.5 gives 300 here, and 150 after shrinking. The limits below apply
	// to the larger size.
	const int w = to_size(p_scale * drawing->width * UPSAMPLING), h = to_size(p_scale * drawing->height * UPSAMPLING);
	FAIL_IF_V(w > Image::MAX_WIDTH, ERR_PARAMETER_RANGE_ERROR,
			vformat("Can't create image from SVG with scale %s, the resulting image size exceeds max width.", rtos(p_scale)));
	FAIL_IF_V(h > Image::MAX_HEIGHT, ERR_PARAMETER_RANGE_ERROR,
			vformat("Can't create image from SVG with scale %s, the resulting image size exceeds max height.", rtos(p_scale)));
	// Less than 2 pixels would shrink to nothing. to_size() gives 0 for negative sizes and NaN,
	// which end here too.
	FAIL_IF_V(w < UPSAMPLING || h < UPSAMPLING, ERR_FILE_CORRUPT, "The SVG has no size.");

	PoolVector<uint8_t> pixels;
	const Error err = pixels.resize(w * h * 4);
	if (err != OK) {
		return err;
	}
	const std::unique_ptr<SvgRasterizer, decltype(&svg_rasterizer_delete)> rasterizer(svg_rasterizer_create(), &svg_rasterizer_delete);
	FAIL_IF_V(!rasterizer, ERR_OUT_OF_MEMORY);
	// The scale contains UPSAMPLING as well, so that the drawing fills the enlarged buffer.
	const bool is_drawn = svg_rasterize(rasterizer.get(), drawing.get(), 0, 0, p_scale * UPSAMPLING, pixels.write().ptr(), w, h, w * 4);
	FAIL_IF_V(!is_drawn, ERR_FILE_CORRUPT, "The SVG takes too much work to draw.");
	p_image->create(w, h, false, Image::FORMAT_RGBA8, pixels);
	// Halves both sides, so UPSAMPLING has to stay 2.
	p_image->shrink_x2();
	return OK;
}

Error ImageLoaderSVG::load_image(const Ref<Image> &p_image, FileAccess *p_file, bool p_force_linear, float p_scale) {
	PoolVector<uint8_t> text;
	const Error err = read_rest(p_file, text);
	return err == OK ? _create_image(p_image, text, p_scale) : err;
}

void ImageLoaderSVG::get_recognized_extensions(List<String> *p_extensions) const {
	p_extensions->push_back("svg");
	p_extensions->push_back("svgz");
}
