// Makes RGBA pixels of decoded film pictures: 8 bits of luma for each pixel, and two planes of colour that are as large or halved.
// Colours are those of television (BT.601), where black is 16 and white 235.
#pragma once

#include <cstddef>
#include <cstdint>

struct YuvPicture {
	const uint8_t *y = nullptr;
	const uint8_t *u = nullptr;
	const uint8_t *v = nullptr;
	// In pixels.
	int width = 0;
	int height = 0;
	// Bytes from one row to the next; negative where rows run upwards.
	ptrdiff_t y_stride = 0;
	// Of both colour planes.
	ptrdiff_t uv_stride = 0;
};

// Colour halved both ways, across only, or not at all.
void yuv420_to_rgba(uint8_t *r_pixels, const YuvPicture &p_picture, ptrdiff_t p_stride);
void yuv422_to_rgba(uint8_t *r_pixels, const YuvPicture &p_picture, ptrdiff_t p_stride);
void yuv444_to_rgba(uint8_t *r_pixels, const YuvPicture &p_picture, ptrdiff_t p_stride);
