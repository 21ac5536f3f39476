/*
 * Draws the theme's pictures in software. For each shape, draw_theme_image() visits the pixels
 * within get_bounds(), and get_coverage() turns the distance from a pixel's centre to the shape's
 * edge into an alpha value. Distances are measured at the normal size and scaled at the end, so
 * edges stay sharp at other sizes. Shapes are blended in order on a canvas of floats, which
 * becomes bytes last.
 */
#include "scene/gui/default_theme/theme_images.h"

#include <vector>

namespace default_theme {

// From a point to the edge of a rectangle with round corners; negative inside.
static float get_box_distance(const Vector2 &p_point, const float *p_box) {
	const Vector2 half(p_box[2] / 2, p_box[3] / 2);
	// A radius above half the shorter side is cut down to it, which gives round ends.
	const float radius = MIN(p_box[4], MIN(half.x, half.y));
	const Vector2 center(p_box[0] + half.x, p_box[1] + half.y);
	// Measured from the centre of the corner's circle. For a box from 2 to 14 with radius 2.5, the
	// point (15, 8) gives (3.5, -3.5), and 3.5 + 0 - 2.5 = 1 outside.
	const Vector2 beyond = (p_point - center).abs() - half + Vector2(radius, radius);
	return Vector2(MAX(beyond.x, 0.0f), MAX(beyond.y, 0.0f)).length() + MIN(MAX(beyond.x, beyond.y), 0.0f) - radius;
}

static float get_line_distance(const Vector2 &p_point, const Vector2 &p_from, const Vector2 &p_to) {
	const Vector2 along = p_to - p_from;
	// Clamping makes the ends round. The two points must differ, or this divides by zero.
	const float at = CLAMP((p_point - p_from).dot(along) / along.length_squared(), 0.0f, 1.0f);
	return p_point.distance_to(p_from + along * at);
}

static float get_triangle_distance(const Vector2 &p_point, const float *p_corners) {
	float distance = -INFINITY;
	for (int i = 0; i < 3; ++i) {
		const Vector2 from(p_corners[i * 2], p_corners[i * 2 + 1]), to(p_corners[(i + 1) % 3 * 2], p_corners[(i + 1) % 3 * 2 + 1]);
		// Positive on the outer side of a clockwise edge; the largest of the three decides.
		distance = MAX(distance, (p_point - from).cross((to - from) / from.distance_to(to)));
	}
	return distance;
}

// The round ends are those of a line.
static float get_arc_distance(const Vector2 &p_point, const float *p_arc) {
	const Vector2 center(p_arc[0], p_arc[1]);
	const float radius = p_arc[2], from = p_arc[3], to = p_arc[4];
	const Vector2 offset = p_point - center;
	float angle = float(std::atan2(offset.y, offset.x) / Math_TAU);
	// Brings the angle into the turn that begins at `from`. With an arc from 0.05 to 0.85,
	// straight up is -0.25, becomes 0.75 and lies on it.
	angle -= std::floor(angle - from);
	if (angle <= to) {
		return std::abs(offset.length() - radius);
	}
	const auto get_end = [&](float p_angle) {
		return center + Vector2(float(std::cos(p_angle * Math_TAU)), float(std::sin(p_angle * Math_TAU))) * radius;
	};
	return MIN(p_point.distance_to(get_end(from)), p_point.distance_to(get_end(to)));
}

// How much of a pixel the shape covers.
static float get_coverage(const Shape &p_shape, const Vector2 &p_point, float p_scale) {
	const float *at = p_shape.at;
	float distance = 0;
	switch (p_shape.kind) {
		case Shape::BOX:
			// Limits of 24 and -24 split a box between two colours without overlap. A limit of 0
			// would hide it entirely.
			if (at[5] < 0 ? p_point.y < -at[5] : p_point.y > at[5]) {
				return 0;
			}
			distance = get_box_distance(p_point, at);
			break;
		// At the edge itself this is 0.5 squared, a quarter of the shadow's alpha.
		case Shape::SOFT_BOX: return std::pow(CLAMP(0.5f - get_box_distance(p_point, at) / p_shape.thickness, 0.0f, 1.0f), 2.0f);
		case Shape::FRAME: {
			const float outer = get_box_distance(p_point, at);
			// Inside the line both terms are negative: the outer edge bounds it on one side,
			// `thickness` on the other.
			distance = MAX(outer, -outer - p_shape.thickness);
		} break;
		case Shape::LINE:
			distance = get_line_distance(p_point, Vector2(at[0], at[1]), Vector2(at[2], at[3])) - p_shape.thickness / 2;
			break;
		case Shape::TRIANGLE: distance = get_triangle_distance(p_point, at); break;
		case Shape::ARC: distance = get_arc_distance(p_point, at) - p_shape.thickness / 2; break;
		default: return 1;
	}
	// An edge through the pixel's centre covers half of it; half an output pixel further in, it is
	// full.
	return CLAMP(0.5f - distance * p_scale, 0.0f, 1.0f);
}

// The pixels that the shape may touch.
static Rect2 get_bounds(const Shape &p_shape) {
	const float *at = p_shape.at;
	const float thickness = p_shape.thickness;
	switch (p_shape.kind) {
		case Shape::BOX:
		case Shape::FRAME: return Rect2(at[0], at[1], at[2], at[3]);
		case Shape::SOFT_BOX: return Rect2(at[0], at[1], at[2], at[3]).grow(thickness / 2);
		case Shape::LINE: return Rect2(at[0], at[1], 0, 0).merge(Rect2(at[2], at[3], 0, 0)).grow(thickness / 2);
		case Shape::ARC: return Rect2(at[0], at[1], 0, 0).grow(at[2] + thickness / 2);
		// Larger than the pictures; the caller clips it to the canvas.
		default: return Rect2(0, 0, 1000, 1000);
	}
}

Ref<Image> draw_theme_image(const ThemeImage &p_image, float p_scale) {
	const int width = int(p_image.width * p_scale), height = int(p_image.height * p_scale);
	// Filtering mixes the colour of invisible pixels with that of their neighbours.
	Color ground = Color::hex(p_image.shapes[0].color);
	ground.a = 0;
	std::vector<Color> canvas(size_t(width) * height, ground);
	for (const Shape &shape : p_image.shapes) {
		// The first unused entry ends the list, so shapes can't follow a gap.
		if (shape.kind == Shape::NONE) {
			break;
		}
		const Color shape_color = Color::hex(shape.color);
		const Rect2 bounds = get_bounds(shape);
		const Point2 begin = (bounds.position * p_scale).floor(), end = ((bounds.position + bounds.size) * p_scale).ceil();
		for (int y = MAX(int(begin.y), 0); y < MIN(int(end.y), height); ++y) {
			for (int x = MAX(int(begin.x), 0); x < MIN(int(end.x), width); ++x) {
				const Vector2 point((x + 0.5f) / p_scale, (y + 0.5f) / p_scale);
				Color color = shape_color;
				if (shape.kind == Shape::HUES) {
					color = Color::from_hsv(width > height ? point.x / p_image.width : point.y / p_image.height, 1, 1);
				}
				color.a *= get_coverage(shape, point, p_scale);
				// Skipped pixels keep the colour of the ground.
				if (color.a > 0) {
					Color &pixel = canvas[size_t(y) * width + x];
					pixel = pixel.blend(color);
				}
			}
		}
	}

	PoolVector<uint8_t> bytes;
	bytes.resize(width * height * 4);
	PoolVector<uint8_t>::Write write = bytes.write();
	uint8_t *out = write.ptr();
	for (const Color &pixel : canvas) {
		for (const float component : { pixel.r, pixel.g, pixel.b, pixel.a }) {
			*out++ = uint8_t(component * 255 + 0.5f);
		}
	}
	// Writing has to end before the array is handed to the image.
	write.release();
	return Ref<Image>(memnew(Image(width, height, false, Image::FORMAT_RGBA8, bytes)));
}

} // namespace default_theme
