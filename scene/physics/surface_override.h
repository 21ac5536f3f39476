// The surface of a body: what its physics material says, or the server's own values without one. Listens to the material, which many
// bodies may share, through the body's method `_reload_physics_characteristics`.
#pragma once

#include "core/object/class_db.h"
#include "scene/shapes/physics_material.h"

void warn_of_surface_accessor(const String &p_class, const String &p_method);

template <typename Body, typename Server>
class SurfaceOverride {
	Body *const body;
	Ref<PhysicsMaterial> material;

	// The deprecated accessors warn once a run, each for itself.
	static void _warn(bool &r_is_warned, const char *p_method) {
		if (!std::exchange(r_is_warned, true)) {
			warn_of_surface_accessor(Body::get_class_static(), p_method);
		}
	}
	void _ensure_material() {
		if (material.is_null()) {
			set_material(Ref<PhysicsMaterial>(memnew(PhysicsMaterial)));
		}
	}

public:
	explicit SurfaceOverride(Body *p_body) : body(p_body) {}

	void set_material(const Ref<PhysicsMaterial> &p_material) {
		if (material.is_valid() && material->is_connected("changed", body, "_reload_physics_characteristics")) {
			material->disconnect("changed", body, "_reload_physics_characteristics");
		}
		material = p_material;
		if (material.is_valid()) {
			material->connect("changed", body, "_reload_physics_characteristics");
		}
		send();
	}
	const Ref<PhysicsMaterial> &get_material() const { return material; }

	void send() const {
		Server *server = Server::get_singleton();
		server->body_set_param(body->get_rid(), Server::BODY_PARAM_BOUNCE, material.is_valid() ? material->signed_bounce() : 0);
		server->body_set_param(body->get_rid(), Server::BODY_PARAM_FRICTION, material.is_valid() ? material->signed_friction() : 1);
	}

	void set_friction(float p_friction) {
		if (p_friction == 1 && material.is_null()) {
			return;
		}
		static bool is_warned = false;
		_warn(is_warned, "set_friction");
		FAIL_IF(p_friction < 0 || p_friction > 1, "Friction must be between 0 and 1.");
		_ensure_material();
		material->set_friction(p_friction);
	}
	float get_friction() const {
		static bool is_warned = false;
		_warn(is_warned, "get_friction");
		return material.is_valid() ? material->get_friction() : 1;
	}
	void set_bounce(float p_bounce) {
		if (p_bounce == 0 && material.is_null()) {
			return;
		}
		static bool is_warned = false;
		_warn(is_warned, "set_bounce");
		FAIL_IF(p_bounce < 0 || p_bounce > 1, "Bounce must be between 0 and 1.");
		_ensure_material();
		material->set_bounce(p_bounce);
	}
	float get_bounce() const {
		static bool is_warned = false;
		_warn(is_warned, "get_bounce");
		return material.is_valid() ? material->get_bounce() : 0;
	}

	static void bind_methods() {
		ClassDB::bind_method({ "set_friction", "friction" }, &Body::set_friction);
		ClassDB::bind_method({ "get_friction" }, &Body::get_friction);
		ClassDB::bind_method({ "set_bounce", "bounce" }, &Body::set_bounce);
		ClassDB::bind_method({ "get_bounce" }, &Body::get_bounce);
		ClassDB::bind_method({ "set_physics_material_override", "physics_material_override" }, &Body::set_physics_material_override);
		ClassDB::bind_method({ "get_physics_material_override" }, &Body::get_physics_material_override);
		ClassDB::bind_method({ "_reload_physics_characteristics" }, &Body::_reload_physics_characteristics);
	}
	static void bind_properties() {
		using self_type = Body;
		BIND_PROPERTY(PropertyInfo(Variant::REAL, "friction", PROPERTY_HINT_RANGE, "0,1,0.01", 0), "set_friction", "get_friction");
		BIND_PROPERTY(PropertyInfo(Variant::REAL, "bounce", PROPERTY_HINT_RANGE, "0,1,0.01", 0), "set_bounce", "get_bounce");
		BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "physics_material_override", PROPERTY_HINT_RESOURCE_TYPE, "PhysicsMaterial"),
				"set_physics_material_override", "get_physics_material_override");
	}
};
