/*
 * Keeps one light on the rendering server in step with the node. The constructor makes it and the
 * destructor frees it; in between, most setters store their value and send it on at once, inside
 * the tree or not. Whether the light is on is the exception: _update_light_enabled works that out
 * from several states and sends it only inside the tree. Notifications bring the canvas, the
 * transform and the visibility. The constructor and the destructor can do without a server, but a
 * setter that sends needs one.
 */
#include "scene/2d/lights/light_2d.h"

#include "core/object/class_db.h"

// Sends none of the fields, so a default changed in the class must also be what a new light has on
// the server, or the two disagree until the setter is called.
Light2D::Light2D() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		light_rid = server->canvas_light_create();
	}
	// Without this, NOTIFICATION_TRANSFORM_CHANGED does not come, and the light would stay behind
	// when the node moves.
	set_notify_transform(true);
}

Light2D::~Light2D() {
	// Either may be missing: the server at this moment, or the light if there was no server when
	// the node was made.
	if (VisualServer *server = VisualServer::get_singleton(); server && light_rid.is_valid()) {
		server->free(light_rid);
	}
}

void Light2D::_notification(int p_what) {
	VisualServer *server = VisualServer::get_singleton();
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			server->canvas_light_attach_to_canvas(light_rid, get_canvas());
			// A change of the switches outside the tree was only stored, so the server learns of
			// it here.
			_update_light_enabled();
			break;
		case NOTIFICATION_TRANSFORM_CHANGED: server->canvas_light_set_transform(light_rid, get_global_transform()); break;
		case NOTIFICATION_VISIBILITY_CHANGED: _update_light_enabled(); break;
		case NOTIFICATION_EXIT_TREE:
			// An empty RID takes the light off its canvas. The light itself lives on with all its
			// settings and is attached again when the node next enters a tree.
			server->canvas_light_attach_to_canvas(light_rid, RID());
			_update_light_enabled();
			break;
	}
}

// The one place that decides whether the light is on, so whatever changes one of the conditions
// must call it. With enabled true and the node visible, editor_only still turns the light off.
// Outside the tree it does nothing, as ENTER_TREE calls it again.
void Light2D::_update_light_enabled() {
	if (is_inside_tree()) {
		VisualServer::get_singleton()->canvas_light_set_enabled(light_rid, enabled && is_visible_in_tree() && !editor_only);
	}
}

// The texture's area in the node's own space, centred on the offset. The scale enlarges the size
// but not the offset: a texture of 64 by 32 with scale 2 and offset (10, 0) gives a size of 128 by
// 64, starting at (-54, -32). Without a texture the rectangle is empty.
Rect2 Light2D::get_anchoring_rect() const {
	if (texture.is_null()) {
		return Rect2();
	}
	const Vector2 size = texture->get_size() * texture_scale;
	return Rect2(texture_offset - size * 0.5f, size);
}

void Light2D::set_enabled(bool p_enabled) {
	enabled = p_enabled;
	_update_light_enabled();
}

// The stored enabled stays as it is, so the light comes back by itself once this is false again.
void Light2D::set_editor_only(bool p_editor_only) {
	editor_only = p_editor_only;
	_update_light_enabled();
}

void Light2D::set_texture(const Ref<Texture> &p_texture) {
	texture = p_texture;
	// The server only gets the RID; the reference held in the field keeps the texture alive
	// meanwhile. An empty RID takes the old texture away.
	VisualServer::get_singleton()->canvas_light_set_texture(light_rid, texture.is_valid() ? texture->get_rid() : RID());
}

void Light2D::set_texture_offset(const Vector2 &p_offset) {
	texture_offset = p_offset;
	VisualServer::get_singleton()->canvas_light_set_texture_offset(light_rid, texture_offset);
	// The offset moves the rectangle of get_anchoring_rect, so those who rely on it must hear of
	// the change.
	item_rect_changed();
}

void Light2D::set_texture_scale(float p_scale) {
	// Only an exact zero is replaced, so that the light never shrinks to no size at all; the
	// getter then returns 0.00001. Negative values pass unchanged.
	texture_scale = p_scale == 0 ? 0.00001f : p_scale;
	VisualServer::get_singleton()->canvas_light_set_scale(light_rid, texture_scale);
	item_rect_changed();
}

void Light2D::set_color(const Color &p_color) {
	color = p_color;
	VisualServer::get_singleton()->canvas_light_set_color(light_rid, color);
}

void Light2D::set_height(float p_height) {
	height = p_height;
	VisualServer::get_singleton()->canvas_light_set_height(light_rid, height);
}

void Light2D::set_energy(float p_energy) {
	energy = p_energy;
	VisualServer::get_singleton()->canvas_light_set_energy(light_rid, energy);
}

// Both ends travel in one call, so the other one is sent again as stored. Moving a range from
// 0..10 to 20..30 by its minimum first gives the server 20..10 until the maximum follows.
void Light2D::set_z_range_min(int p_z) {
	z_range_min = p_z;
	VisualServer::get_singleton()->canvas_light_set_z_range(light_rid, z_range_min, z_range_max);
}

void Light2D::set_z_range_max(int p_z) {
	z_range_max = p_z;
	VisualServer::get_singleton()->canvas_light_set_z_range(light_rid, z_range_min, z_range_max);
}

// Works like the z range: the server gets the pair, with the end that did not change taken from
// its field.
void Light2D::set_layer_range_min(int p_layer) {
	layer_range_min = p_layer;
	VisualServer::get_singleton()->canvas_light_set_layer_range(light_rid, layer_range_min, layer_range_max);
}

void Light2D::set_layer_range_max(int p_layer) {
	layer_range_max = p_layer;
	VisualServer::get_singleton()->canvas_light_set_layer_range(light_rid, layer_range_min, layer_range_max);
}

void Light2D::set_item_cull_mask(int p_mask) {
	item_cull_mask = p_mask;
	VisualServer::get_singleton()->canvas_light_set_item_cull_mask(light_rid, item_cull_mask);
}

// Independent of item_cull_mask: setting one mask leaves the other alone, both here and in what is
// sent.
void Light2D::set_item_shadow_cull_mask(int p_mask) {
	item_shadow_cull_mask = p_mask;
	VisualServer::get_singleton()->canvas_light_set_item_shadow_cull_mask(light_rid, item_shadow_cull_mask);
}

void Light2D::set_mode(Mode p_mode) {
	mode = p_mode;
	// A plain cast is enough because the values of Mode are defined as those of the server. A new
	// mode must be defined the same way.
	VisualServer::get_singleton()->canvas_light_set_mode(light_rid, VisualServer::CanvasLightMode(mode));
}

void Light2D::set_shadow_enabled(bool p_enabled) {
	shadow_enabled = p_enabled;
	VisualServer::get_singleton()->canvas_light_set_shadow_enabled(light_rid, shadow_enabled);
}

// Keeps the size as given, even where the server rounds it: after 1000 the getter returns 1000,
// while the server takes 1024.
void Light2D::set_shadow_buffer_size(int p_size) {
	shadow_buffer_size = p_size;
	VisualServer::get_singleton()->canvas_light_set_shadow_buffer_size(light_rid, shadow_buffer_size);
}

void Light2D::set_shadow_smooth(float p_smooth) {
	shadow_smooth = p_smooth;
	VisualServer::get_singleton()->canvas_light_set_shadow_smooth(light_rid, shadow_smooth);
}

void Light2D::set_shadow_gradient_length(float p_length) {
	shadow_gradient_length = p_length;
	VisualServer::get_singleton()->canvas_light_set_shadow_gradient_length(light_rid, shadow_gradient_length);
}

void Light2D::set_shadow_filter(ShadowFilter p_filter) {
	shadow_filter = p_filter;
	// As with the mode, the cast relies on ShadowFilter having the server's own values.
	VisualServer::get_singleton()->canvas_light_set_shadow_filter(light_rid, VisualServer::CanvasLightShadowFilter(shadow_filter));
}

void Light2D::set_shadow_color(const Color &p_color) {
	shadow_color = p_color;
	VisualServer::get_singleton()->canvas_light_set_shadow_color(light_rid, shadow_color);
}

// Methods come first, since the properties below refer to them by name. Those strings must match
// exactly, and the compiler does not check them.
void Light2D::_bind_methods() {
	ClassDB::bind_method({ "set_enabled", "enabled" }, &Light2D::set_enabled);
	ClassDB::bind_method({ "is_enabled" }, &Light2D::is_enabled);
	ClassDB::bind_method({ "set_editor_only", "editor_only" }, &Light2D::set_editor_only);
	ClassDB::bind_method({ "is_editor_only" }, &Light2D::is_editor_only);
	ClassDB::bind_method({ "set_texture", "texture" }, &Light2D::set_texture);
	ClassDB::bind_method({ "get_texture" }, &Light2D::get_texture);
	ClassDB::bind_method({ "set_texture_offset", "texture_offset" }, &Light2D::set_texture_offset);
	ClassDB::bind_method({ "get_texture_offset" }, &Light2D::get_texture_offset);
	ClassDB::bind_method({ "set_color", "color" }, &Light2D::set_color);
	ClassDB::bind_method({ "get_color" }, &Light2D::get_color);
	ClassDB::bind_method({ "set_height", "height" }, &Light2D::set_height);
	ClassDB::bind_method({ "get_height" }, &Light2D::get_height);
	ClassDB::bind_method({ "set_energy", "energy" }, &Light2D::set_energy);
	ClassDB::bind_method({ "get_energy" }, &Light2D::get_energy);
	ClassDB::bind_method({ "set_texture_scale", "texture_scale" }, &Light2D::set_texture_scale);
	ClassDB::bind_method({ "get_texture_scale" }, &Light2D::get_texture_scale);
	ClassDB::bind_method({ "set_z_range_min", "z" }, &Light2D::set_z_range_min);
	ClassDB::bind_method({ "get_z_range_min" }, &Light2D::get_z_range_min);
	ClassDB::bind_method({ "set_z_range_max", "z" }, &Light2D::set_z_range_max);
	ClassDB::bind_method({ "get_z_range_max" }, &Light2D::get_z_range_max);
	ClassDB::bind_method({ "set_layer_range_min", "layer" }, &Light2D::set_layer_range_min);
	ClassDB::bind_method({ "get_layer_range_min" }, &Light2D::get_layer_range_min);
	ClassDB::bind_method({ "set_layer_range_max", "layer" }, &Light2D::set_layer_range_max);
	ClassDB::bind_method({ "get_layer_range_max" }, &Light2D::get_layer_range_max);
	ClassDB::bind_method({ "set_item_cull_mask", "item_cull_mask" }, &Light2D::set_item_cull_mask);
	ClassDB::bind_method({ "get_item_cull_mask" }, &Light2D::get_item_cull_mask);
	ClassDB::bind_method({ "set_item_shadow_cull_mask", "item_shadow_cull_mask" }, &Light2D::set_item_shadow_cull_mask);
	ClassDB::bind_method({ "get_item_shadow_cull_mask" }, &Light2D::get_item_shadow_cull_mask);
	ClassDB::bind_method({ "set_mode", "mode" }, &Light2D::set_mode);
	ClassDB::bind_method({ "get_mode" }, &Light2D::get_mode);
	ClassDB::bind_method({ "set_shadow_enabled", "enabled" }, &Light2D::set_shadow_enabled);
	ClassDB::bind_method({ "is_shadow_enabled" }, &Light2D::is_shadow_enabled);
	ClassDB::bind_method({ "set_shadow_buffer_size", "size" }, &Light2D::set_shadow_buffer_size);
	ClassDB::bind_method({ "get_shadow_buffer_size" }, &Light2D::get_shadow_buffer_size);
	ClassDB::bind_method({ "set_shadow_smooth", "smooth" }, &Light2D::set_shadow_smooth);
	ClassDB::bind_method({ "get_shadow_smooth" }, &Light2D::get_shadow_smooth);
	ClassDB::bind_method({ "set_shadow_gradient_length", "multiplier" }, &Light2D::set_shadow_gradient_length);
	ClassDB::bind_method({ "get_shadow_gradient_length" }, &Light2D::get_shadow_gradient_length);
	ClassDB::bind_method({ "set_shadow_filter", "filter" }, &Light2D::set_shadow_filter);
	ClassDB::bind_method({ "get_shadow_filter" }, &Light2D::get_shadow_filter);
	ClassDB::bind_method({ "set_shadow_color", "shadow_color" }, &Light2D::set_shadow_color);
	ClassDB::bind_method({ "get_shadow_color" }, &Light2D::get_shadow_color);

	// Taken from the server's limits, so that the editor offers just the z values an item can
	// have. The hints here guide the editor only; the setters accept other values from scripts.
	const String z_range = itos(VisualServer::CANVAS_ITEM_Z_MIN) + "," + itos(VisualServer::CANVAS_ITEM_Z_MAX) + ",1";
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "enabled"), "set_enabled", "is_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "editor_only"), "set_editor_only", "is_editor_only");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "texture", PROPERTY_HINT_RESOURCE_TYPE, "Texture"), "set_texture", "get_texture");
	// Several properties are named differently from their methods, like this one, range_height and
	// shadow_filter_smooth. Scripts use the property names, so renaming one breaks them.
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "offset"), "set_texture_offset", "get_texture_offset");
	// The range starts above zero, so the editor does not run into the replacement in
	// set_texture_scale.
	BIND_PROPERTY(
			PropertyInfo(Variant::REAL, "texture_scale", PROPERTY_HINT_RANGE, "0.01,50,0.01"), "set_texture_scale", "get_texture_scale");
	BIND_PROPERTY(PropertyInfo(Variant::COLOR, "color"), "set_color", "get_color");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "energy", PROPERTY_HINT_RANGE, "0,16,0.01,or_greater"), "set_energy", "get_energy");
	// The names stand for values by their position, counted from 0, so their order has to follow
	// the values of Mode. The same goes for the list of shadow filters below.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "mode", PROPERTY_HINT_ENUM, "Add,Sub,Mix,Mask"), "set_mode", "get_mode");
	// Gathers the properties that follow and start with this prefix, so a property of the group
	// must carry it.
	BIND_GROUP("Range", "range_");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "range_height", PROPERTY_HINT_RANGE, "-2048,2048,0.1,or_lesser,or_greater"), "set_height",
			"get_height");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "range_z_min", PROPERTY_HINT_RANGE, z_range), "set_z_range_min", "get_z_range_min");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "range_z_max", PROPERTY_HINT_RANGE, z_range), "set_z_range_max", "get_z_range_max");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "range_layer_min", PROPERTY_HINT_RANGE, "-512,512,1"), "set_layer_range_min", "get_layer_range_min");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "range_layer_max", PROPERTY_HINT_RANGE, "-512,512,1"), "set_layer_range_max", "get_layer_range_max");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "range_item_cull_mask", PROPERTY_HINT_LAYERS_2D_RENDER), "set_item_cull_mask", "get_item_cull_mask");
	BIND_GROUP("Shadow", "shadow_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "shadow_enabled"), "set_shadow_enabled", "is_shadow_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::COLOR, "shadow_color"), "set_shadow_color", "get_shadow_color");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "shadow_buffer_size", PROPERTY_HINT_RANGE, "32,16384,1"), "set_shadow_buffer_size",
			"get_shadow_buffer_size");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "shadow_gradient_length", PROPERTY_HINT_RANGE, "0,4096,0.1"), "set_shadow_gradient_length",
			"get_shadow_gradient_length");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "shadow_filter", PROPERTY_HINT_ENUM, "None,PCF3,PCF5,PCF7,PCF9,PCF13"), "set_shadow_filter",
			"get_shadow_filter");
	BIND_PROPERTY(
			PropertyInfo(Variant::REAL, "shadow_filter_smooth", PROPERTY_HINT_RANGE, "0,64,0.1"), "set_shadow_smooth", "get_shadow_smooth");
	// Here the name starts with shadow_ to fit the group, while the setter says item_shadow.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "shadow_item_cull_mask", PROPERTY_HINT_LAYERS_2D_RENDER), "set_item_shadow_cull_mask",
			"get_item_shadow_cull_mask");

	BIND_ENUM_CONSTANT(MODE_ADD);
	BIND_ENUM_CONSTANT(MODE_SUB);
	BIND_ENUM_CONSTANT(MODE_MIX);
	BIND_ENUM_CONSTANT(MODE_MASK);
	BIND_ENUM_CONSTANT(SHADOW_FILTER_NONE);
	BIND_ENUM_CONSTANT(SHADOW_FILTER_PCF3);
	BIND_ENUM_CONSTANT(SHADOW_FILTER_PCF5);
	BIND_ENUM_CONSTANT(SHADOW_FILTER_PCF7);
	BIND_ENUM_CONSTANT(SHADOW_FILTER_PCF9);
	BIND_ENUM_CONSTANT(SHADOW_FILTER_PCF13);
}
