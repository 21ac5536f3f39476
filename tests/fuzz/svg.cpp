// SVG drawings, on a small raster, wherever they say that they lie.
#include "libraries/svg/svg.h"

#include "tests/fuzz/fuzz.h"

using namespace std::string_view_literals;

void make_seeds() {
	add_seed("<svg width='8mm' height='9' viewBox='0 0 9 9' preserveAspectRatio='xMidYMax slice'><g style='fill:#f00;stroke:rgb(1%,2%,3%)' "
			 "transform='rotate(45 1 2) scale(2)'><rect x='1' y='10%' width='5' height='6' rx='2'/></g></svg>"sv);
	// Gradient `b` has no stops and points to `a`, so drawing the stroke depends on following one
	// gradient to another.
	add_seed("<defs><linearGradient id='a' x1='1'><stop offset='.5' stop-color='red' /></linearGradient><radialGradient id='b' r='9' "
			 "xlink:href='#a'/></defs><circle r='5' fill='url(#a)' stroke='url(#b)'/><ellipse rx='5' ry='2em'/>"sv);
	add_seed("<path stroke='red' stroke-width='3' stroke-dasharray='5,3 1' stroke-dashoffset='4' stroke-linecap='round' "
			 "stroke-linejoin='round' d='M1 1h9v9H3zm3 3c1 2 3 4 5 6s1 2 3 4q1 2 3 4t5 6a5 4 30 1 0 5 6L-1-2'/>"sv);
	add_seed("<polygon fill-rule='evenodd' stroke='blue' points='1,2 3,4 5,1'/><polyline stroke-linecap='square' "
			 "stroke-miterlimit='9' stroke='#123' points='1 2 30 4 5 1e1 '/><line x1='3' y2='4' stroke-linejoin='bevel'/>"sv);
}

void read_input(const uint8_t *p_data, int p_size) {
	static constexpr int SIZE = 24;
	// The length goes along with the pointer, as the input has no closing zero. The parser must
	// cope with text that is not SVG at all, since its result is used without a test.
	SvgImage *image = svg_parse({ reinterpret_cast<const char *>(p_data), size_t(p_size) }, "px", 96);
	SvgRasterizer *rasterizer = svg_rasterizer_create();
	// Exactly 24 * 24 * 4 = 2304 bytes, in rows of 96, so a write beyond the raster leaves the
	// array, where the sanitizers can see it.
	uint8_t pixels[SIZE * SIZE * 4];
	svg_rasterize(rasterizer, image, 0, 0, 2, pixels, SIZE, SIZE, SIZE * 4);
	// Both objects are made anew for every input, so nothing carries over to the next.
	svg_rasterizer_delete(rasterizer);
	svg_delete(image);
}
