/*
 * Mirrors lights between scene nodes and the rendering server. The `Light` constructor makes the
 * server's light for its type, hangs it on the node's visual instance and sends the numeric
 * parameters; the derived constructors then send what is special to them. After that a setter
 * stores its value in the node and passes it on, while getters read the node's copy without asking
 * the server. `set_param` also works without a server, but the other setters that pass values on
 * need one, so the constructors test for it before they call those. The `_bind_methods` functions
 * expose it all to scripts and the editor.
 */
#include "scene/3d/lights/light.h"

#include "core/object/class_db.h"

// Sent by whoever places new nodes in a scene.
static constexpr int NOTIFICATION_PLACE = 29;

// Without a server it stops early with an empty `light`. The node then still keeps its parameters,
// because `set_param` tests the handle before it sends anything.
Light::Light(VisualServer::LightType p_type) : type(p_type) {
	set_disable_scale(true);
	VisualServer *server = VisualServer::get_singleton();
	if (!server) {
		return;
	}
	// The type is constant, so a node keeps the kind of light chosen here for its whole life.
	switch (type) {
		case VisualServer::LIGHT_DIRECTIONAL: light = server->directional_light_create(); break;
		case VisualServer::LIGHT_OMNI: light = server->omni_light_create(); break;
		case VisualServer::LIGHT_SPOT: light = server->spot_light_create(); break;
	}
	// The instance is what stands in the world; the light is only its base. Moving or hiding the
	// node therefore acts on the instance and leaves the light's own settings alone.
	server->instance_set_base(get_instance(), light);
	// Sends the node's defaults, so that both sides agree from the start. The loop ends before the
	// split scale, which `DirectionalLight` sends from its own constructor. Colours, flags and the
	// cull mask are not sent here: the server's light keeps its own initial values for them until
	// their setters are called.
	for (int i = 0; i < PARAM_SHADOW_BIAS_SPLIT_SCALE; ++i) {
		server->light_set_param(light, VisualServer::LightParam(i), param[i]);
	}
}

Light::~Light() {
	if (VisualServer *server = VisualServer::get_singleton(); server && light.is_valid()) {
		// The instance belongs to the base class, whose destructor runs after this one, so it
		// outlives the light. It has to let go of the light first, or it would refer to something
		// already freed.
		server->instance_set_base(get_instance(), RID());
		server->free(light);
	}
}

// Keeps x, z and the turns about y and z, and replaces only the height and the tilt about x. With
// a tilt of -50, a light at (3, 7, 4) turned by (10, 30, 0) ends at (3, 2, 4) turned by (-50, 30,
// 0). A negative tilt points the -Z axis downwards.
void Light::_take_place(float p_tilt) {
	const Vector3 place = get_translation(), rotation = get_rotation_degrees();
	set_translation(Vector3(place.x, 2, place.z));
	set_rotation_degrees(Vector3(p_tilt, rotation.y, rotation.z));
}

void Light::set_editor_only(bool p_editor_only) {
	editor_only = p_editor_only;
	// `_is_shown` reads the flag, so it has to be stored before this call.
	_sync_visibility();
}

// An index outside 0 to PARAM_MAX - 1 is refused before it can touch the array. Scripts can pass
// any integer here, so the enum type alone is no protection.
void Light::set_param(Param p_param, float p_value) {
	FAIL_INDEX(p_param, PARAM_MAX);
	param[p_param] = p_value;
	// The derived constructors call this even when there is no server; the empty handle then keeps
	// the value in the node only.
	if (light.is_valid()) {
		VisualServer::get_singleton()->light_set_param(light, VisualServer::LightParam(p_param), p_value);
	}
}

// Answers from the node's array, and with 0 for an index out of range.
float Light::get_param(Param p_param) const {
	FAIL_INDEX_V(p_param, PARAM_MAX, 0);
	return param[p_param];
}

// Like the setters below, this uses the server without a test, so it must not be called when there
// is none.
void Light::set_color(const Color &p_color) {
	color = p_color;
	VisualServer::get_singleton()->light_set_color(light, color);
}

void Light::set_negative(bool p_enabled) {
	negative = p_enabled;
	VisualServer::get_singleton()->light_set_negative(light, negative);
}

// One bit for each layer: a mask of 5 has bits 0 and 2 set and so picks two layers.
void Light::set_cull_mask(uint32_t p_cull_mask) {
	cull_mask = p_cull_mask;
	VisualServer::get_singleton()->light_set_cull_mask(light, cull_mask);
}

void Light::set_shadow(bool p_enabled) {
	shadow = p_enabled;
	VisualServer::get_singleton()->light_set_shadow(light, shadow);
}

void Light::set_shadow_color(const Color &p_shadow_color) {
	shadow_color = p_shadow_color;
	VisualServer::get_singleton()->light_set_shadow_color(light, shadow_color);
}

void Light::set_shadow_reverse_cull_face(bool p_enable) {
	reverse_cull = p_enable;
	VisualServer::get_singleton()->light_set_reverse_cull_face_mode(light, reverse_cull);
}

void Light::set_bake_mode(BakeMode p_bake_mode) {
	bake_mode = p_bake_mode;
	// The node's enumerators are defined from the server's, so the cast keeps the number and needs
	// no table. The same holds for the shadow mode casts further down.
	VisualServer::get_singleton()->light_set_bake_mode(light, VisualServer::LightBakeMode(bake_mode));
}

// The box is in the node's own space and is worked out anew from the current parameters at each
// call.
AABB Light::get_aabb() const {
	const float range = param[PARAM_RANGE];
	switch (type) {
		// A directional light has no reach to measure, so it gets a fixed box of two units around
		// its origin.
		case VisualServer::LIGHT_DIRECTIONAL: return AABB(Vector3(-1, -1, -1), Vector3(2, 2, 2));
		// `AABB` takes a corner and a size, not two corners: a range of 5 gives the corner (-5,
		// -5, -5) and the size (10, 10, 10).
		case VisualServer::LIGHT_OMNI: return AABB(Vector3(-range, -range, -range), Vector3(range, range, range) * 2);
		case VisualServer::LIGHT_SPOT: break;
	}
	// The angle runs from the axis to the edge, so its tangent times the range is the radius of
	// the cone's far end. At 45 degrees and a range of 5 that is 5.
	const float width = std::tan(float(Math::deg2rad(param[PARAM_SPOT_ANGLE]))) * range;
	// The cone opens along -Z from the origin, so the box reaches from -range to 0 in z. With the
	// numbers above, its corner is (-5, -5, -5) and its size (10, 10, 5).
	return AABB(Vector3(-width, -width, -range), Vector3(width * 2, width * 2, range));
}

void Light::validate_property_info(PropertyInfo &r_property) const {
	const VisualServer *server = VisualServer::get_singleton();
	// The name has to match the one bound in `_bind_methods`. The server is tested because
	// properties can be listed without one.
	if (r_property.name == "shadow_contact" && server && server->is_low_feature_renderer()) {
		// Replaces the usage instead of adding to it, which takes the property out of the editor.
		// The parameter itself can still be set and read.
		r_property.usage = PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL;
	}
}

// Binds what all lights share; the derived classes bind only their own additions and reuse
// `set_param` and `get_param` from here.
void Light::_bind_methods() {
	ClassDB::bind_method({ "set_editor_only", "editor_only" }, &Light::set_editor_only);
	ClassDB::bind_method({ "is_editor_only" }, &Light::is_editor_only);
	ClassDB::bind_method({ "set_param", "param", "value" }, &Light::set_param);
	ClassDB::bind_method({ "get_param", "param" }, &Light::get_param);
	ClassDB::bind_method({ "set_shadow", "enabled" }, &Light::set_shadow);
	ClassDB::bind_method({ "has_shadow" }, &Light::has_shadow);
	ClassDB::bind_method({ "set_negative", "enabled" }, &Light::set_negative);
	ClassDB::bind_method({ "is_negative" }, &Light::is_negative);
	ClassDB::bind_method({ "set_cull_mask", "cull_mask" }, &Light::set_cull_mask);
	ClassDB::bind_method({ "get_cull_mask" }, &Light::get_cull_mask);
	ClassDB::bind_method({ "set_color", "color" }, &Light::set_color);
	ClassDB::bind_method({ "get_color" }, &Light::get_color);
	ClassDB::bind_method({ "set_shadow_reverse_cull_face", "enable" }, &Light::set_shadow_reverse_cull_face);
	ClassDB::bind_method({ "get_shadow_reverse_cull_face" }, &Light::get_shadow_reverse_cull_face);
	ClassDB::bind_method({ "set_shadow_color", "shadow_color" }, &Light::set_shadow_color);
	ClassDB::bind_method({ "get_shadow_color" }, &Light::get_shadow_color);
	ClassDB::bind_method({ "set_bake_mode", "bake_mode" }, &Light::set_bake_mode);
	ClassDB::bind_method({ "get_bake_mode" }, &Light::get_bake_mode);

	BIND_GROUP("Lights", "light_");
	BIND_PROPERTY(PropertyInfo(Variant::COLOR, "light_color", PROPERTY_HINT_COLOR_NO_ALPHA), "set_color", "get_color");
	// The last argument is an index that goes to the setter and getter ahead of the value: writing
	// `light_energy` calls `set_param(PARAM_ENERGY, value)`. One pair of methods can so serve many
	// properties.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "light_energy", PROPERTY_HINT_RANGE, "0,16,0.01,or_greater"), "set_param", "get_param",
			PARAM_ENERGY);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "light_indirect_energy", PROPERTY_HINT_RANGE, "0,16,0.01,or_greater", PROPERTY_USAGE_MARKED),
			"set_param", "get_param", PARAM_INDIRECT_ENERGY);
	BIND_PROPERTY(
			PropertyInfo(Variant::BOOL, "light_negative", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_MARKED), "set_negative", "is_negative");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "light_specular", PROPERTY_HINT_RANGE, "0,1,0.01"), "set_param", "get_param", PARAM_SPECULAR);
	// The names in an enum hint count from 0, so they have to stay in the order of the BAKE_
	// values. This goes for the other enum hints below too.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "light_bake_mode", PROPERTY_HINT_ENUM, "Disable,Indirect,All", PROPERTY_USAGE_MARKED),
			"set_bake_mode", "get_bake_mode");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "light_cull_mask", PROPERTY_HINT_LAYERS_3D_RENDER, "", PROPERTY_USAGE_MARKED), "set_cull_mask",
			"get_cull_mask");
	BIND_GROUP("Shadow", "shadow_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "shadow_enabled"), "set_shadow", "has_shadow");
	BIND_PROPERTY(PropertyInfo(Variant::COLOR, "shadow_color", PROPERTY_HINT_COLOR_NO_ALPHA), "set_shadow_color", "get_shadow_color");
	BIND_PROPERTY(
			PropertyInfo(Variant::REAL, "shadow_bias", PROPERTY_HINT_RANGE, "-16,16,0.01"), "set_param", "get_param", PARAM_SHADOW_BIAS);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "shadow_contact", PROPERTY_HINT_RANGE, "0,16,0.01"), "set_param", "get_param",
			PARAM_CONTACT_SHADOW_SIZE);
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "shadow_reverse_cull_face"), "set_shadow_reverse_cull_face", "get_shadow_reverse_cull_face");
	// `editor_only` does not share a prefix with other properties, hence the empty one.
	BIND_GROUP("Editor", "");
	BIND_PROPERTY(
			PropertyInfo(Variant::BOOL, "editor_only", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_MARKED), "set_editor_only", "is_editor_only");
	// An empty group ends the one before, so that nothing bound later is listed under "Editor".
	BIND_GROUP("", "");

	BIND_ENUM_CONSTANT(PARAM_ENERGY);
	BIND_ENUM_CONSTANT(PARAM_INDIRECT_ENERGY);
	BIND_ENUM_CONSTANT(PARAM_SPECULAR);
	BIND_ENUM_CONSTANT(PARAM_RANGE);
	BIND_ENUM_CONSTANT(PARAM_ATTENUATION);
	BIND_ENUM_CONSTANT(PARAM_SPOT_ANGLE);
	BIND_ENUM_CONSTANT(PARAM_SPOT_ATTENUATION);
	BIND_ENUM_CONSTANT(PARAM_CONTACT_SHADOW_SIZE);
	BIND_ENUM_CONSTANT(PARAM_SHADOW_MAX_DISTANCE);
	BIND_ENUM_CONSTANT(PARAM_SHADOW_SPLIT_1_OFFSET);
	BIND_ENUM_CONSTANT(PARAM_SHADOW_SPLIT_2_OFFSET);
	BIND_ENUM_CONSTANT(PARAM_SHADOW_SPLIT_3_OFFSET);
	BIND_ENUM_CONSTANT(PARAM_SHADOW_NORMAL_BIAS);
	BIND_ENUM_CONSTANT(PARAM_SHADOW_BIAS);
	BIND_ENUM_CONSTANT(PARAM_SHADOW_BIAS_SPLIT_SCALE);
	BIND_ENUM_CONSTANT(PARAM_MAX);

	BIND_ENUM_CONSTANT(BAKE_DISABLED);
	BIND_ENUM_CONSTANT(BAKE_INDIRECT);
	BIND_ENUM_CONSTANT(BAKE_ALL);
}

// The base constructor has already sent the common defaults; these four replace them with values
// for a directional light.
DirectionalLight::DirectionalLight() : Light(VisualServer::LIGHT_DIRECTIONAL) {
	set_param(PARAM_SHADOW_NORMAL_BIAS, 0.4);
	set_param(PARAM_SHADOW_BIAS, 0.05);
	set_param(PARAM_SHADOW_MAX_DISTANCE, 100);
	set_param(PARAM_SHADOW_BIAS_SPLIT_SCALE, 0.25);
	// `set_param` manages without a server, but these two setters do not. They send the modes that
	// the fields start with, so that the server's light matches the node.
	if (VisualServer::get_singleton()) {
		set_shadow_mode(shadow_mode);
		set_shadow_depth_range(shadow_depth_range);
	}
}

void DirectionalLight::_notification(int p_what) {
	if (p_what == NOTIFICATION_PLACE) {
		// Tilts the light 50 degrees below the horizon, so that it falls on a new scene at a
		// slant.
		_take_place(-50);
	}
}

void DirectionalLight::set_shadow_mode(ShadowMode p_mode) {
	shadow_mode = p_mode;
	VisualServer::get_singleton()->light_directional_set_shadow_mode(_get_light(), VisualServer::LightDirectionalShadowMode(shadow_mode));
}

void DirectionalLight::set_shadow_depth_range(ShadowDepthRange p_mode) {
	shadow_depth_range = p_mode;
	VisualServer::get_singleton()->light_directional_set_shadow_depth_range_mode(
			_get_light(), VisualServer::LightDirectionalShadowDepthRangeMode(shadow_depth_range));
}

// The constructor does not call this, so the server first hears of the setting when somebody
// changes it.
void DirectionalLight::set_blend_splits(bool p_enabled) {
	blend_splits = p_enabled;
	VisualServer::get_singleton()->light_directional_set_blend_splits(_get_light(), blend_splits);
}

void DirectionalLight::_bind_methods() {
	ClassDB::bind_method({ "set_shadow_mode", "mode" }, &DirectionalLight::set_shadow_mode);
	ClassDB::bind_method({ "get_shadow_mode" }, &DirectionalLight::get_shadow_mode);
	ClassDB::bind_method({ "set_shadow_depth_range", "mode" }, &DirectionalLight::set_shadow_depth_range);
	ClassDB::bind_method({ "get_shadow_depth_range" }, &DirectionalLight::get_shadow_depth_range);
	ClassDB::bind_method({ "set_blend_splits", "enabled" }, &DirectionalLight::set_blend_splits);
	ClassDB::bind_method({ "is_blend_splits_enabled" }, &DirectionalLight::is_blend_splits_enabled);

	// Shortens the entries that differ only in name, range and parameter. The hint comes last, as
	// only the maximum distance needs another one.
	const auto bind_range = [](const char *p_name, const char *p_range, Param p_param, PropertyHint p_hint = PROPERTY_HINT_RANGE) {
		BIND_PROPERTY(PropertyInfo(Variant::REAL, p_name, p_hint, p_range, PROPERTY_USAGE_MARKED), "set_param", "get_param", p_param);
	};
	BIND_GROUP("Directional Shadow", "directional_shadow_");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "directional_shadow_mode", PROPERTY_HINT_ENUM, "Orthogonal,PSSM 2 Splits,PSSM 4 Splits",
						  PROPERTY_USAGE_MARKED),
			"set_shadow_mode", "get_shadow_mode");
	bind_range("directional_shadow_split_1", "0,1,0.001", PARAM_SHADOW_SPLIT_1_OFFSET);
	bind_range("directional_shadow_split_2", "0,1,0.001", PARAM_SHADOW_SPLIT_2_OFFSET);
	bind_range("directional_shadow_split_3", "0,1,0.001", PARAM_SHADOW_SPLIT_3_OFFSET);
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "directional_shadow_blend_splits", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_MARKED),
			"set_blend_splits", "is_blend_splits_enabled");
	bind_range("directional_shadow_normal_bias", "0,16,0.01", PARAM_SHADOW_NORMAL_BIAS);
	bind_range("directional_shadow_bias_split_scale", "0,1,0.01", PARAM_SHADOW_BIAS_SPLIT_SCALE);
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "directional_shadow_depth_range", PROPERTY_HINT_ENUM, "Stable,Optimized", PROPERTY_USAGE_MARKED),
			"set_shadow_depth_range", "get_shadow_depth_range");
	// Spans a few units to thousands, so the slider is exponential; `or_greater` also lets a value
	// above 8192 be entered.
	bind_range("directional_shadow_max_distance", "0,8192,0.1,or_greater", PARAM_SHADOW_MAX_DISTANCE, PROPERTY_HINT_EXP_RANGE);

	BIND_ENUM_CONSTANT(SHADOW_ORTHOGONAL);
	BIND_ENUM_CONSTANT(SHADOW_PARALLEL_2_SPLITS);
	BIND_ENUM_CONSTANT(SHADOW_PARALLEL_4_SPLITS);
	BIND_ENUM_CONSTANT(SHADOW_DEPTH_RANGE_STABLE);
	BIND_ENUM_CONSTANT(SHADOW_DEPTH_RANGE_OPTIMIZED);
}

// Keeps the common parameter defaults and sends only the two shadow settings that the base class
// does not know.
OmniLight::OmniLight() : Light(VisualServer::LIGHT_OMNI) {
	if (VisualServer::get_singleton()) {
		set_shadow_mode(shadow_mode);
		set_shadow_detail(shadow_detail);
	}
}

void OmniLight::set_shadow_mode(ShadowMode p_mode) {
	shadow_mode = p_mode;
	VisualServer::get_singleton()->light_omni_set_shadow_mode(_get_light(), VisualServer::LightOmniShadowMode(shadow_mode));
}

void OmniLight::set_shadow_detail(ShadowDetail p_detail) {
	shadow_detail = p_detail;
	VisualServer::get_singleton()->light_omni_set_shadow_detail(_get_light(), VisualServer::LightOmniShadowDetail(shadow_detail));
}

void OmniLight::_bind_methods() {
	ClassDB::bind_method({ "set_shadow_mode", "mode" }, &OmniLight::set_shadow_mode);
	ClassDB::bind_method({ "get_shadow_mode" }, &OmniLight::get_shadow_mode);
	ClassDB::bind_method({ "set_shadow_detail", "detail" }, &OmniLight::set_shadow_detail);
	ClassDB::bind_method({ "get_shadow_detail" }, &OmniLight::get_shadow_detail);

	BIND_GROUP("Omni", "omni_");
	// `omni_range` and `spot_range` are the same parameter, PARAM_RANGE, under the name that suits
	// each class.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "omni_range", PROPERTY_HINT_EXP_RANGE, "0,4096,0.1,or_greater"), "set_param", "get_param",
			PARAM_RANGE);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "omni_attenuation", PROPERTY_HINT_EXP_EASING, "attenuation"), "set_param", "get_param",
			PARAM_ATTENUATION);
	BIND_PROPERTY(PropertyInfo(Variant::INT, "omni_shadow_mode", PROPERTY_HINT_ENUM, "Dual Paraboloid,Cube", PROPERTY_USAGE_MARKED),
			"set_shadow_mode", "get_shadow_mode");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "omni_shadow_detail", PROPERTY_HINT_ENUM, "Vertical,Horizontal", PROPERTY_USAGE_MARKED),
			"set_shadow_detail", "get_shadow_detail");

	BIND_ENUM_CONSTANT(SHADOW_DUAL_PARABOLOID);
	BIND_ENUM_CONSTANT(SHADOW_CUBE);
	BIND_ENUM_CONSTANT(SHADOW_DETAIL_VERTICAL);
	BIND_ENUM_CONSTANT(SHADOW_DETAIL_HORIZONTAL);
}

void SpotLight::_notification(int p_what) {
	if (p_what == NOTIFICATION_PLACE) {
		// Points the cone straight down.
		_take_place(-90);
	}
}

// Cones this wide have no proper shadows. The player has no text for it, only its place in the list.
String SpotLight::get_configuration_warning() const {
	const String warning = Light::get_configuration_warning();
	// The angle counts from the axis, so 90 already opens the cone to a half space, and the limit
	// itself is included. Only a warning from the base class gets the blank line after it; an
	// empty one stays empty.
	return has_shadow() && get_param(PARAM_SPOT_ANGLE) >= 90 && !warning.empty() ? warning + "\n\n" : warning;
}

// Needs no methods of its own, as the four properties all go through the parameter methods of
// `Light`.
void SpotLight::_bind_methods() {
	BIND_GROUP("Spot", "spot_");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "spot_range", PROPERTY_HINT_EXP_RANGE, "0,4096,0.1,or_greater"), "set_param", "get_param",
			PARAM_RANGE);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "spot_attenuation", PROPERTY_HINT_EXP_EASING, "attenuation"), "set_param", "get_param",
			PARAM_ATTENUATION);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "spot_angle", PROPERTY_HINT_RANGE, "0,180,0.1"), "set_param", "get_param", PARAM_SPOT_ANGLE);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "spot_angle_attenuation", PROPERTY_HINT_EXP_EASING, "attenuation"), "set_param", "get_param",
			PARAM_SPOT_ATTENUATION);
}
