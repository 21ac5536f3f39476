// What a name stands for in the instances of one script class: found once, then remembered wherever code uses the name. Lives as
// long as the language, because nobody knows all places that remember it; `script` becomes null when the class is compiled anew or
// goes. When no script runs any more it may serve another class, but always the same name.
#pragma once

#include "core/variant/variant.h"

#include <atomic>

class MethodBind;
class QNRScript;
class ZBScriptCode;
class ZBScriptFunction;

struct ZBScriptBinding {
	std::atomic<const QNRScript *> script = nullptr;
	// The nearest function of that name along the bases; null for none.
	ZBScriptFunction *function = nullptr;
	// The function's code for calls on an instance, once it has been called.
	mutable std::atomic<const ZBScriptCode *> code = nullptr;
	// The constant that the name stands for in code that runs on the class; null for none.
	const Variant *constant = nullptr;
	// The class that this is, if it is one.
	QNRScript *constant_class = nullptr;
	// Slot of a member that is read and written without functions; -1 for none.
	int readable_member = -1;
	int writable_member = -1;
	// For a name in values of a built-in type, which have no script: the type, and its method of that name; null for none.
	Variant::Type builtin_type = Variant::VARIANT_MAX;
	const void *builtin_method = nullptr;
	// For a name in objects that have no script: their class, and its method of that name; null for none.
	const void *engine_class = nullptr;
	const MethodBind *engine_method = nullptr;
	// While it serves nobody.
	ZBScriptBinding *next_free = nullptr;

	// Null without a function.
	const ZBScriptCode *get_code() const {
		const ZBScriptCode *known = code.load(std::memory_order_acquire);
		return likely(known) ? known : _find_code();
	}

private:
	NEVER_INLINE const ZBScriptCode *_find_code() const;
};
