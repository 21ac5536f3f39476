/*
 * Samples a curve into a texture one pixel high and hands it to the rendering server. The
 * constructor takes just a handle; pixels come with the first _update(), which runs after a new
 * width, a new curve or the curve's own changed signal. Each update builds the whole row in
 * memory, sends it, then tells the listeners.
 */
#include "scene/textures/curve_texture.h"

#include "core/object/class_db.h"
#include "core/object/core_string_names.h"

CurveTexture::CurveTexture() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		texture = server->texture_create();
	}
}

CurveTexture::~CurveTexture() {
	// The server can be gone before the last textures are, so both are checked.
	if (texture.is_valid() && VisualServer::get_singleton()) {
		VisualServer::get_singleton()->free(texture);
	}
}

void CurveTexture::_update() {
	PoolByteArray row;
	row.resize(width * sizeof(float));
	{
		const PoolByteArray::Write bytes = row.write();
		for (int i = 0; i < width; ++i) {
			// Samples lie at i / width: with 2048 pixels the first is at 0 and the last at
			// 2047/2048. Without a curve the row is all zeros.
			const float value = curve.is_valid() ? curve->interpolate_baked(float(i) / width) : 0;
			// Raw floats, not clamped, so values below 0 or above 1 survive.
			memcpy(bytes.ptr() + i * sizeof(float), &value, sizeof(float));
		}
	}
	if (texture.is_valid()) {
		const Ref<Image> image(memnew(Image(width, 1, false, Image::FORMAT_RF, row)));
		VisualServer *server = VisualServer::get_singleton();
		server->texture_allocate(texture, width, 1, 0, Image::FORMAT_RF, VisualServer::TEXTURE_TYPE_2D, FLAG_FILTER);
		server->texture_set_data(texture, image);
	}
	emit_changed();
}

void CurveTexture::set_width(int p_width) {
	FAIL_IF(p_width < 32 || p_width > 4096);
	width = p_width;
	_update();
}

void CurveTexture::set_curve(const Ref<Curve> &p_curve) {
	if (curve == p_curve) {
		return;
	}
	const StringName &changed = CoreNames::get_singleton()->changed;
	if (curve.is_valid()) {
		// Otherwise changes of the old curve would still rebuild the row.
		curve->disconnect(changed, this, "_update");
	}
	curve = p_curve;
	if (curve.is_valid()) {
		curve->connect(changed, this, "_update");
	}
	_update();
}

void CurveTexture::make_default_curve(float p_min, float p_max) {
	if (curve.is_null()) {
		const Ref<Curve> flat(memnew(Curve));
		flat->add_point(Vector2(0, 1));
		flat->add_point(Vector2(1, 1));
		flat->set_min_value(p_min);
		flat->set_max_value(p_max);
		set_curve(flat);
	}
}

void CurveTexture::_bind_methods() {
	ClassDB::bind_method({ "set_width", "width" }, &CurveTexture::set_width);
	ClassDB::bind_method({ "set_curve", "curve" }, &CurveTexture::set_curve);
	ClassDB::bind_method({ "get_curve" }, &CurveTexture::get_curve);
	ClassDB::bind_method({ "_update" }, &CurveTexture::_update);

	BIND_PROPERTY(PropertyInfo(Variant::INT, "width", PROPERTY_HINT_RANGE, "32,4096"), "set_width", "get_width");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "curve", PROPERTY_HINT_RESOURCE_TYPE, "Curve"), "set_curve", "get_curve");
}
