// Puts a file into the program: its bytes lie from NAME_begin to NAME_end. The build must know that the source depends on the file.
#pragma once

#include <cstdint>

#define INCLUDE_FILE(m_name, m_path)                                                                                                       \
	asm(".section .rodata\n" #m_name "_begin: .incbin \"" m_path "\"\n" #m_name "_end: .byte 0\n.previous\n");                             \
	extern "C" const uint8_t m_name##_begin[];                                                                                             \
	extern "C" const uint8_t m_name##_end[];
