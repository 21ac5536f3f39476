/*
 * Builds two PNG files into the program and works out the size of each from its begin and end.
 */
#include "main/built_in_images.h"

#include "core/base/include_file.h"

INCLUDE_FILE(built_in_splash, IMAGE_DIR "/splash.png")
INCLUDE_FILE(built_in_icon, IMAGE_DIR "/icon.png")

const BuiltInImage BOOT_SPLASH = { built_in_splash_begin, size_t(built_in_splash_end - built_in_splash_begin) };
const BuiltInImage APPLICATION_ICON = { built_in_icon_begin, size_t(built_in_icon_end - built_in_icon_begin) };
