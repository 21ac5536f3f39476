#include "servers/visual/frame_drawn_callbacks.h"

#include "core/object/object_freeing.h"

#include <algorithm>

// What a callback asks for is called as well, unless that was called in this frame: asking for oneself again and again must let the
// frame end.
void FrameDrawnCallbacks::call_all() {
	if (is_calling) {
		// One of them draws another frame.
		return;
	}
	is_calling = true;
	const int first_new = callbacks.size();
	Vector<Callback> postponed;
	for (int i = 0; i < callbacks.size(); ++i) {
		const Callback callback = callbacks[i];
		if (i >= first_new) {
			const auto is_same = [&callback](const Callback &p_called) {
				return p_called.object == callback.object && p_called.method == callback.method;
			};
			const Callback *called = callbacks.ptr();
			if (std::any_of(called, called + i, is_same)) {
				postponed.push_back(callback);
				continue;
			}
		}
		const CallTarget object(callback.object);
		if (!object) {
			continue;
		}
		const Variant *args[] = { &callback.param };
		Variant::CallError error;
		object->call(callback.method, args, 1, error);
		if (error.error != Variant::CallError::CALL_OK) {
			PRINT_ERROR(
					"Error calling frame drawn function: " + Variant::get_call_error_text(object.get(), callback.method, args, 1, error));
		}
	}
	callbacks = postponed;
	is_calling = false;
}
