// What static and rigid bodies of both dimensions have in common: a surface as their physics material says, or with the server's own values
// without one. The body listens to the material, which many may share.
//
// `Self` is the node's class, `Base` its parent, `Server` the interface of the physics server.
#pragma once

#include "scene/shapes/physics_material.h"
#include "scene/tree/inherited_method_binder.h"

// Needs no template argument, so it stays outside the class; `_warn` decides whether it is called.
void warn_of_surface_accessor(const String &p_class, const String &p_method);

// Both a new material and a `changed` signal from the current one end in
// `_reload_physics_characteristics`, which sends bounce and friction to the server. The body keeps
// no copy of these values.
template <typename Self, typename Base, typename Server>
class SurfaceOverride : public Base {
	Ref<PhysicsMaterial> physics_material_override;

	// The deprecated accessors warn once a run, each for itself.
	static void _warn(bool &r_is_warned, const char *p_method) {
		// `exchange` sets the flag and returns what it was: false on the first call, which warns,
		// and true from then on. The flags are statics in members of a template, so each `Self`
		// has its own.
		if (!std::exchange(r_is_warned, true)) {
			warn_of_surface_accessor(Self::get_class_static(), p_method);
		}
	}
	// Goes through the setter, so that the new material is connected and the server is told.
	void _ensure_material() {
		if (physics_material_override.is_null()) {
			set_physics_material_override(Ref<PhysicsMaterial>(memnew(PhysicsMaterial)));
		}
	}

	void _reload_physics_characteristics() {
		const PhysicsMaterial *material = physics_material_override.ptr();
		// Without a material the server gets bounce 0 and friction 1, the same values that the
		// getters then return.
		Server::get_singleton()->body_set_param(this->get_rid(), Server::BODY_PARAM_BOUNCE, material ? material->signed_bounce() : 0);
		Server::get_singleton()->body_set_param(this->get_rid(), Server::BODY_PARAM_FRICTION, material ? material->signed_friction() : 1);
	}

protected:
	using Base::Base;

	static void _bind_surface_methods() {
		constexpr InheritedMethodBinder<Self> bind;
		bind({ "set_friction", "friction" }, &SurfaceOverride::set_friction);
		bind({ "get_friction" }, &SurfaceOverride::get_friction);
		bind({ "set_bounce", "bounce" }, &SurfaceOverride::set_bounce);
		bind({ "get_bounce" }, &SurfaceOverride::get_bounce);
		bind({ "set_physics_material_override", "physics_material_override" }, &SurfaceOverride::set_physics_material_override);
		bind({ "get_physics_material_override" }, &SurfaceOverride::get_physics_material_override);
		// Has to be bound, because the material's signal calls it by this name.
		bind({ "_reload_physics_characteristics" }, &SurfaceOverride::_reload_physics_characteristics);
	}
	static void _bind_surface_properties() {
		using self_type = Self;
		// The usage of 0 keeps this and `bounce` from being saved or shown in the inspector, while
		// scripts can still reach them. The material is what gets stored.
		BIND_PROPERTY(PropertyInfo(Variant::REAL, "friction", PROPERTY_HINT_RANGE, "0,1,0.01", 0), "set_friction", "get_friction");
		BIND_PROPERTY(PropertyInfo(Variant::REAL, "bounce", PROPERTY_HINT_RANGE, "0,1,0.01", 0), "set_bounce", "get_bounce");
		BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "physics_material_override", PROPERTY_HINT_RESOURCE_TYPE, "PhysicsMaterial"),
				"set_physics_material_override", "get_physics_material_override");
	}

public:
	void set_physics_material_override(const Ref<PhysicsMaterial> &p_material) {
		Ref<PhysicsMaterial> &material = physics_material_override;
		// The old material may live on with other bodies, and would go on calling this one if it
		// stayed connected. Giving the same material again works too: it is disconnected, then
		// connected once.
		if (material.is_valid() && material->is_connected("changed", this, "_reload_physics_characteristics")) {
			material->disconnect("changed", this, "_reload_physics_characteristics");
		}
		material = p_material;
		if (material.is_valid()) {
			material->connect("changed", this, "_reload_physics_characteristics");
		}
		// Runs for null as well, which puts the default values back.
		_reload_physics_characteristics();
	}
	Ref<PhysicsMaterial> get_physics_material_override() const { return physics_material_override; }

	// Deprecated: these four work on the material.
	void set_friction(float p_friction) {
		// 1 is what a body without a material has already, so none is made and no warning is
		// given.
		if (p_friction == 1 && physics_material_override.is_null()) {
			return;
		}
		static bool is_warned = false;
		_warn(is_warned, "set_friction");
		// Checked before a material is made: 1.5 is refused and leaves the body without one.
		FAIL_IF(p_friction < 0 || p_friction > 1, "Friction must be between 0 and 1.");
		_ensure_material();
		// Writes into the material itself, so every body that shares it is affected. Nothing is
		// sent to the server from here; that is left to the `changed` signal.
		physics_material_override->set_friction(p_friction);
	}
	float get_friction() const {
		static bool is_warned = false;
		_warn(is_warned, "get_friction");
		return physics_material_override.is_valid() ? physics_material_override->get_friction() : 1;
	}
	void set_bounce(float p_bounce) {
		// Here 0 is the value that needs no material, as 1 is for friction.
		if (p_bounce == 0 && physics_material_override.is_null()) {
			return;
		}
		static bool is_warned = false;
		_warn(is_warned, "set_bounce");
		FAIL_IF(p_bounce < 0 || p_bounce > 1, "Bounce must be between 0 and 1.");
		_ensure_material();
		physics_material_override->set_bounce(p_bounce);
	}
	float get_bounce() const {
		static bool is_warned = false;
		_warn(is_warned, "get_bounce");
		return physics_material_override.is_valid() ? physics_material_override->get_bounce() : 0;
	}
};
