/*
 * Draws the shapes of an image into a bitmap of four bytes a pixel, smoothing their borders with
 * five scanlines a row. For each visible shape, fill and then stroke are flattened into `edges`.
 * `draw` sorts these, follows those that cross a scanline in `active`, sums up spans in `scanline`
 * and lets `blend_row` lay the paint over the row. Until `finish_pixels` runs at the end, colours
 * in the bitmap are multiplied by alpha. All steps share the members of one rasterizer, so it can
 * serve one drawing at a time. Once the budget `work` falls below zero, drawing stops early.
 */
#include "libraries/svg/svg_rasterizer.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <new>

// Each row of pixels is made of so many scanlines, each of which covers a pixel with this weight at most.
static constexpr int SCANLINES = 5;
// This is 51, so five full scanlines add up to exactly 255 and the byte of a pixel can't overflow.
static constexpr int MAX_WEIGHT = 255 / SCANLINES;

// What a drawing may cost: so much whatever its size, and so many shapes that cover all of it.
static constexpr int64_t FREE_WORK = int64_t(1) << 31;
static constexpr int MAX_LAYERS = 32;
static constexpr int WORK_PER_EDGE = 128;
static constexpr int WORK_PER_CROSSING = 8;

// 0 for what is no number.
static int to_byte(float p_value) { return p_value > 0 ? int(std::min(p_value, 255.0f)) : 0; }

// p_value / 255.
static int divide_255(int p_value) { return ((p_value + 1) * 257) >> 16; }

// Index 0 is red, in the lowest byte, and index 3 is alpha.
static uint8_t get_channel(SvgColor p_color, int p_index) { return uint8_t(p_color >> (8 * p_index)); }

// Null if there is no memory for the object.
SvgRasterizer *svg_rasterizer_create() { return new (std::nothrow) SvgRasterizer; }

void svg_rasterizer_delete(SvgRasterizer *p_rasterizer) { delete p_rasterizer; }

// False if the budget ran out. The bitmap then holds what was drawn until that point, finished
// like a complete picture.
bool svg_rasterize(SvgRasterizer *p_rasterizer, const SvgImage *p_image, float p_tx, float p_ty, float p_scale, uint8_t *r_pixels,
		int p_width, int p_height, int p_stride) {
	static constexpr float MIN_STROKE_WIDTH = 0.01f;
	SvgRasterizer &rasterizer = *p_rasterizer;
	rasterizer.bitmap = r_pixels;
	rasterizer.width = p_width;
	rasterizer.height = p_height;
	rasterizer.stride = p_stride;
	rasterizer.scanline.assign(p_width, 0);
	rasterizer.work = FREE_WORK + int64_t(p_width) * p_height * MAX_LAYERS;
	for (int y = 0; y < p_height; ++y) {
		// Row by row, since a stride may be longer than the row; the bytes between rows stay as
		// they are.
		memset(r_pixels + size_t(y) * p_stride, 0, size_t(p_width) * 4);
	}
	for (const SvgShape &shape : p_image->shapes) {
		if (rasterizer.work < 0) {
			break;
		}
		if (!shape.is_visible) {
			continue;
		}
		if (shape.fill.kind != SvgPaint::NONE) {
			rasterizer.flatten_fill(shape, p_scale);
			rasterizer.draw(shape.fill, shape.opacity, shape.is_even_odd, p_tx, p_ty, p_scale);
		}
		if (shape.stroke.kind != SvgPaint::NONE && shape.line.width * p_scale > MIN_STROKE_WIDTH) {
			rasterizer.flatten_stroke(shape, p_scale);
			// Strokes ignore the even-odd rule of the shape: where parts of an outline overlap, it
			// would cut holes.
			rasterizer.draw(shape.stroke, shape.opacity, false, p_tx, p_ty, p_scale);
		}
	}
	rasterizer.finish_pixels();
	rasterizer.bitmap = nullptr;
	rasterizer.width = rasterizer.height = rasterizer.stride = 0;
	return rasterizer.work >= 0;
}

// Paints.

static SvgColor apply_opacity(SvgColor p_color, float p_opacity) {
	// Out of 256 rather than 255, so that a shift can divide and an opacity of 1 changes nothing.
	// At 0.5 the factor is 128 and an alpha of 255 becomes 127.
	const int factor = int(std::clamp(p_opacity, 0.0f, 1.0f) * 256);
	return (p_color & 0xffffff) | SvgColor((get_channel(p_color, 3) * factor) >> 8) << 24;
}

static SvgColor mix(SvgColor p_a, SvgColor p_b, float p_t) {
	const int factor = int(std::clamp(p_t, 0.0f, 1.0f) * 256);
	SvgColor color = 0;
	for (int i = 0; i < 4; ++i) {
		color |= SvgColor((get_channel(p_a, i) * (256 - factor) + get_channel(p_b, i) * factor) >> 8) << (8 * i);
	}
	return color;
}

// Turns a gradient into a table of 256 colours, so that a pixel costs one lookup. It needs at
// least one stop. The colours are not yet multiplied by alpha; `blend_row` does that.
static void prepare_paint(const SvgPaint &p_paint, float p_opacity, SvgCachedPaint &r_paint) {
	r_paint.kind = p_paint.kind;
	if (p_paint.kind == SvgPaint::COLOR) {
		r_paint.colors[0] = apply_opacity(p_paint.color, p_opacity);
		return;
	}
	r_paint.transform = p_paint.gradient.transform;
	const std::vector<SvgGradientStop> &stops = *p_paint.gradient.stops;
	SvgColor color = apply_opacity(stops[0].color, p_opacity);
	int index = to_byte(stops[0].offset * 255);
	std::fill_n(r_paint.colors, index, color);
	for (size_t i = 1; i < stops.size(); ++i) {
		const SvgColor next_color = apply_opacity(stops[i].color, p_opacity);
		const int next_index = to_byte(stops[i].offset * 255);
		const float step = 1.0f / (next_index - index);
		// If a stop doesn't lie beyond the last one, this loop makes no turn, the step goes unused
		// and the colour changes abruptly.
		for (float t = 0; index < next_index; ++index, t += step) {
			r_paint.colors[index] = mix(color, next_color, t);
		}
		color = next_color;
	}
	// The index is 255 at most, so the last entry is set here at the latest.
	std::fill(r_paint.colors + index, std::end(r_paint.colors), color);
}

// Both ends are included; a row without coverage comes with p_min above p_max and is left alone.
// The position of a pixel is taken back to the units of the image before the gradient's transform
// is applied.
void SvgRasterizer::blend_row(int p_y, int p_min, int p_max, const SvgCachedPaint &p_paint, float p_tx, float p_ty, float p_scale) {
	uint8_t *pixel = bitmap + size_t(p_y) * stride + size_t(p_min) * 4;
	const SvgTransform &transform = p_paint.transform;
	const float y = (p_y - p_ty) / p_scale;
	const uint8_t *coverage = scanline.data();
	SvgColor color = p_paint.colors[0];
	for (int i = p_min; i <= p_max; ++i, pixel += 4) {
		if (coverage[i] == 0) {
			continue;
		}
		if (p_paint.kind != SvgPaint::COLOR) {
			const SvgVector at = transform.apply({ (i - p_tx) / p_scale, y });
			const float distance = p_paint.kind == SvgPaint::LINEAR_GRADIENT ? at.y : std::sqrt(at.x * at.x + at.y * at.y);
			// Clamping to a byte continues the first and the last colour beyond the ends of the
			// gradient.
			color = p_paint.colors[to_byte(distance * 255)];
		}
		const int alpha = divide_255(coverage[i] * get_channel(color, 3));
		if (alpha == 255) {
			memcpy(pixel, &color, 4);
			continue;
		}
		const int rest = 255 - alpha;
		for (int channel = 0; channel < 3; ++channel) {
			// The bitmap's own colour is already multiplied by alpha, the new one is not. No
			// channel gets larger than the alpha, which `finish_pixels` relies on.
			pixel[channel] = uint8_t(divide_255(get_channel(color, channel) * alpha) + divide_255(rest * pixel[channel]));
		}
		pixel[3] = uint8_t(alpha + divide_255(rest * pixel[3]));
	}
}

// Scanlines.

void SvgRasterizer::draw(const SvgPaint &p_paint, float p_opacity, bool p_is_even_odd, float p_tx, float p_ty, float p_scale) {
	// Charged before the sort, so that a shape with too many edges is dropped before it costs
	// time.
	work -= int64_t(edges.size()) * WORK_PER_EDGE;
	if (edges.empty() || work < 0) {
		return;
	}
	float bottom = 0;
	for (SvgEdge &edge : edges) {
		edge.x0 += p_tx;
		edge.x1 += p_tx;
		// From here on y counts scanlines while x stays in pixels, so a slope is the way in x for
		// each scanline. This changes the edges in place: they have to be flattened anew for each
		// call.
		edge.y0 = (edge.y0 + p_ty) * SCANLINES;
		edge.y1 = (edge.y1 + p_ty) * SCANLINES;
		bottom = std::max(bottom, edge.y1);
	}
	std::sort(edges.begin(), edges.end(), [](const SvgEdge &p_a, const SvgEdge &p_b) { return p_a.y0 < p_b.y0; });
	SvgCachedPaint paint;
	prepare_paint(p_paint, p_opacity, paint);

	const int first_row = int(std::clamp(edges[0].y0 / SCANLINES, 0.0f, float(height)));
	const int end_row = int(std::ceil(std::min(bottom / SCANLINES, float(height))));
	active.clear();
	size_t next_edge = 0;
	for (int y = first_row; y < end_row && work >= 0; ++y) {
		std::fill(scanline.begin(), scanline.end(), 0);
		// An empty range, which `fill_span` widens. If nothing is filled, it stays empty.
		int min = width, max = 0;
		for (int i = 0; i < SCANLINES; ++i) {
			const float center = float(y * SCANLINES + i) + 0.5f;
			// Has to come before new edges enter, because their x is already the one at this
			// centre.
			step_active_edges(center);

			entering.clear();
			for (; next_edge < edges.size() && edges[next_edge].y0 <= center; ++next_edge) {
				const SvgEdge &edge = edges[next_edge];
				// An edge counts from y0 up to but without y1, so two edges that meet at a centre
				// are not both crossed. One from 10 to 20 is met at 10.5 to 19.5, ten scanlines or
				// two rows. Edges that fall between two centres are passed over for good.
				if (edge.y1 > center) {
					const float slope = (edge.x1 - edge.x0) / (edge.y1 - edge.y0);
					const float x = edge.x0 + slope * (center - edge.y0);
					// A steep slope of an edge that ends before the next scanline is never followed.
					const float step = std::clamp(slope, -1e13f, 1e13f);
					entering.push_back({ int64_t(std::floor(x * 1024)), int64_t(step * 1024), edge.y1, edge.direction });
				}
			}
			if (!entering.empty()) {
				const auto is_before = [](const SvgActiveEdge &p_a, const SvgActiveEdge &p_b) { return p_a.x < p_b.x; };
				std::sort(entering.begin(), entering.end(), is_before);
				merged.resize(entering.size() + active.size());
				std::merge(entering.begin(), entering.end(), active.begin(), active.end(), merged.begin(), is_before);
				active.swap(merged);
			}
			add_coverage(p_is_even_odd, min, max);
			work -= int64_t(active.size()) * WORK_PER_CROSSING;
		}
		min = std::max(min, 0);
		max = std::min(max, width - 1);
		// Even a row where nothing is filled costs something, as its coverage has to be cleared.
		work -= std::max(max - min, 0) + width / 16;
		blend_row(y, min, max, paint, p_tx, p_ty, p_scale);
	}
}

// Drops the edges that have ended, moves the others and keeps them in the order of x.
void SvgRasterizer::step_active_edges(float p_center) {
	size_t count = 0;
	for (const SvgActiveEdge &edge : active) {
		if (edge.ey > p_center) {
			active[count] = edge;
			active[count++].x += edge.dx;
		}
	}
	active.resize(count);

	// Few edges cross from one scanline to the next, unless someone means to draw a tangle.
	size_t moves_left = count * 16;
	for (size_t i = 1; i < count; ++i) {
		const SvgActiveEdge edge = active[i];
		size_t to = i;
		for (; to > 0 && active[to - 1].x > edge.x; --to) {
			active[to] = active[to - 1];
		}
		active[to] = edge;
		// Insertion is quick while the order hardly changes, but quadratic for a tangle. After 16
		// moves per edge on average a real sort takes over. Comparing before subtracting keeps the
		// unsigned budget from wrapping around.
		if (i - to > moves_left) {
			std::stable_sort(
					active.begin(), active.end(), [](const SvgActiveEdge &p_a, const SvgActiveEdge &p_b) { return p_a.x < p_b.x; });
			break;
		}
		moves_left -= i - to;
	}
}

// Relies on `active` being in the order of x. With edges at 10, 20, 30 and 40 and the directions
// 1, 1, -1, -1, the even-odd rule fills 10 to 20 and 30 to 40, the other one 10 to 40.
void SvgRasterizer::add_coverage(bool p_is_even_odd, int &r_min, int &r_max) {
	if (p_is_even_odd) {
		for (size_t i = 0; i + 1 < active.size(); i += 2) {
			fill_span(active[i].x, active[i + 1].x, r_min, r_max);
		}
		return;
	}
	int winding = 0;
	int64_t from = 0;
	for (const SvgActiveEdge &edge : active) {
		if (winding == 0) {
			from = edge.x;
		}
		winding += edge.direction;
		if (winding == 0) {
			fill_span(from, edge.x, r_min, r_max);
		}
	}
}

// Ends are in 1/1024 pixels. From 2.25 to 5.5, pixel 2 gets 38 (three quarters of 51), pixels 3
// and 4 get 51 and pixel 5 gets 25.
void SvgRasterizer::fill_span(int64_t p_from, int64_t p_to, int &r_min, int &r_max) {
	int64_t first = p_from >> 10, last = p_to >> 10;
	if (first >= width || last < 0) {
		return;
	}
	r_min = std::min(r_min, int(std::max<int64_t>(first, 0)));
	r_max = std::max(r_max, int(std::min<int64_t>(last, width - 1)));
	if (first == last) {
		scanline[first] += uint8_t(((p_to - p_from) * MAX_WEIGHT) >> 10);
		return;
	}
	if (first >= 0) {
		scanline[first] += uint8_t(((1024 - (p_from & 1023)) * MAX_WEIGHT) >> 10);
	} else {
		// A span that begins left of the picture fills from pixel 0, as the loop below starts one
		// further on.
		first = -1;
	}
	if (last < width) {
		scanline[last] += uint8_t(((p_to & 1023) * MAX_WEIGHT) >> 10);
	} else {
		last = width;
	}
	// Through pointers of its own, which writing bytes can't change.
	for (uint8_t *pixel = scanline.data() + first + 1, *end = scanline.data() + last; pixel < end; ++pixel) {
		*pixel += MAX_WEIGHT;
	}
}

// Pixels.

// While shapes are drawn over each other, colours are multiplied by alpha.
void SvgRasterizer::finish_pixels() {
	for (int y = 0; y < height; ++y) {
		uint8_t *pixel = bitmap + size_t(y) * stride;
		for (int x = 0; x < width; ++x, pixel += 4) {
			if (const int alpha = pixel[3]; alpha != 0 && alpha != 255) {
				for (int channel = 0; channel < 3; ++channel) {
					// Can't exceed 255, since no channel is larger than alpha.
					pixel[channel] = uint8_t(pixel[channel] * 255 / alpha);
				}
			}
		}
	}
	// Gives transparent pixels the mean colour of their visible neighbours, or else scaling the
	// picture with a filter would mix black into its borders. It needs the divided colours of the
	// loop above. Alpha stays 0, so a pixel coloured here is no source for the next one.
	for (int y = 0; y < height; ++y) {
		uint8_t *pixel = bitmap + size_t(y) * stride;
		for (int x = 0; x < width; ++x, pixel += 4) {
			if (pixel[3] != 0) {
				continue;
			}
			int sum[3] = {};
			int count = 0;
			const auto add = [&](bool p_exists, ptrdiff_t p_offset) {
				if (p_exists && pixel[p_offset + 3] != 0) {
					for (int channel = 0; channel < 3; ++channel) {
						sum[channel] += pixel[p_offset + channel];
					}
					++count;
				}
			};
			add(x > 0, -4);
			add(x + 1 < width, 4);
			add(y > 0, -ptrdiff_t(stride));
			add(y + 1 < height, stride);
			for (int channel = 0; channel < 3 && count > 0; ++channel) {
				pixel[channel] = uint8_t(sum[channel] / count);
			}
		}
	}
}
