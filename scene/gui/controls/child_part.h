// A child that a control makes for itself and hands out. Scripts may free it: then there is none.
#pragma once

#include "scene/tree/node.h"

template <typename T>
class ChildPart {
	ObjectID id = 0;

public:
	ChildPart() = default;
	explicit ChildPart(T *p_child) : id(p_child->get_instance_id()) {}

	T *get() const { return Object::cast_to<T>(ObjectDB::get_instance(id)); }

	// Asks the child, or answers with the default value when it is gone.
	template <auto OPERATION, typename... Args>
	auto call(const Args &...p_args) const {
		T *child = get();
		using Result = decltype((child->*OPERATION)(p_args...));
		return child ? (child->*OPERATION)(p_args...) : Result();
	}
};
