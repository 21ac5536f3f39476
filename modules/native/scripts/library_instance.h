// A script instance whose data belongs to a native library.
//
// The library's functions may free the object or take its script away. The library then ends its data at once; the instance itself
// stays until the last function has returned, and with it its script.
#pragma once

#include "core/object/reference.h"
#include "core/script/script.h"

#include <atomic>

class LibraryInstance : public ScriptInstance {
	const Ref<Script> script;
	// Functions that run, and one for the owner. Changes of the reference count come from any thread.
	mutable std::atomic<int> users = 1;

	void _release_user() const {
		if (--users == 0) {
			memdelete(const_cast<LibraryInstance *>(this));
		}
	}

protected:
	// Null once it has let go: to be looked at after each of the library's functions.
	Object *owner;

	// On the stack around each of them.
	class Run {
		const LibraryInstance &instance;

	public:
		explicit Run(const LibraryInstance *p_instance) : instance(*p_instance) { ++instance.users; }
		~Run() { instance._release_user(); }
		Run(const Run &) = delete;
		Run &operator=(const Run &) = delete;
	};

	LibraryInstance(Object *p_owner, Script *p_script) : script(p_script), owner(p_owner) {}
	// The library's data goes.
	virtual void end(Object *p_last_owner) = 0;

public:
	Ref<Script> get_script() const override { return script; }
	bool hears_reference_count() const override { return true; }
	void release() override {
		end(std::exchange(owner, nullptr));
		_release_user();
	}
};
