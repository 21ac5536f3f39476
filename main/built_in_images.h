// Pictures that are part of the program, as PNG files.
#pragma once

#include <cstddef>
#include <cstdint>

struct BuiltInImage {
	const uint8_t *data;
	size_t size;
};

extern const BuiltInImage BOOT_SPLASH;
extern const BuiltInImage APPLICATION_ICON;
