/*
 * Fills the function pointers of `av` while the program runs, so that it can start without the
 * film libraries. The pointers are null until `load()` has searched for them, and the library
 * handles are never released, so what was found stays valid.
 */
#include "modules/video/film_libraries.h"

#include "core/base/error_macros.h"
#include "platform/winapi/winapi.h"

namespace av {

#define AV_DEFINE(m_library, m_name) decltype(&::m_name) m_name = nullptr;
AV_FUNCTIONS(AV_DEFINE)
#undef AV_DEFINE

static bool load_all() {
	// The versions are those that the player was built for.
#define AV_LOAD(m_library, m_version) const HMODULE m_library = LoadLibraryW(u"lib" #m_library ".so." AV_STRINGIFY(m_version))
	// The major version becomes the end of the file name, after `libavutil.so.`.
	AV_LOAD(avutil, LIBAVUTIL_VERSION_MAJOR);
	AV_LOAD(avcodec, LIBAVCODEC_VERSION_MAJOR);
	AV_LOAD(avformat, LIBAVFORMAT_VERSION_MAJOR);
	AV_LOAD(swresample, LIBSWRESAMPLE_VERSION_MAJOR);
	AV_LOAD(swscale, LIBSWSCALE_VERSION_MAJOR);
#undef AV_LOAD
	bool is_complete = avutil && avcodec && avformat && swresample && swscale;
#define AV_FIND(m_library, m_name)                                                                                                         \
	m_name = is_complete ? reinterpret_cast<decltype(m_name)>(GetProcAddress(m_library, #m_name)) : nullptr;                               \
	is_complete &= m_name != nullptr;
	// Once a function is missing, the later pointers become null while earlier ones stay set. Only
	// the result tells whether they may be called.
	AV_FUNCTIONS(AV_FIND)
#undef AV_FIND
	FAIL_IF_V(!is_complete, false, "The libraries that play films are not installed.");
	// They would write what they think of damaged files to the console.
	av_log_set_level(AV_LOG_QUIET);
	return true;
}

bool load() {
	// Initialized once even when threads meet here. A failure is kept too, so later calls don't
	// search again.
	static const bool is_loaded = load_all();
	return is_loaded;
}

} // namespace av
