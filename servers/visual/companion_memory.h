// The memory that is shared with the companion viewer, a program of its own that makes the block and says where the viewer's eyes
// are. Without that program everything here does nothing.
//
// The main thread and the one that draws use it, which are the same unless drawing has a thread of its own.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>

class String;

// What both programs look at in every frame. Little-endian; they know it by these offsets.
struct TanoruHeader {
	// 1: the engine is here; 3: the companion wants to see a frame; 2: there it is.
	int32_t state;
	int32_t active;
	// The companion's camera: its vertical angle in degrees, its axes row by row, its place, and the size of its picture.
	float fov;
	uint32_t unknown_12[7];
	float rotation[9];
	float position[3];
	uint32_t unknown_88[2];
	float picture_size[2];
	// Of its window on the engine's screen, from -1 to 1: left up, left down, right down, right up.
	float window_corners[4][2];
	// Of the door that it looks through, on the engine's screen.
	float anchor_ndc_x;
	float anchor_ndc_y;
};
static_assert(offsetof(TanoruHeader, rotation) == 40 && offsetof(TanoruHeader, picture_size) == 96 && sizeof(TanoruHeader) == 144);

struct TanoruSharedBlock {
	static constexpr int MAX_CAPTURE_WIDTH = 1920;
	static constexpr int MAX_CAPTURE_HEIGHT = 1080;

	TanoruHeader header;
	char16_t capture_name[256];
	// Blue, green, red, alpha; from the bottom.
	uint8_t capture_pixels[MAX_CAPTURE_WIDTH * MAX_CAPTURE_HEIGHT * 4];
};
static_assert(offsetof(TanoruSharedBlock, capture_name) == 144 && sizeof(TanoruSharedBlock) == 8295056);

class TanoruSharedMemory {
	// Mapped from the first success to the end of the program.
	TanoruSharedBlock *view = nullptr;
	TanoruHeader header = {};

	TanoruSharedMemory() = default;
	~TanoruSharedMemory();
	// Under the mutex that both programs share; not at all when the companion keeps it for too long.
	void _write(const std::function<void(TanoruSharedBlock &r_block)> &p_write);

public:
	static TanoruSharedMemory *get_singleton();

	// False while there is no companion.
	bool open_view();
	// Reads what the companion says, and tells it first that the engine is here when it doesn't know. False while there is none.
	bool update_header();
	// As it was read last.
	const TanoruHeader &get_header() const { return header; }
	// The frame that it wants to see, no larger than the block has room for, and what the program is called.
	void write_capture(const String &p_name, const uint8_t *p_pixels, size_t p_size);
	// Tells the companion that our window has closed.
	void write_closed_status();
};
