// Holds a `Reference` without naming its class, so that a `Variant` can keep one alive. One pointer; empty by default.
#pragma once

#include "core/base/typedefs.h"

class Reference;
class RID;

class RefPtr {
	Reference *_reference = nullptr;

public:
	constexpr RefPtr() = default;
	// Takes a new strong reference; stays empty when the object is already dying.
	explicit RefPtr(Reference *p_reference);
	RefPtr(const RefPtr &p_other);
	RefPtr(RefPtr &&p_other) noexcept : _reference(std::exchange(p_other._reference, nullptr)) {}
	~RefPtr() {
		if (_reference) {
			unref();
		}
	}
	RefPtr &operator=(const RefPtr &p_other);
	RefPtr &operator=(RefPtr &&p_other) noexcept {
		SWAP(_reference, p_other._reference);
		return *this;
	}

	void unref();
	bool is_null() const { return _reference == nullptr; }
	Reference *get_reference() const { return _reference; }
	// The `RID` of the object when it is a `Resource`, else an empty one.
	RID get_rid() const;

	bool operator==(const RefPtr &p_other) const { return _reference == p_other._reference; }
};
