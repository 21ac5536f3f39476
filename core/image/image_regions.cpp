// Operations on rectangles of pixels.
#include "core/image/image_pixels.h"

// Coordinates come from callers: anything that fits no integer is cut down to one that lies outside every image.
static int32_t to_pixels(double p_coordinate) {
	// The clamp runs before the cast because converting a double outside the range of int32_t is
	// undefined; 5e12 becomes 1073741824. NaN would pass through the comparisons of a clamp, so it
	// is handled first. Fractions are cut towards zero: 2.9 gives 2 and -0.5 gives 0.
	constexpr double FAR_OUT = 1 << 30;
	return std::isnan(p_coordinate) ? 0 : int32_t(CLAMP(p_coordinate, -FAR_OUT, FAR_OUT));
}

static Rect2i to_pixels(const Rect2 &p_rect) {
	return Rect2i(to_pixels(p_rect.position.x), to_pixels(p_rect.position.y), to_pixels(p_rect.size.x), to_pixels(p_rect.size.y));
}

// A negative target takes the place of the source position. A negative source position moves the target instead.
Image::Region Image::_clip_region(const Ref<Image> &p_src, const Rect2 &p_src_rect, const Point2 &p_dest) const {
	// Clipping cuts off what hangs over the edges of the source: a rectangle at x -2 and 5 wide
	// becomes one at x 0 and 3 wide.
	Rect2i source = Rect2i(0, 0, p_src->width, p_src->height).clip(to_pixels(p_src_rect));
	// With a target x of -3 and a rectangle 8 wide from x 0, the source starts at 3. Clipping the
	// target then cuts its width to 5, so columns 3 to 7 land on 0 to 4.
	if (p_dest.x < 0) {
		source.position.x = to_pixels(-p_dest.x);
	}
	if (p_dest.y < 0) {
		source.position.y = to_pixels(-p_dest.y);
	}
	if (source.has_no_area()) {
		return Region();
	}
	// Holds only the negative part of the source position. A rectangle at x -2 aimed at x 10 has
	// lost two columns to clipping, so the rest starts at 12 and each pixel keeps its distance
	// from the rectangle's corner.
	const Point2 offset(MIN(real_t(0), p_src_rect.position.x), MIN(real_t(0), p_src_rect.position.y));
	const Point2i from(to_pixels(p_dest.x - offset.x), to_pixels(p_dest.y - offset.y));
	const Rect2i target = Rect2i(0, 0, width, height).clip(Rect2i(from, source.size));

	Region region{ source.position, target.position, target.size };
	// The source position may have been moved towards the end.
	region.size.x = MIN(region.size.x, p_src->width - source.position.x);
	// This matters when both positions are negative. For a source 8 rows high, a rectangle at y -2
	// with height 10 and a target y of -3, the source starts at row 3 while the target keeps 7
	// rows; only 8 - 3 = 5 exist.
	region.size.y = MIN(region.size.y, p_src->height - source.position.y);
	// The moved start can lie past the end of the source and leave a size below zero. Returning an
	// empty region for either axis lets callers test size.x alone.
	return region.size.x > 0 && region.size.y > 0 ? region : Region();
}

void Image::blit_rect(const Ref<Image> &p_src, const Rect2 &p_src_rect, const Point2 &p_dest) {
	FAIL_IF(p_src.is_null(), "It's not a reference to a valid Image object.");
	FAIL_AS("Condition \"dsize == 0\" is true.", data.size() == 0);
	FAIL_AS("Condition \"srcdsize == 0\" is true.", p_src->data.size() == 0);
	// The formats must match because pixels are copied as raw bytes, without conversion.
	FAIL_IF(format != p_src->format);
	FAIL_IF(!_can_modify(format), "Cannot blit_rect in compressed or custom image formats.");

	const Region region = _clip_region(p_src, p_src_rect, p_dest);
	if (region.size.x == 0) {
		return;
	}
	const PoolVector<uint8_t>::Write w = _write_data();
	// Read access is taken after write access, so that blitting an image onto itself reads the
	// same data that is being written.
	const PoolVector<uint8_t>::Read r = p_src->data.read();
	FAIL_IF(!w.ptr());
	with_pixels(format, [&]<typename T>() {
		for (int y = 0; y < region.size.y; ++y) {
			// The pointer counts in pixels of type T, so no pixel size appears here. The row is
			// widened to 64 bits before the multiplication, which could exceed an int in large
			// images.
			T *to = reinterpret_cast<T *>(w.ptr()) + int64_t(region.target.y + y) * width + region.target.x;
			const T *from = reinterpret_cast<const T *>(r.ptr()) + int64_t(region.source.y + y) * p_src->width + region.source.x;
			// One after the other: within one image, pixels already written are read again.
			for (int x = 0; x < region.size.x; ++x) {
				to[x] = from[x];
			}
		}
	});
}

void Image::blit_rect_mask(const Ref<Image> &p_src, const Ref<Image> &p_mask, const Rect2 &p_src_rect, const Point2 &p_dest) {
	FAIL_IF(p_src.is_null(), "It's not a reference to a valid Image object.");
	FAIL_IF(p_mask.is_null(), "It's not a reference to a valid Image object.");
	FAIL_AS("Condition \"dsize == 0\" is true.", data.size() == 0);
	FAIL_AS("Condition \"srcdsize == 0\" is true.", p_src->data.size() == 0);
	FAIL_AS("Condition \"maskdsize == 0\" is true.", p_mask->data.size() == 0);
	// The mask is read at source coordinates, so a region clipped to the source must also fit the
	// mask.
	FAIL_IF(p_src->width != p_mask->width, "Source image width is different from mask width.");
	FAIL_IF(p_src->height != p_mask->height, "Source image height is different from mask height.");
	FAIL_IF(format != p_src->format);
	FAIL_IF(!_can_modify(format));

	const Region region = _clip_region(p_src, p_src_rect, p_dest);
	if (region.size.x == 0) {
		return;
	}
	const PoolVector<uint8_t>::Write w = _write_data();
	const PoolVector<uint8_t>::Read r = p_src->data.read();
	FAIL_IF(!w.ptr());
	p_mask->lock();
	const int size = get_format_pixel_size(format);
	for (int y = 0; y < region.size.y; ++y) {
		uint8_t *to = w.ptr() + (int64_t(region.target.y + y) * width + region.target.x) * size;
		const uint8_t *from = r.ptr() + (int64_t(region.source.y + y) * p_src->width + region.source.x) * size;
		for (int x = 0; x < region.size.x; ++x, to += size, from += size) {
			// The mask is a switch, not a weight: an alpha of 0.01 copies the pixel as completely
			// as an alpha of 1.
			if (p_mask->get_pixel(region.source.x + x, region.source.y + y).a != 0) {
				// When an image is blitted onto itself, both pointers can name the same pixel,
				// which memcpy does not permit.
				memmove(to, from, size);
			}
		}
	}
	p_mask->unlock();
}

// Both images must be locked and share a format, and the positions must lie inside them: the RGBA8
// path goes straight through the lock pointers and checks nothing.
void Image::_blend_pixel(const Point2i &p_to, const Image &p_src, const Point2i &p_from) {
	if (format == FORMAT_RGBA8) {
		const uint8_t *over = p_src.write_lock.ptr() + (int64_t(p_from.y) * p_src.width + p_from.x) * 4;
		blend_rgba8(write_lock.ptr() + (int64_t(p_to.y) * width + p_to.x) * 4, over);
		return;
	}
	const Color over = p_src.get_pixel(p_from.x, p_from.y);
	// A fully transparent source pixel leaves the target's bytes untouched, with no round trip
	// through Color.
	if (over.a != 0) {
		set_pixel(p_to.x, p_to.y, get_pixel(p_to.x, p_to.y).blend(over));
	}
}

void Image::blend_rect(const Ref<Image> &p_src, const Rect2 &p_src_rect, const Point2 &p_dest) {
	FAIL_IF(p_src.is_null(), "It's not a reference to a valid Image object.");
	FAIL_AS("Condition \"dsize == 0\" is true.", data.size() == 0);
	FAIL_AS("Condition \"srcdsize == 0\" is true.", p_src->data.size() == 0);
	FAIL_IF(format != p_src->format);

	const Region region = _clip_region(p_src, p_src_rect, p_dest);
	if (region.size.x == 0) {
		return;
	}
	// Locking starts after the last early return, so no exit leaves an image locked.
	lock();
	p_src->lock();
	for (int y = 0; y < region.size.y; ++y) {
		for (int x = 0; x < region.size.x; ++x) {
			_blend_pixel(region.target + Point2i(x, y), *p_src.ptr(), region.source + Point2i(x, y));
		}
	}
	p_src->unlock();
	unlock();
}

void Image::blend_rect_mask(const Ref<Image> &p_src, const Ref<Image> &p_mask, const Rect2 &p_src_rect, const Point2 &p_dest) {
	FAIL_IF(p_src.is_null(), "It's not a reference to a valid Image object.");
	FAIL_IF(p_mask.is_null(), "It's not a reference to a valid Image object.");
	FAIL_AS("Condition \"dsize == 0\" is true.", data.size() == 0);
	FAIL_AS("Condition \"srcdsize == 0\" is true.", p_src->data.size() == 0);
	FAIL_AS("Condition \"maskdsize == 0\" is true.", p_mask->data.size() == 0);
	FAIL_IF(p_src->width != p_mask->width, "Source image width is different from mask width.");
	FAIL_IF(p_src->height != p_mask->height, "Source image height is different from mask height.");
	FAIL_IF(format != p_src->format);

	const Region region = _clip_region(p_src, p_src_rect, p_dest);
	if (region.size.x == 0) {
		return;
	}
	lock();
	p_src->lock();
	p_mask->lock();
	for (int y = 0; y < region.size.y; ++y) {
		for (int x = 0; x < region.size.x; ++x) {
			const Point2i from(region.source.x + x, region.source.y + y);
			// The mask's alpha only decides whether to blend; the strength comes from the source
			// pixel's own alpha.
			if (p_mask->get_pixel(from.x, from.y).a != 0) {
				_blend_pixel(region.target + Point2i(x, y), *p_src.ptr(), from);
			}
		}
	}
	p_mask->unlock();
	p_src->unlock();
	unlock();
}

// What lies beyond the old image is 0.
void Image::crop_from_point(int64_t p_x, int64_t p_y, int64_t p_width, int64_t p_height) {
	FAIL_IF(!_can_modify(format), "Cannot crop in compressed or custom image formats.");
	FAIL_IF(p_x < 0, "Start x position cannot be smaller than 0.");
	FAIL_IF(p_y < 0, "Start y position cannot be smaller than 0.");
	FAIL_IF(p_width <= 0, "Width of image must be greater than 0.");
	FAIL_IF(p_height <= 0, "Height of image must be greater than 0.");
	FAIL_IF(p_x + p_width > MAX_WIDTH, "End x position cannot be greater than " + itos(MAX_WIDTH) + ".");
	FAIL_IF(p_y + p_height > MAX_HEIGHT, "End y position cannot be greater than " + itos(MAX_HEIGHT) + ".");
	FAIL_IF_IMAGE_LOCKED();
	if (p_width == width && p_height == height && p_x == 0 && p_y == 0) {
		return;
	}

	PoolVector<uint8_t> cropped;
	// The result is built in a separate buffer, so a failed allocation leaves the image as it was.
	if (_resize_data(cropped, int(p_width), int(p_height), format) != OK) {
		return;
	}
	const int size = get_format_pixel_size(format);
	// The part that overlaps the old image. From x 48 in an image 64 wide, a crop 32 wide copies
	// 16 columns. A start beyond the edge makes columns negative, and the loop condition keeps
	// that from reaching memcpy as a huge unsigned size.
	const int64_t columns = MIN(p_width, width - p_x), rows = MIN(p_height, height - p_y);
	{
		// Both accesses end with this block, before the buffer is handed to _replace_level.
		const PoolVector<uint8_t>::Read r = data.read();
		const PoolVector<uint8_t>::Write w = cropped.write();
		memset(w.ptr(), 0, w.size());
		for (int64_t y = 0; columns > 0 && y < rows; ++y) {
			memcpy(w.ptr() + y * p_width * size, r.ptr() + ((p_y + y) * width + p_x) * size, columns * size);
		}
	}
	_replace_level(int(p_width), int(p_height), format, cropped);
}

void Image::flip_x() {
	FAIL_IF(!_can_modify(format), "Cannot flip_x in compressed or custom image formats.");
	// Remembered here because the levels are dropped before the flip. Only the full-size level is
	// reversed, and the smaller ones are generated again from it.
	const bool had_mipmaps = mipmaps;
	if (had_mipmaps) {
		FAIL_IF_IMAGE_LOCKED();
		clear_mipmaps();
	}
	{
		const PoolVector<uint8_t>::Write w = _write_data();
		with_pixels(format, [&]<typename T>() {
			T *row = reinterpret_cast<T *>(w.ptr());
			for (int y = 0; w.ptr() && y < height; ++y, row += width) {
				// Whole pixels are exchanged, so the channels inside each keep their order.
				std::reverse(row, row + width);
			}
		});
	}
	if (had_mipmaps) {
		generate_mipmaps();
	}
}

void Image::flip_y() {
	FAIL_IF(!_can_modify(format), "Cannot flip_y in compressed or custom image formats.");
	const bool had_mipmaps = mipmaps;
	if (had_mipmaps) {
		FAIL_IF_IMAGE_LOCKED();
		clear_mipmaps();
	}
	{
		const PoolVector<uint8_t>::Write w = _write_data();
		const int64_t row_size = int64_t(width) * get_format_pixel_size(format);
		// Rows are swapped in pairs from the outside in. With a height of 5, rows 0 and 4 and rows
		// 1 and 3 trade places, and row 2 stays.
		for (int y = 0; w.ptr() && y < height / 2; ++y) {
			uint8_t *upper = w.ptr() + y * row_size;
			std::swap_ranges(upper, upper + row_size, w.ptr() + (height - 1 - y) * row_size);
		}
	}
	if (had_mipmaps) {
		generate_mipmaps();
	}
}

void Image::fill(const Color &p_color) {
	FAIL_IF(!_can_modify(format), "Cannot fill in compressed or custom image formats.");
	lock();
	// The colour is encoded once, into the first pixel, whose bytes are then repeated over the
	// rest.
	set_pixel(0, 0, p_color);
	if (write_lock.ptr()) {
		with_pixels(format, [&]<typename T>() {
			T *pixels = reinterpret_cast<T *>(write_lock.ptr());
			std::fill_n(pixels + 1, int64_t(width) * height - 1, T(pixels[0]));
		});
	}
	unlock();
}

Ref<Image> Image::get_rect(const Rect2 &p_area) const {
	const Rect2i area = to_pixels(p_area);
	const Ref<Image> part(memnew(Image(area.size.x, area.size.y, mipmaps, format)));
	// The original rectangle is passed on, so a negative position shifts the content: for x -2 and
	// width 5, source columns 0 to 2 land on columns 2 to 4 of the part.
	part->blit_rect(Ref<Image>(const_cast<Image *>(this)), p_area, Point2());
	return part;
}

Rect2 Image::get_used_rect() const {
	switch (format) {
		case FORMAT_LA8:
		case FORMAT_RGBA8:
		case FORMAT_RGBA4444:
		case FORMAT_RGBA5551:
		case FORMAT_RGBAF:
		case FORMAT_RGBAH: break;
		// Formats not listed above count as used everywhere.
		default: return Rect2(0, 0, width, height);
	}
	if (data.size() == 0) {
		return Rect2();
	}

	// Leaves the image unlocked, like everything that looks at all pixels.
	const_cast<Image *>(this)->unlock();
	const PoolVector<uint8_t>::Read r = data.read();
	const int size = get_format_pixel_size(format);
	// The bounds start inverted, so the first visible pixel sets all four; max_x still at -1 means
	// that none was found.
	int min_x = width, min_y = height, max_x = -1, max_y = -1;
	for (int y = 0; y < height; ++y) {
		const uint8_t *row = r.ptr() + int64_t(y) * width * size;
		for (int x = 0; x < width; ++x) {
			if (decode_pixel(format, row + int64_t(x) * size).a > 0) {
				min_x = MIN(min_x, x);
				max_x = MAX(max_x, x);
				min_y = MIN(min_y, y);
				// Rows are visited in ascending order, so the latest hit is the lowest.
				max_y = y;
			}
		}
	}
	// The bounds are inclusive, hence the 1: visible columns 3 to 7 give a width of 5.
	return max_x < 0 ? Rect2() : Rect2(min_x, min_y, max_x - min_x + 1, max_y - min_y + 1);
}
