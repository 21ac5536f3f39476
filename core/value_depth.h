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

#include "core/typedefs.h"

class ValueDepth {
	static inline constinit thread_local int _depth = 0;
	static inline constinit thread_local bool _exceeded = false;

	_NO_INLINE_ static void _exceed();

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
};
