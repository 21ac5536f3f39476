// Bounds the walks over values that are nested too deeply or contain themselves. Every function that enters a container of
// values makes one and gives up when it is exceeded:
//
//	const ValueDepth depth;
//	if (depth.is_exceeded()) {
//		return ERR_INVALID_DATA;
//	}
//
// Going past MAX_VALUE_DEPTH is reported once and ends the whole walk: what is entered after that, until the outermost
// function returns, is exceeded too. Else a list that holds itself twice would take forever. One count for each thread.
#pragma once

#include "core/base/memory.h"

class ValueDepth {
	static inline constinit thread_local int _depth = 0;
	static inline constinit thread_local bool _exceeded = false;
	static inline constinit thread_local bool _is_silent = false;

	NEVER_INLINE static void _exceed();

public:
	ValueDepth() {
		if (unlikely(++_depth > MAX_VALUE_DEPTH)) {
			_exceed();
		}
	}
	~ValueDepth() {
		if (--_depth == 0) {
			_exceeded = false;
		}
	}
	ValueDepth(const ValueDepth &) = delete;
	ValueDepth &operator=(const ValueDepth &) = delete;

	bool is_exceeded() const { return unlikely(_exceeded); }

	// For whoever looks at values that are none of its business: while one exists, this thread reports no depth.
	class Silence {
		const bool outer = _is_silent;

	public:
		Silence() { _is_silent = true; }
		~Silence() { _is_silent = outer; }
		Silence(const Silence &) = delete;
		Silence &operator=(const Silence &) = delete;
	};
};

// Deletes what nobody holds any more and may itself be the last holder of something. Values that hold each other in a row (the
// nodes of a script's own linked list) can be more than the stack takes: past MAX_VALUE_DEPTH they wait for the outermost call.
void delete_nested(void *p_owner, void (*p_delete)(void *p_owner));

template <typename T>
void delete_nested(T *p_owner) {
	delete_nested(p_owner, [](void *p_typed) { memdelete(static_cast<T *>(p_typed)); });
}
