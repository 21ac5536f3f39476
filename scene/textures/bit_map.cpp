#include "scene/textures/bit_map.h"

void BitMap::create(const Size2 &p_size) {
	FAIL_IF(!(p_size.x >= 1 && p_size.x <= Image::MAX_WIDTH));
	FAIL_IF(!(p_size.y >= 1 && p_size.y <= Image::MAX_HEIGHT));
	width = int(p_size.x);
	height = int(p_size.y);
	bits.clear();
	bits.resize(width * height / 8 + 1);
	memset(bits.ptrw(), 0, bits.size());
}

void BitMap::create_from_image_alpha(const Ref<Image> &p_image, float p_threshold) {
	FAIL_IF(p_image.is_null() || p_image->is_empty());
	const Ref<Image> image(memnew(Image));
	image->copy_internals_from(p_image);
	image->convert(Image::FORMAT_LA8);
	FAIL_IF(image->get_format() != Image::FORMAT_LA8);

	create(image->get_size());
	const PoolVector<uint8_t> data = image->get_data();
	const PoolVector<uint8_t>::Read r = data.read();
	uint8_t *w = bits.ptrw();
	for (int i = 0; i < width * height; ++i) {
		if (r[i * 2 + 1] / 255.0 > p_threshold) {
			w[i / 8] |= 1 << i % 8;
		}
	}
}

bool BitMap::get_bit(const Point2 &p_position) const {
	const double x = Math::round(p_position.x), y = Math::round(p_position.y);
	FAIL_IF_V(!(x >= 0 && x < width), false);
	FAIL_IF_V(!(y >= 0 && y < height), false);
	const int bit = int(x) + int(y) * width;
	return bits[bit / 8] >> bit % 8 & 1;
}
