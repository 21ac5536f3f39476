// Binds methods that a node class has from a template: the registry would otherwise take the template for their class.
//
//	constexpr InheritedMethodBinder<Lamp> bind;
//	bind({ "set_energy", "energy" }, &Lamp::set_energy);
#pragma once

#include "core/object/class_db.h"

template <typename Node>
struct InheritedMethodBinder {
	template <typename Owner, typename R, typename... P, typename... Defaults>
	void operator()(const MethodDefinition &p_definition, R (Owner::*p_method)(P...), const Defaults &...p_defaults) const {
		ClassDB::bind_method(p_definition, static_cast<R (Node::*)(P...)>(p_method), p_defaults...);
	}
	template <typename Owner, typename R, typename... P>
	void operator()(const MethodDefinition &p_definition, R (Owner::*p_method)(P...) const) const {
		ClassDB::bind_method(p_definition, static_cast<R (Node::*)(P...) const>(p_method));
	}
};
