// The memory that is shared with the companion viewer, a program of its own that makes the block and says where the viewer's eyes
// are. Without that program everything here does nothing.
//
// The main thread and the one that draws use it, which are the same unless drawing has a thread of its own.
#pragma once

#include <cstddef>
#include <cstdint>

// Little-endian; both programs know it by these offsets.
struct TanoruSharedBlock {
	static constexpr int MAX_CAPTURE_WIDTH = 1920;
	static constexpr int MAX_CAPTURE_HEIGHT = 1080;

	// 1: the engine is here; 3: the companion wants to see a frame; 2: there it is.
	int32_t state;
	int32_t active;
	uint8_t view_data[136];
	char16_t capture_name[256];
	// Blue, green, red, alpha; from the bottom.
	uint8_t capture_pixels[MAX_CAPTURE_WIDTH * MAX_CAPTURE_HEIGHT * 4];
};
static_assert(offsetof(TanoruSharedBlock, capture_name) == 144 && sizeof(TanoruSharedBlock) == 8295056);

class TanoruSharedMemory {
	// Mapped from the first success to the end of the program.
	TanoruSharedBlock *view = nullptr;

	TanoruSharedMemory() = default;
	~TanoruSharedMemory();

public:
	static TanoruSharedMemory *get_singleton();

	// False while there is no companion.
	bool open_view();
	// Tells the companion that our window has closed.
	void write_closed_status();
};
