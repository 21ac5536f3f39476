// SVG drawings: what the reader makes of documents, and the pixels.
#include "core/files/file_access_memory.h"
#include "core/resources/image_loader.h"
#include "libraries/svg/svg.h"
#include "modules/svg/register_types.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

namespace {

// Parses and rasterizes one document in its constructor. After that the accessors merely read the
// result, so a check can look at the parsed shapes and at the pixels of the same drawing.
class Drawing {
	// The parsed image has to go back through svg_delete. A function pointer as deleter has no
	// usable default, which is why the constructor passes it next to the image.
	std::unique_ptr<SvgImage, decltype(&svg_delete)> _image;
	std::vector<uint8_t> _pixels;
	int _width;

public:
	// With offset 0, scale 1 and px at 96 dpi, one unit of a drawing without a viewBox is one
	// pixel. The buffer starts zeroed and has four bytes per pixel; a drawing larger than p_width
	// by p_height does not enlarge it.
	explicit Drawing(const std::string &p_text, int p_width = 8, int p_height = 8) :
			_image(svg_parse(p_text, "px", 96), &svg_delete), _pixels(p_width * p_height * 4), _width(p_width) {
		SvgRasterizer *rasterizer = svg_rasterizer_create();
		// A stride of p_width * 4 leaves no padding between rows. get_pixel() and get_rows() rely
		// on that when they index the buffer.
		svg_rasterize(rasterizer, _image.get(), 0, 0, 1, _pixels.data(), p_width, p_height, p_width * 4);
		svg_rasterizer_delete(rasterizer);
	}

	const SvgImage &get_image() const { return *_image; }
	const uint8_t *get_pixel(int p_x, int p_y) const { return &_pixels[(p_y * _width + p_x) * 4]; }
	// Gives red, green, blue and alpha as two hex digits each, so opaque red reads ff0000ff. The
	// nine chars are eight digits and the terminator.
	std::string get_color(int p_x, int p_y) const {
		char text[9];
		const uint8_t *pixel = get_pixel(p_x, p_y);
		snprintf(text, sizeof(text), "%02x%02x%02x%02x", pixel[0], pixel[1], pixel[2], pixel[3]);
		return text;
	}
	// '#' for what is covered by half or more.
	std::string get_rows() const {
		std::string rows;
		for (size_t i = 0; i < _pixels.size() / 4; ++i) {
			// Puts a space before the first pixel of a row, except the very first: at a width of 8
			// that is before pixels 8, 16, 24 and so on.
			rows += i > 0 && i % _width == 0 ? " " : "";
			// Looks at alpha alone, whatever the colour. The limit of 115 out of 255 sits a little
			// below half, so a pixel cut in two by a diagonal, with an alpha near 127, still
			// counts as covered and small rounding differences do not flip it.
			rows += _pixels[i * 4 + 3] > 115 ? '#' : '.';
		}
		return rows;
	}
};

// The size matches the default buffer of Drawing, and without a viewBox the coordinates of the
// elements are pixel positions.
std::string in_svg(const std::string &p_elements) { return "<svg width='8' height='8'>" + p_elements + "</svg>"; }

} // namespace

// Odd sizes have set results: a width of 0 draws nothing, a corner radius of 9 on a square of 8 is
// cut down to 4 and gives a disc, and a radius of -3 draws like 3.
TEST(Svg, DrawsShapes) {
	const struct {
		// In the paths, an L before the first M draws nothing, and an m after z starts from the
		// point the closed outline began at: m1,1 after M1 1 lands on 2,2. Arc flags may stand
		// without spaces, so 006 0 is two flags and the point 6,0. An arc whose radius is too
		// small for its ends is enlarged, here from 1 to 3, and one with a radius of 0 becomes a
		// straight line. Transforms with missing numbers or without a closing bracket are passed
		// over.
		const char *elements;
		// Eight rows of eight pixels, top row first. Dashes show how to work one out: with a dash
		// of 2 and an offset of -1 the pattern starts one unit late, so the line is empty at 0,
		// covered at 1 and 2, empty at 3 and 4, covered at 5 and 6. Where two outlines run the
		// same way round, the inner one becomes a hole only under evenodd.
		const char *rows;
	} cases[] = {
		{ "<rect x='1' y='2' width='3' height='4'/>", "........ ........ .###.... .###.... .###.... .###.... ........ ........" },
		{ "<rect x='1' y='2' width='0' height='4'/>", "........ ........ ........ ........ ........ ........ ........ ........" },
		{ "<rect width='8' height='8' rx='9'/>", "..####.. .######. ######## ######## ######## ######## .######. ..####.." },
		{ "<circle cx='4' cy='4' r='-3'/>", "........ ..####.. .######. .######. .######. .######. ..####.. ........" },
		{ "<ellipse cx='4' cy='4' rx='4' ry='2'/>", "........ ........ .######. ######## ######## .######. ........ ........" },
		{ "<line y1='4' x2='8' y2='4' stroke='red' stroke-width='2'/>",
				"........ ........ ........ ######## ######## ........ ........ ........" },
		{ "<polygon points='0,0 8,0 8,8 '/>", "######## .####### ..###### ...##### ....#### .....### ......## .......#" },
		{ "<polyline points='1,1 7,1 7,7' fill='none' stroke='red' stroke-width='2'/>",
				".####### .####### ......## ......## ......## ......## ......## ........" },

		{ "<path d='L 9 9 M1 1h6v6H1z m1,1 2 0 0 2-2 0'/>", "........ .######. .######. .######. .######. .######. .######. ........" },
		{ "<path fill-rule='evenodd' d='M1 1h6v6H1z m1,1 2 0 0 2-2 0'/>",
				"........ .######. .#..###. .#..###. .######. .######. .######. ........" },
		{ "<path d='M0 8C0 0 8 0 8 8'/>", "........ ........ ..####.. .######. .######. ######## ######## ########" },
		{ "<path d='M0 4Q2 0 4 4T8 4'/>", "........ ........ .##..... ####.... ....#### .....##. ........ ........" },
		{ "<path d='M0 4C0 0 4 0 4 4S8 8 8 4'/>", "........ .##..... ####.... ####.... ....#### ....#### .....##. ........" },
		{ "<path d='M1 4a3 3 0 0 1 6 0'/>", "........ ..####.. .######. .######. ........ ........ ........ ........" },
		{ "<path d='M1 4a1 1 0 006 0'/>", "........ ........ ........ ........ .######. .######. ..####.. ........" },
		{ "<path d='M4 0A4 4 0 1.0 1.0 0 4L4 4'/>", "....##.. ....###. ....#### ....#### ######## ######## .######. ..####.." },
		{ "<path d='M0 0A0 4 0 0 0 8 8V0'/>", "######## .####### ..###### ...##### ....#### .....### ......## .......#" },

		{ "<g transform='translate(4 4) rotate(90)'><rect width='4' height='2'/></g>",
				"........ ........ ........ ........ ..##.... ..##.... ..##.... ..##...." },
		{ "<g transform='rotate(180 4 4)'><rect transform='scale(2)' width='1' height='2'/></g><rect width='1' height='1'/>",
				"#....... ........ ........ ........ ......## ......## ......## ......##" },
		{ "<g transform='matrix(1 2 3) scale() scale(2'><rect width='1' height='1'/></g>",
				"#....... ........ ........ ........ ........ ........ ........ ........" },

		{ "<path d='M2 4H6' stroke='red' stroke-width='2' stroke-linecap='square'/>",
				"........ ........ ........ .######. .######. ........ ........ ........" },
		{ "<path d='M0 4H8' stroke='red' stroke-width='2' stroke-dasharray='2 1'/>",
				"........ ........ ........ ##.##.## ##.##.## ........ ........ ........" },
		{ "<path d='M0 4H8' stroke='red' stroke-width='2' stroke-dasharray='2' stroke-dashoffset='-1'/>",
				"........ ........ ........ .##..##. .##..##. ........ ........ ........" },
		{ "<path d='M2 2H6V6H2z' fill='none' stroke='red' stroke-width='2' stroke-linejoin='miter'/>",
				"........ .######. .######. .##..##. .##..##. .######. .######. ........" },

		{ "<defs><rect width='8' height='8'/></defs><clipPath><rect width='1' height='1'/></clipPath>",
				"#....... ........ ........ ........ ........ ........ ........ ........" },
		{ "<!-- > <rect width='8' height='8'/> --><rect width='1' height='1'/>",
				"#....... ........ ........ ........ ........ ........ ........ ........" },
		{ "<g display='none'><rect width='8' height='8' display='inline'/></g><rect style='stroke: none; fill : none ;' width='8' "
		  "height='8'/>",
				"........ ........ ........ ........ ........ ........ ........ ........" },
	};
	for (const auto &test : cases) {
		EXPECT_EQ(Drawing(in_svg(test.elements)).get_rows(), test.rows) << test.elements;
	}
}

// Lengths are turned into pixels at 96 to the inch, so 10mm is 10 / 25.4 * 96 = 37.795. With a
// viewBox but no size the drawing takes the size of the viewBox, and with neither it takes that of
// its content.
TEST(Svg, ReadsSizesAndColors) {
	const struct {
		const char *attributes;
		float width, height;
		// Where the 10 by 10 square ends up. Without preserveAspectRatio the viewBox is stretched
		// to 100 by 50. With meet the smaller factor, 5, holds for both axes and the 50 left over
		// is split, giving x from 25 to 75. With slice the larger factor, 10, holds, and YMax
		// moves the overhang to the top, giving y from -50 to 50.
		SvgBounds square;
	} sizes[] = {
		{ "width='10mm' height='1in'", 37.795f, 96, { 0, 0, 10, 10 } },
		{ "width='100' height='50' viewBox='0 0 10 10'", 100, 50, { 0, 0, 100, 50 } },
		{ "width='100' height='50' viewBox='0,0,10,10' preserveAspectRatio='xMidYMid meet'", 100, 50, { 25, 0, 75, 50 } },
		{ "width='100' height='50' viewBox='0 0 10 10' preserveAspectRatio='xMaxYMax slice'", 100, 50, { 0, -50, 100, 50 } },
		{ "viewBox='-10 0 20 40'", 20, 40, { 10, 0, 20, 10 } },
		{ "", 10, 10, { 0, 0, 10, 10 } },
	};
	for (const auto &test : sizes) {
		const Drawing drawing("<svg " + std::string(test.attributes) + "><rect width='10' height='10'/></svg>");
		EXPECT_NEAR(drawing.get_image().width, test.width, 0.001f) << test.attributes;
		EXPECT_NEAR(drawing.get_image().height, test.height, 0.001f) << test.attributes;
		// Bounds are in pixels of the finished drawing, after the viewBox is applied. They do not
		// depend on the 8 by 8 buffer, which is smaller than most of these drawings.
		const SvgBounds &bounds = drawing.get_image().shapes[0].bounds;
		EXPECT_NEAR(bounds.min_x, test.square.min_x, 0.001f) << test.attributes;
		EXPECT_NEAR(bounds.min_y, test.square.min_y, 0.001f) << test.attributes;
		EXPECT_NEAR(bounds.max_x, test.square.max_x, 0.001f) << test.attributes;
		EXPECT_NEAR(bounds.max_y, test.square.max_y, 0.001f) << test.attributes;
	}

	const struct {
		const char *fill;
		// Percentages and alpha are cut off, not rounded: 50% of 255 is 127.5 and gives 7f, 12.5%
		// is 31.875 and gives 1f. Three digits are doubled, so abc is aabbcc, but four digits are
		// not taken as a colour with alpha and give black. Names are matched with their case, and
		// one that is not known gives the grey 808080.
		SvgColor color; // Alpha, blue, green, red.
	} colors[] = {
		{ "#abc", 0xffccbbaa },
		{ " #0102Fe", 0xfffe0201 },
		{ "#abcd", 0xff000000 },
		{ "rgb(1, 2,3)", 0xff030201 },
		{ "rgb(100%,50%,0%)", 0xff007fff },
		{ "rgb(12.5%, 50.2%, 100%)", 0xffff801f },
		{ "rgb(300,0,0)", 0xff00012c },
		{ "green", 0xff008000 },
		{ "yellowgreen", 0xff32cd9a },
		{ "Red", 0xff808080 },
		{ "currentColor", 0xff808080 },
		{ "transparent", 0 },
		{ "rgba(255, 0, 1, 0.5)", 0x7f0100ff },
		{ "rgba(0,0,0,20%)", 0x33000000 },
		{ "rgba(1,2,3)", 0xff030201 },
	};
	for (const auto &test : colors) {
		const Drawing drawing(in_svg("<rect width='1' height='1' fill='" + std::string(test.fill) + "'/>"));
		EXPECT_EQ(drawing.get_image().shapes[0].fill.color, test.color) << test.fill;
	}

	// A child's opacity takes the place of its parent's.
	const Drawing drawing(in_svg("<g opacity='.5'><rect width='8' height='8' fill='red' opacity='5e-1'/></g>"));
	// Multiplying the two opacities would give 0.25 and an alpha of 3f; 7f is 0.5 taken once. The
	// child writes it as 5e-1, so exponents are read as well.
	EXPECT_EQ(drawing.get_color(1, 1), "ff00007f");
}

TEST(Svg, DrawsGradients) {
	// Opaque red holds up to 30% and fully transparent blue from 70% on. The two blend between
	// these, and halfway both the red and the alpha are close to 80.
	const std::string stops = "<stop offset='30%' stop-color='red' /><stop offset='0.7' stop-color='blue' stop-opacity='0' />";
	const struct {
		std::string gradient;
		// Colours at pixels 0, 50 and 99. The checks compare alpha at all three and red at the
		// middle one; the other digits are there for the reader. A gradient that refers to another
		// takes its stops but keeps its own x1 and x2. Two that refer to each other, or a missing
		// one, leave the square unpainted.
		const char *first, *middle, *last;
	} cases[] = {
		{ "<linearGradient id='a'>" + stops + "</linearGradient>", "ff0000ff", "80007f80", "0000ff00" },
		{ "<linearGradient id='b'>" + stops + "</linearGradient><linearGradient id='a' x1='100%' x2='0%' xlink:href='#b'/>", "0000ff00",
				"7f008081", "ff0000ff" },
		{ "<linearGradient id='a' x1='1' x2='0'>" + stops + "</linearGradient>", "0000ff00", "7f008081", "ff0000ff" },
		{ "<linearGradient id='a' gradientTransform='translate(1) scale(-1 1)'>" + stops + "</linearGradient>", "0000ff00", "7f008081",
				"ff0000ff" },
		{ "<linearGradient id='a' gradientUnits='userSpaceOnUse' x1='0' x2='10' gradientTransform='translate(50) scale(5)'>" + stops +
						"</linearGradient>",
				"ff0000ff", "ff0000ff", "0000ff00" },
		{ "<radialGradient id='a'><stop offset='.5' stop-color='#102030' /></radialGradient>", "102030ff", "102030ff", "102030ff" },
		{ "<linearGradient id='a' xlink:href='#b'/><linearGradient id='b' xlink:href='#a'/>", "00000000", "00000000", "00000000" },
		{ "", "00000000", "00000000", "00000000" },
	};
	for (const auto &test : cases) {
		// The square is 100 pixels wide, so a pixel's x is its percentage along the gradient. In
		// user space, x from 0 to 10 scaled by 5 and moved by 50 covers pixels 50 to 100, which
		// puts the red stop at 65 and leaves pixel 50 fully red.
		const std::string square = "<rect width='100' height='1' fill='url(#a)'/>";
		const std::string gradients = "<defs>" + test.gradient + "</defs>";
		// Wherever the gradients stand.
		for (const std::string &elements : { gradients + square, "<g>" + square + "</g>" + gradients }) {
			const Drawing drawing("<svg width='100' height='1'>" + elements + "</svg>", 100, 1);
			EXPECT_EQ(drawing.get_pixel(0, 0)[3], std::stoi(std::string(test.first).substr(6), nullptr, 16)) << elements;
			// The centre of pixel 50 lies at 50.5%, not exactly halfway between the stops, hence
			// the tolerance of 3.
			EXPECT_NEAR(drawing.get_pixel(50, 0)[0], std::stoi(std::string(test.middle).substr(0, 2), nullptr, 16), 3) << elements;
			EXPECT_NEAR(drawing.get_pixel(50, 0)[3], std::stoi(std::string(test.middle).substr(6), nullptr, 16), 3) << elements;
			EXPECT_EQ(drawing.get_pixel(99, 0)[3], std::stoi(std::string(test.last).substr(6), nullptr, 16)) << elements;
		}
	}
}

TEST(Svg, GivesTransparentPixelsTheColorBesideThem) {
	const Drawing drawing(in_svg("<rect width='1' height='8' fill='red'/><rect x='2' width='1' height='8' fill='blue'/>"));
	EXPECT_EQ(drawing.get_color(0, 4), "ff0000ff");
	// Column 1 lies between red and blue and gets their mean, 255 / 2 = 127 or 7f for each, with
	// an alpha of 0. Column 3 has only blue beside it. Column 4 touches nothing painted and stays
	// zero, so the colour spreads by one pixel. Without it, filtered sampling would mix black into
	// the edges.
	EXPECT_EQ(drawing.get_color(1, 4), "7f007f00");
	EXPECT_EQ(drawing.get_color(3, 4), "0000ff00");
	EXPECT_EQ(drawing.get_color(4, 4), "00000000");
}

// There is nothing to compare here: a case passes when parsing, rasterizing and freeing come to an
// end. Dashes of length 1 on a line of 1e12 units, for example, must not be walked one by one.
TEST(Svg, EndsWithWhateverItIsGiven) {
	std::string groups, tangle = "M0 0";
	for (int i = 0; i < 200; ++i) {
		// The groups are never closed, so the reader gets 200 open levels before the end of the
		// enclosing element.
		groups += "<g fill='red'>";
		// Runs between the top and bottom edges, L0 0, L1 8, L2 0 and so on, with x going round
		// from 0 to 6, so the segments cross one another many times.
		tangle += "L" + std::to_string(i % 7) + (i % 2 ? " 8" : " 0");
	}
	const std::string cases[] = {
		"<path d='M0 4H1e12' stroke='red' stroke-dasharray='1'/>",
		"<path d='M-1e30 4H1e999V-1e38z' stroke='red' stroke-width='1e30' stroke-linejoin='round' stroke-linecap='round'/>",
		"<path d='M0 0C1e37 1e37 -1e37 1e37 8 8' stroke='red' stroke-dasharray='3e38 3e38 1' stroke-dashoffset='-1'/>",
		"<path d='M0 0A1e38 1e-5 1e38 1 0 1e38 8' stroke='red'/>",
		"<g transform='scale(1e38) scale(1e38)'><circle r='1' stroke='red' stroke-dasharray='1'/></g>",
		"<path stroke='red' stroke-width='1e6' stroke-linejoin='round' d='" + tangle + "'/>",
		groups,
		"<g style='" + std::string(1000, ';') + "style:style:style:fill:red' transform='scale(scale(scale(1 2 3)",
		"<",
	};
	for (const std::string &test : cases) {
		Drawing drawing(in_svg(test));
	}
}

TEST(Svg, LoadsAsImage) {
	const struct {
		const char *text;
		float scale;
		// Sizes are multiplied by the scale and cut off to whole pixels: 10.7 gives 10, and one
		// inch at 0.5 gives 48. A width of 8192 is still accepted. The check against the limit has
		// to come while the size is a float, as 1e30 does not fit an int.
		Error error;
		int width, height;
		const char *report;
	} cases[] = {
		{ "<svg width='10.7' height='50'/>", 1, OK, 10, 50, "" },
		{ "<svg width='1in' height='1in'/>", 0.5, OK, 48, 48, "" },
		{ "<svg width='8192' height='1'/>", 1, OK, 8192, 1, "" },
		{ "<svg width='9000' height='1'/>", 1, ERR_PARAMETER_RANGE_ERROR, 0, 0,
				"Condition \"w > Image::MAX_WIDTH\" is true. Returned: ERR_PARAMETER_RANGE_ERROR: Can't create image from SVG with scale "
				"1, the "
				"resulting image size exceeds max width." },
		{ "<svg width='1' height='1e30'/>", 2, ERR_PARAMETER_RANGE_ERROR, 0, 0, "scale 2, the resulting image size exceeds max height." },
		{ "\x1f\x8b not a drawing", 1, ERR_FILE_CORRUPT, 0, 0, "The SVG has no size." },
		{ "", 1, ERR_FILE_CORRUPT, 0, 0, "The SVG has no size." },
	};
	Reports reports;
	Silence silence;
	register_svg_types();
	for (const auto &test : cases) {
		FileAccessMemory file;
		file.open_custom(reinterpret_cast<const uint8_t *>(test.text), int(strlen(test.text)));
		const Ref<Image> image(memnew(Image));
		// The data comes from memory, so no file of that name has to exist. The upper-case ending
		// shows that the loader is found whatever the case.
		EXPECT_EQ(ImageLoader::load_image("a.SVGZ", image, &file, false, test.scale), test.error) << test.text;
		EXPECT_EQ(image->get_width(), test.width) << test.text;
		EXPECT_EQ(image->get_height(), test.height) << test.text;
		// gtest evaluates the streamed part only when the check fails, so in a passing case the
		// reports are still there for the next line to take.
		EXPECT_TRUE(reports.has(test.report)) << reports.take();
		EXPECT_EQ(reports.take().empty(), test.error == OK) << test.text;
	}
	unregister_svg_types();
}
