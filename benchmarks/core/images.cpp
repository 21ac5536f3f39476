/*
 * Times operations on a 1024 by 1024 image against copying the bytes of their result into a
 * string. Each timed run works on a fresh duplicate of one source, so no operation sees what an
 * earlier one changed. The core types are registered before the first image is made and
 * unregistered after the last is released.
 */
#include "benchmarks/benchmark.h"
#include "core/image/image.h"
#include "core/register_core_types.h"

// Against copying the pixels that come out.
static void compare_operations() {
	constexpr int SIZE = 1024;
	const Ref<Image> source(memnew(Image(SIZE, SIZE, false, Image::FORMAT_RGBA8)));
	source->lock();
	for (int i = 0; i < SIZE * SIZE; ++i) {
		// Multiplying by an odd number modulo 2^32 maps different inputs to different outputs, so
		// no two pixels get the same number. Pixel 1025 lies at column 1, row 1.
		source->set_pixel(i % SIZE, i / SIZE, Color::hex(uint32_t(i) * 2654435761u));
	}
	source->unlock();

	const auto measure = [&](const char *p_name, double p_limit, auto p_operation) {
		Ref<Image> result;
		std::string bytes;
		compare(
				p_name, p_limit,
				[&] {
					// The duplicate is part of the measured time. compare() runs this side first
					// in each round, so the yardstick finds a result to copy.
					result = source->duplicate();
					p_operation(*result.ptr());
				},
				[&] {
					// The yardstick grows with the output: 3 MiB for RGB8 but 8 MiB for RGBAH.
					const PoolVector<uint8_t>::Read r = result->get_data().read();
					bytes.assign(r.begin(), r.end());
					keep(bytes);
				});
	};
	measure("convert RGBA8 to RGB8", 2, [](Image &p_image) { p_image.convert(Image::FORMAT_RGB8); });
	measure("convert RGBA8 to RGBAH", 4, [](Image &p_image) { p_image.convert(Image::FORMAT_RGBAH); });
	measure("make mipmaps", 4, [](Image &p_image) { p_image.generate_mipmaps(); });
	measure("resize, nearest", 4, [](Image &p_image) { p_image.resize(1500, 1500, Image::INTERPOLATE_NEAREST); });
	measure("resize, bilinear", 15, [](Image &p_image) { p_image.resize(1500, 1500, Image::INTERPOLATE_BILINEAR); });
	measure("resize, cubic", 150, [](Image &p_image) { p_image.resize(1500, 1500, Image::INTERPOLATE_CUBIC); });
	measure("resize, lanczos", 100, [](Image &p_image) { p_image.resize(1500, 1500, Image::INTERPOLATE_LANCZOS); });
	measure("double pixel art", 60, [](Image &p_image) { p_image.expand_x2_hq2x(); });
	measure("blend", 40, [&](Image &p_image) { p_image.blend_rect(source, Rect2(0, 0, SIZE, SIZE), Vector2()); });
	measure("flip", 4, [](Image &p_image) { p_image.flip_x(); });
}

BENCHMARK(images) {
	register_core_types();
	compare_operations();
	unregister_core_types();
}
