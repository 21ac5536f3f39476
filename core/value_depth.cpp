/*
 * Marks this thread's walk as exceeded and reports it once.
 */
#include "core/value_depth.h"

#include "core/error_macros.h"

void ValueDepth::_exceed() {
	if (!_exceeded) {
		_exceeded = true;
		PRINT_ERROR("Values are nested too deeply, or a container holds itself.");
	}
}
