/*
 * Keeps a pointer only if its count could be taken, so a non-null `_reference` stands for one
 * count, which `unref` gives back.
 */
#include "core/variant/ref_ptr.h"

#include "core/object/resource.h"
#include "core/variant/value_depth.h"

RefPtr::RefPtr(Reference *p_reference) : _reference(p_reference && p_reference->init_ref() ? p_reference : nullptr) {}

RefPtr::RefPtr(const RefPtr &p_other) : _reference(p_other._reference && p_other._reference->reference() ? p_other._reference : nullptr) {}

RefPtr &RefPtr::operator=(const RefPtr &p_other) {
	if (_reference != p_other._reference) {
		RefPtr copy(p_other);
		SWAP(_reference, copy._reference);
	}
	return *this;
}

void RefPtr::unref() {
	// Emptied first: code run by the deletion finds this pointer null and can't give the count
	// back twice.
	Reference *reference = std::exchange(_reference, nullptr);
	if (reference && reference->unreference()) {
		delete_nested(reference);
	}
}

RID RefPtr::get_rid() const {
	const Resource *resource = Object::cast_to<Resource>(_reference);
	return resource ? resource->get_rid() : RID();
}
