/*
 * Loads the display library, counts its open contexts and passes calls to its one entry function.
 * open_context() loads before it calls, since the function's address comes from the library, and
 * close_context() calls before it unloads. The mutex guards the library and the count, while entry
 * is atomic because _call() reads it without the lock.
 */
#include "modules/zspace/zspace_runtime.h"

#include "core/base/mutex.h"
#include "platform/winapi/winapi.h"

static constexpr int32_t OPERATION_OPEN = 0;
static constexpr int32_t OPERATION_CLOSE = 2;

// Of what follows. The function is also read without it.
static BinaryMutex mutex;
static HMODULE library = nullptr;
static int context_count = 0;

using Entry = int32_t (*)(int32_t p_version, int32_t p_operation, void *p_block);
static std::atomic<Entry> entry = nullptr;

int32_t ZSpaceRuntime::_call(int32_t p_operation, void *p_block) {
	static constexpr int32_t VERSION = 2;
	const Entry function = entry;
	return function ? function(VERSION, p_operation, p_block) : NOT_INITIALIZED;
}

int32_t ZSpaceRuntime::_load() {
	const MutexLock lock(mutex);
	if (!library) {
		library = LoadLibraryW(sizeof(void *) == 8 ? u"zSpace64.dll" : u"zSpace.dll");
		if (!library) {
			return RUNTIME_NOT_FOUND;
		}
		entry = reinterpret_cast<Entry>(GetProcAddress(library, "zsbbEntry"));
		if (!entry) {
			FreeLibrary(std::exchange(library, nullptr));
			return SYMBOL_NOT_FOUND;
		}
	}
	++context_count;
	return OKAY;
}

void ZSpaceRuntime::_unload() {
	const MutexLock lock(mutex);
	if (--context_count == 0) {
		// Cleared before the library goes, so that later calls get NOT_INITIALIZED instead of a
		// stale address.
		entry = nullptr;
		FreeLibrary(std::exchange(library, nullptr));
	}
}

int32_t ZSpaceRuntime::open_context(Handle &r_context) {
	int32_t result = _load();
	if (result != OKAY) {
		return result;
	}
	result = call(OPERATION_OPEN, &r_context);
	// _load() has already counted this context, so a failed opening must give the count back.
	if (result != OKAY) {
		r_context = nullptr;
		_unload();
	}
	return result;
}

void ZSpaceRuntime::close_context(Handle p_context) {
	// If closing fails, the count stays and so does the library.
	if (call(OPERATION_CLOSE, p_context) == OKAY) {
		_unload();
	}
}

String ZSpaceRuntime::get_result_text(int32_t p_result) {
	static constexpr const char *TEXTS[] = { "Okay", "Not Implemented", "Not Initialized", "Already Initialized", "Invalid Parameter",
		"Invalid Context", "Invalid Handle", "Runtime Incompatible", "Runtime Not Found", "Symbol Not Found", "Display Not Found",
		"Device Not Found", "Target Not Found", "Capability Not Found", "Buffer Too Small", "Sync Failed", "Operation Failed",
		"Invalid Attribute" };
	// 8 gives "Runtime Not Found", while 40 lies past the table and gives "err code: 40".
	return p_result >= 0 && p_result < int(std::size(TEXTS)) ? String(TEXTS[p_result]) : "err code: " + itos(p_result);
}
