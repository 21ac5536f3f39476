/*
 * Turns a gradient into a row of RGBA bytes on the rendering server. A new width goes through
 * _queue_update(), which on the main thread defers the work, while a new or changed gradient runs
 * _update() at once. Without a gradient nothing is uploaded.
 */
#include "scene/textures/gradient_texture.h"

#include "core/base/thread.h"
#include "core/math/truncation.h"
#include "core/object/class_db.h"
#include "core/object/core_string_names.h"

GradientTexture::GradientTexture() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		texture = server->texture_create();
	}
	_queue_update();
}

GradientTexture::~GradientTexture() {
	if (texture.is_valid() && VisualServer::get_singleton()) {
		VisualServer::get_singleton()->free(texture);
	}
}

void GradientTexture::_queue_update() {
	if (!Thread::is_main_thread()) {
		// The main thread would read the gradient while this one still fills it.
		_update();
	} else if (!update_pending) {
		update_pending = true;
		call_deferred("_update");
	}
}

// Cuts off instead of rounding: 0.5 gives 127.5 and so 127. The clamp comes before the cast, which
// would wrap: 1.2 gives 306, which becomes 255 and not 50.
static uint8_t to_byte(float p_channel) { return uint8_t(CLAMP(truncate_to_int(p_channel * 255.0), 0, 255)); }

void GradientTexture::_update() {
	// Reset before the early return, or no later width could queue an update again.
	update_pending = false;
	if (gradient.is_null()) {
		return;
	}
	// The server refuses a row without pixels; what was shown before stays.
	if (texture.is_valid() && width > 0 && width <= Image::MAX_WIDTH) {
		// Taking colours sorts the stops. Whoever has changed their offsets may still have to give their colours.
		const Ref<Gradient> copy(memnew(Gradient));
		copy->set_offsets(gradient->get_offsets());
		copy->set_colors(gradient->get_colors());
		PoolByteArray row;
		row.resize(width * 4);
		{
			const PoolByteArray::Write bytes = row.write();
			for (int i = 0; i < width; ++i) {
				// Both ends of the gradient are hit: 5 pixels take 0, 0.25, 0.5, 0.75 and 1. A
				// single pixel takes 0, as width - 1 would divide by zero.
				const Color color = copy->get_color_at_offset(width > 1 ? float(i) / float(width - 1) : 0);
				bytes[4 * i] = to_byte(color.r);
				bytes[4 * i + 1] = to_byte(color.g);
				bytes[4 * i + 2] = to_byte(color.b);
				bytes[4 * i + 3] = to_byte(color.a);
			}
		}
		const Ref<Image> image(memnew(Image(width, 1, false, Image::FORMAT_RGBA8, row)));
		VisualServer *server = VisualServer::get_singleton();
		server->texture_allocate(texture, width, 1, 0, Image::FORMAT_RGBA8, VisualServer::TEXTURE_TYPE_2D, FLAG_FILTER);
		server->texture_set_data(texture, image);
	}
	emit_changed();
}

void GradientTexture::set_gradient(const Ref<Gradient> &p_gradient) {
	if (gradient == p_gradient) {
		return;
	}
	const StringName &changed = CoreNames::get_singleton()->changed;
	if (gradient.is_valid()) {
		gradient->disconnect(changed, this, "_update");
	}
	gradient = p_gradient;
	if (gradient.is_valid()) {
		gradient->connect(changed, this, "_update");
	}
	_update();
	// _update() returns early without a gradient, so this is what tells listeners that it was
	// taken away.
	emit_changed();
}

void GradientTexture::set_width(int p_width) {
	// Kept unchecked; _update() skips the upload if it is out of range.
	width = p_width;
	_queue_update();
}

// Reads back what the server holds. After set_width() on the main thread that is still the old row
// until the deferred update has run.
Ref<Image> GradientTexture::get_data() const {
	return texture.is_valid() ? VisualServer::get_singleton()->texture_get_data(texture) : Ref<Image>();
}

void GradientTexture::_bind_methods() {
	ClassDB::bind_method({ "set_gradient", "gradient" }, &GradientTexture::set_gradient);
	ClassDB::bind_method({ "get_gradient" }, &GradientTexture::get_gradient);
	ClassDB::bind_method({ "set_width", "width" }, &GradientTexture::set_width);
	ClassDB::bind_method({ "_update" }, &GradientTexture::_update);

	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "gradient", PROPERTY_HINT_RESOURCE_TYPE, "Gradient"), "set_gradient", "get_gradient");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "width", PROPERTY_HINT_RANGE, "1,2048,1,or_greater"), "set_width", "get_width");
}
