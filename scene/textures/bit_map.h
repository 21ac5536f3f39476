// A picture of single bits, such as a mask that says where a texture can be clicked.
#pragma once

#include "core/containers/vector.h"
#include "core/image/image.h"

class BitMap : public Resource {
	OBJECT_CLASS(BitMap, Resource);

	// Rows back to back without padding, lowest bit first.
	Vector<uint8_t> bits;
	int width = 0;
	int height = 0;

public:
	// All bits are clear.
	void create(const Size2 &p_size);
	// Sets the bits of pixels whose alpha, from 0 to 1, is above the threshold.
	void create_from_image_alpha(const Ref<Image> &p_image, float p_threshold = 0.1f);
	// At the nearest whole numbers.
	bool get_bit(const Point2 &p_position) const;
	Size2 get_size() const { return Size2(width, height); }
};
