// A picture of single bits, such as a mask that says where a texture can be clicked. Its regions can be turned into polygons.
#pragma once

#include "core/containers/vector.h"
#include "core/image/image.h"

class BitMap : public Resource {
	OBJECT_CLASS(BitMap, Resource);

	// Rows back to back without padding, lowest bit first; one byte more than that takes when it comes out even.
	Vector<uint8_t> bits;
	int width = 0;
	int height = 0;

	bool _is_set(int p_x, int p_y) const {
		const int bit = p_x + p_y * width;
		return bits.ptr()[bit / 8] >> bit % 8 & 1;
	}
	static void _write_bit(uint8_t *r_bits, int p_bit, bool p_value) {
		r_bits[p_bit / 8] = uint8_t(p_value ? r_bits[p_bit / 8] | 1 << p_bit % 8 : r_bits[p_bit / 8] & ~(1 << p_bit % 8));
	}
	// The whole pixels of the rectangle that the picture has.
	Rect2i _clip(const Rect2 &p_rect) const;
	Vector<Vector2> _march_square(const Rect2i &p_rect, const Point2i &p_start) const;

	void _set_data(const Dictionary &p_d);
	Dictionary _get_data() const;
	Array _opaque_to_polygons(const Rect2 &p_rect, float p_epsilon) const;

protected:
	static void _bind_methods();

public:
	// All bits are clear.
	void create(const Size2 &p_size);
	// Sets the bits of pixels whose alpha, from 0 to 1, is above the threshold.
	void create_from_image_alpha(const Ref<Image> &p_image, float p_threshold = 0.1f);
	Size2 get_size() const { return Size2(width, height); }

	// Cuts fractions off.
	void set_bit(const Point2 &p_position, bool p_value);
	// At the nearest whole numbers.
	bool get_bit(const Point2 &p_position) const;
	void set_bit_rect(const Rect2 &p_rect, bool p_value);
	int get_true_bit_count() const;
	// Moves the outlines of what is set outwards, or inwards when it is negative. Nothing outside the rectangle counts as set.
	void grow_mask(int p_pixels, const Rect2 &p_rect);
	// The outlines of all that is set in the rectangle, without holes. Points nearer to a line than `p_epsilon` are left out.
	Vector<Vector<Vector2>> trace_opaque_polygons(const Rect2 &p_rect, float p_epsilon) const;
};
