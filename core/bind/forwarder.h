// Base of classes that show scripts an engine object which is none itself: methods that would only pass a call on need no
// wrapper.
//
//	class _OS : public Forwarder<_OS, OS> { ...
//	forward_const<&OS::get_clipboard>({ "get_clipboard" });
//
// Whether scripts see a method as constant is up to the binding, not to the target.
#pragma once

#include "core/object/class_db.h"

template <typename Self, typename Target>
class Forwarder : public Object {
	template <auto Method, typename R, typename... P>
	R _pass(P... p_args) {
		return (Target::get_singleton()->*Method)(p_args...);
	}
	template <auto Method, typename R, typename... P>
	R _pass_const(P... p_args) const {
		return (Target::get_singleton()->*Method)(p_args...);
	}

	// The argument is there for its signature.
	template <auto Method, bool IsConst, typename R, typename... P>
	static auto _get_wrapper(R (Target::*)(P...)) {
		if constexpr (IsConst) {
			return static_cast<R (Self::*)(P...) const>(&Forwarder::template _pass_const<Method, R, P...>);
		} else {
			return static_cast<R (Self::*)(P...)>(&Forwarder::template _pass<Method, R, P...>);
		}
	}
	template <auto Method, bool IsConst, typename R, typename... P>
	static auto _get_wrapper(R (Target::*)(P...) const) {
		return _get_wrapper<Method, IsConst>(static_cast<R (Target::*)(P...)>(nullptr));
	}

protected:
	template <auto Method, typename... Defaults>
	static void forward(const MethodDefinition &p_definition, const Defaults &...p_defaults) {
		ClassDB::bind_method(p_definition, _get_wrapper<Method, false>(Method), p_defaults...);
	}
	template <auto Method, typename... Defaults>
	static void forward_const(const MethodDefinition &p_definition, const Defaults &...p_defaults) {
		ClassDB::bind_method(p_definition, _get_wrapper<Method, true>(Method), p_defaults...);
	}
};
