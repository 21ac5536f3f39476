#include "main/built_in_images.h"

// The assembler puts the file between two marks.
#define INCLUDE_FILE(m_name, m_file)                                                                                                       \
	asm(".section .rodata\n" #m_name "_begin: .incbin \"" IMAGE_DIR "/" m_file "\"\n" #m_name "_end: .byte 0\n.previous\n");               \
	extern "C" const uint8_t m_name##_begin[];                                                                                             \
	extern "C" const uint8_t m_name##_end[];

INCLUDE_FILE(built_in_splash, "splash.png")
INCLUDE_FILE(built_in_icon, "icon.png")

const BuiltInImage BOOT_SPLASH = { built_in_splash_begin, size_t(built_in_splash_end - built_in_splash_begin) };
const BuiltInImage APPLICATION_ICON = { built_in_icon_begin, size_t(built_in_icon_end - built_in_icon_begin) };
