/*
 * Holds the drawing settings that kinds of geometry share and passes them to the rendering server
 * under the RID of this instance. Most setters store the value and then send it, so the getters
 * can answer without asking the server. The lightmap settings are only stored, and the custom box
 * is only sent. The four LOD values travel together, whichever of them changes.
 */
#include "scene/3d/drawing/geometry_instance.h"

#include "core/object/class_db.h"

// The member keeps the material alive while the server knows only its RID. A null reference is
// sent as an empty RID. Subclasses may override this; `MeshInstance` does, to rebuild its software
// skinning as well.
void GeometryInstance::set_material_override(const Ref<Material> &p_material) {
	material_override = p_material;
	VisualServer::get_singleton()->instance_geometry_set_material_override(
			get_instance(), material_override.is_valid() ? material_override->get_rid() : RID());
}

void GeometryInstance::set_flag(Flags p_flag, bool p_value) {
	// The flag is an index into `flags`, so FLAG_MAX and anything beyond is refused before the
	// array is touched.
	FAIL_INDEX(p_flag, FLAG_MAX);
	// Only a change reaches the server. All flags start as false, so setting one to false at first
	// sends nothing.
	if (flags[p_flag] != p_value) {
		flags[p_flag] = p_value;
		// The cast holds because `Flags` takes its values from the server's own constants.
		VisualServer::get_singleton()->instance_geometry_set_flag(get_instance(), VisualServer::InstanceFlags(p_flag), p_value);
	}
}

bool GeometryInstance::get_flag(Flags p_flag) const {
	FAIL_INDEX_V(p_flag, FLAG_MAX, false);
	return flags[p_flag];
}

void GeometryInstance::set_cast_shadows_setting(ShadowCastingSetting p_shadow_casting_setting) {
	shadow_casting_setting = p_shadow_casting_setting;
	// This cast, too, relies on the enum being defined by the server's values.
	VisualServer::get_singleton()->instance_geometry_set_cast_shadows_setting(
			get_instance(), VisualServer::ShadowCastingSetting(shadow_casting_setting));
}

void GeometryInstance::set_lightmap_scale(LightmapScale p_scale) {
	FAIL_INDEX(p_scale, LIGHTMAP_SCALE_MAX);
	// What is stored is the position in the enum, not the factor: LIGHTMAP_SCALE_8X is 3. Whoever
	// wants the factor has to convert it.
	lightmap_scale = p_scale;
}

// The server takes the whole range in one call, so a setter must store its value before it calls
// this.
void GeometryInstance::_send_draw_range() {
	VisualServer::get_singleton()->instance_geometry_set_draw_range(
			get_instance(), lod_min_distance, lod_max_distance, lod_min_hysteresis, lod_max_hysteresis);
}

void GeometryInstance::set_lod_min_distance(float p_distance) {
	lod_min_distance = p_distance;
	_send_draw_range();
}

// With a minimum of 10 already stored, setting 50 here sends 10 and 50, along with both hysteresis
// values as they were.
void GeometryInstance::set_lod_max_distance(float p_distance) {
	lod_max_distance = p_distance;
	_send_draw_range();
}

void GeometryInstance::set_lod_min_hysteresis(float p_hysteresis) {
	lod_min_hysteresis = p_hysteresis;
	_send_draw_range();
}

void GeometryInstance::set_lod_max_hysteresis(float p_hysteresis) {
	lod_max_hysteresis = p_hysteresis;
	_send_draw_range();
}

void GeometryInstance::set_extra_cull_margin(float p_margin) {
	// A negative margin is refused and the old one stays, here and on the server. Zero is allowed.
	FAIL_IF(p_margin < 0);
	extra_cull_margin = p_margin;
	VisualServer::get_singleton()->instance_set_extra_visibility_margin(get_instance(), extra_cull_margin);
}

// Nothing is stored here, so the box can't be read back from this class; `get_aabb` is left to the
// subclasses.
void GeometryInstance::set_custom_aabb(const AABB &p_aabb) {
	VisualServer::get_singleton()->instance_set_custom_aabb(get_instance(), p_aabb);
}

void GeometryInstance::_bind_methods() {
	// A pointer to a virtual method calls the override, so a script that sets this on a
	// `MeshInstance` gets that class's version.
	ClassDB::bind_method({ "set_material_override", "material" }, &GeometryInstance::set_material_override);
	ClassDB::bind_method({ "get_material_override" }, &GeometryInstance::get_material_override);
	ClassDB::bind_method({ "set_flag", "flag", "value" }, &GeometryInstance::set_flag);
	ClassDB::bind_method({ "get_flag", "flag" }, &GeometryInstance::get_flag);
	ClassDB::bind_method({ "set_cast_shadows_setting", "shadow_casting_setting" }, &GeometryInstance::set_cast_shadows_setting);
	ClassDB::bind_method({ "get_cast_shadows_setting" }, &GeometryInstance::get_cast_shadows_setting);
	ClassDB::bind_method({ "set_generate_lightmap", "enabled" }, &GeometryInstance::set_generate_lightmap);
	ClassDB::bind_method({ "get_generate_lightmap" }, &GeometryInstance::get_generate_lightmap);
	ClassDB::bind_method({ "set_lightmap_scale", "scale" }, &GeometryInstance::set_lightmap_scale);
	ClassDB::bind_method({ "get_lightmap_scale" }, &GeometryInstance::get_lightmap_scale);
	ClassDB::bind_method({ "set_lod_max_hysteresis", "mode" }, &GeometryInstance::set_lod_max_hysteresis);
	ClassDB::bind_method({ "get_lod_max_hysteresis" }, &GeometryInstance::get_lod_max_hysteresis);
	ClassDB::bind_method({ "set_lod_max_distance", "mode" }, &GeometryInstance::set_lod_max_distance);
	ClassDB::bind_method({ "get_lod_max_distance" }, &GeometryInstance::get_lod_max_distance);
	ClassDB::bind_method({ "set_lod_min_hysteresis", "mode" }, &GeometryInstance::set_lod_min_hysteresis);
	ClassDB::bind_method({ "get_lod_min_hysteresis" }, &GeometryInstance::get_lod_min_hysteresis);
	ClassDB::bind_method({ "set_lod_min_distance", "mode" }, &GeometryInstance::set_lod_min_distance);
	ClassDB::bind_method({ "get_lod_min_distance" }, &GeometryInstance::get_lod_min_distance);
	ClassDB::bind_method({ "set_extra_cull_margin", "margin" }, &GeometryInstance::set_extra_cull_margin);
	ClassDB::bind_method({ "get_extra_cull_margin" }, &GeometryInstance::get_extra_cull_margin);
	ClassDB::bind_method({ "set_custom_aabb", "aabb" }, &GeometryInstance::set_custom_aabb);
	ClassDB::bind_method({ "get_aabb" }, &GeometryInstance::get_aabb);

	BIND_GROUP("Geometry", "");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "material_override", PROPERTY_HINT_RESOURCE_TYPE, "ShaderMaterial,SpatialMaterial"),
			"set_material_override", "get_material_override");
	// The labels must keep the order of `ShadowCastingSetting`, since the editor stores the
	// position of the chosen one.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "cast_shadow", PROPERTY_HINT_ENUM, "Off,On,Double-Sided,Shadows Only"),
			"set_cast_shadows_setting", "get_cast_shadows_setting");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "extra_cull_margin", PROPERTY_HINT_RANGE, "0,16384,0.01"), "set_extra_cull_margin",
			"get_extra_cull_margin");
	BIND_GROUP("Baked Light", "");
	// The last argument is handed to `set_flag` and `get_flag` as their first, so one pair of
	// methods can serve a property for each flag.
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "use_in_baked_light"), "set_flag", "get_flag", FLAG_USE_BAKED_LIGHT);
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "generate_lightmap"), "set_generate_lightmap", "get_generate_lightmap");
	// Here as well the position counts: "4x" is the third label and stores 2, which is
	// LIGHTMAP_SCALE_4X.
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "lightmap_scale", PROPERTY_HINT_ENUM, "1x,2x,4x,8x"), "set_lightmap_scale", "get_lightmap_scale");
	BIND_GROUP("LOD", "lod_");
	// The accessor names are put together from the property name: "lod_min_distance" leads to
	// "set_lod_min_distance" and "get_lod_min_distance". Renaming one of the methods bound above
	// means changing this list too.
	for (const char *name : { "lod_min_distance", "lod_min_hysteresis", "lod_max_distance", "lod_max_hysteresis" }) {
		BIND_PROPERTY(PropertyInfo(Variant::INT, name, PROPERTY_HINT_RANGE, "0,32768,0.01"), "set_" + String(name), "get_" + String(name));
	}

	BIND_ENUM_CONSTANT(LIGHTMAP_SCALE_1X);
	BIND_ENUM_CONSTANT(LIGHTMAP_SCALE_2X);
	BIND_ENUM_CONSTANT(LIGHTMAP_SCALE_4X);
	BIND_ENUM_CONSTANT(LIGHTMAP_SCALE_8X);
	BIND_ENUM_CONSTANT(LIGHTMAP_SCALE_MAX);
	BIND_ENUM_CONSTANT(SHADOW_CASTING_SETTING_OFF);
	BIND_ENUM_CONSTANT(SHADOW_CASTING_SETTING_ON);
	BIND_ENUM_CONSTANT(SHADOW_CASTING_SETTING_DOUBLE_SIDED);
	BIND_ENUM_CONSTANT(SHADOW_CASTING_SETTING_SHADOWS_ONLY);
	BIND_ENUM_CONSTANT(FLAG_USE_BAKED_LIGHT);
	BIND_ENUM_CONSTANT(FLAG_DRAW_NEXT_FRAME_IF_VISIBLE);
	BIND_ENUM_CONSTANT(FLAG_MAX);
}
