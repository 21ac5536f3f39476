// Methods that somebody asked to have called when the next frame is drawn. The rendering server has one; only the main thread calls
// what is in it.
#pragma once

#include "core/object/object.h"

class FrameDrawnCallbacks {
	struct Callback {
		ObjectID object;
		StringName method;
		Variant param;
	};
	// In the order in which they were asked for.
	Vector<Callback> callbacks;
	bool is_calling = false;

public:
	void add(ObjectID p_object, const StringName &p_method, const Variant &p_param) {
		callbacks.push_back({ p_object, p_method, p_param });
	}
	bool empty() const { return callbacks.empty(); }
	void call_all();
};
