// The runtime library of zSpace displays, which has one function for everything: a number says what to do, a block holds the arguments.
//
// It is loaded with the first context and unloaded with the last. Any thread may call; what may run together is the library's matter.
#pragma once

#include "core/text/ustring.h"

#include <cstring>

class ZSpaceRuntime {
	static constexpr size_t MAX_BLOCK_SIZE = 64;

	static int32_t _call(int32_t p_operation, void *p_block);
	static int32_t _load();
	static void _unload();

public:
	// An address inside the library.
	using Handle = void *;

	static constexpr int32_t OKAY = 0;
	static constexpr int32_t NOT_INITIALIZED = 2;
	static constexpr int32_t RUNTIME_NOT_FOUND = 8;
	static constexpr int32_t SYMBOL_NOT_FOUND = 9;

	static int32_t open_context(Handle &r_context);
	static void close_context(Handle p_context);
	// Every argument lies at the next multiple of its size.
	template <typename... Args>
	static int32_t call(int32_t p_operation, Args... p_args) {
		alignas(8) uint8_t block[MAX_BLOCK_SIZE] = {};
		size_t size = 0;
		const auto add = [&block, &size](const auto &p_arg) {
			size = (size + sizeof(p_arg) - 1) / sizeof(p_arg) * sizeof(p_arg);
			memcpy(block + size, &p_arg, sizeof(p_arg));
			size += sizeof(p_arg);
		};
		static_assert((sizeof(Args) + ... + 0) * 2 <= MAX_BLOCK_SIZE);
		(add(p_args), ...);
		return _call(p_operation, block);
	}
	// What the library calls its result.
	static String get_result_text(int32_t p_result);
};
