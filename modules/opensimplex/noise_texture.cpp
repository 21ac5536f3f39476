/*
 * Turns noise into a texture on the server. Changes to what is drawn end in `_queue_update`, which
 * on the main thread folds them into one deferred `_update_texture`. That draws the first picture
 * itself and hands later ones to a thread, whose result comes back through the message queue to
 * `_thread_done`. `_apply_image` is the one place where a picture is stored and uploaded.
 * `thread_settings` may be written only while no thread runs.
 */
#include "modules/opensimplex/noise_texture.h"

#include "core/object/class_db.h"
#include "core/object/message_queue.h"

// The class registry makes textures, too, to look at their defaults, and may do so without servers.
NoiseTexture::NoiseTexture() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		texture = server->texture_create();
		_queue_update();
	}
}

NoiseTexture::~NoiseTexture() {
	// The thread reads `thread_settings` in this very object, so it has to end before the members
	// go.
	if (generation_thread.is_started()) {
		generation_thread.wait_to_finish();
	}
	if (VisualServer *server = VisualServer::get_singleton(); server && texture.is_valid()) {
		server->free(texture);
	}
}

Ref<Image> NoiseTexture::Settings::generate() const {
	if (noise.is_null()) {
		return Ref<Image>();
	}
	const Ref<Image> drawn = seamless ? noise->get_seamless_image(size.x) : noise->get_image(size.x, size.y);
	// A width or height of 0 gives an empty picture. It becomes null here, so that `_apply_image`
	// has one case to check.
	if (drawn->is_empty()) {
		return Ref<Image>();
	}
	if (as_normalmap) {
		drawn->bumpmap_to_normalmap(bump_strength);
	}
	return drawn;
}

void NoiseTexture::_queue_update() {
	if (!Thread::is_main_thread() && !generation_thread.is_started()) {
		// The main thread would read the settings while this one still fills them in.
		if (settings.noise.is_valid() || image.is_valid()) {
			// A later change on the main thread then goes to the generation thread instead of
			// holding up the main one.
			first_update = false;
			_apply_image(_generate_texture());
		}
	} else if (!update_pending) {
		// Ten setters in a row cost one picture, as the flag falls only when the deferred call
		// runs.
		update_pending = true;
		call_deferred("_update_texture");
	}
}

void NoiseTexture::_update_texture() {
	// Cleared first: `_apply_image` emits `changed`, and a listener that alters a setting there
	// must be able to queue the next update.
	update_pending = false;
	if (first_update) {
		first_update = false;
		_apply_image(_generate_texture());
	} else if (generation_thread.is_started()) {
		// One thread at a time. However many changes come in meanwhile, `_thread_done` starts a
		// single further run with the settings of that moment.
		regenerate_pending = true;
	} else {
		_start_generation();
	}
}

void NoiseTexture::_start_generation() {
	regenerate_pending = false;
	// Copying the settings copies just the reference to the noise. The duplicate below lets the
	// main thread change the noise while the thread samples it.
	thread_settings = settings;
	if (settings.noise.is_valid()) {
		thread_settings.noise = settings.noise->duplicate();
	}
	generation_thread.start(_generation_thread_main, this);
}

void NoiseTexture::_generation_thread_main(void *p_texture) {
	NoiseTexture *texture = static_cast<NoiseTexture *>(p_texture);
	const Variant image = texture->thread_settings.generate();
	const Variant *arguments[] = { &image };
	// The texture is named by its number: it may be waiting for this thread to end, and be gone before the queue is read.
	MessageQueue::get_singleton()->push_call(texture->get_instance_id(), "_thread_done", arguments, 1);
}

void NoiseTexture::_thread_done(const Ref<Image> &p_image) {
	// The result may arrive before the thread has quite returned. `_start_generation` needs it
	// joined before it can reuse `generation_thread` and `thread_settings`.
	generation_thread.wait_to_finish();
	if (regenerate_pending) {
		_start_generation();
	}
	// Last: whoever hears of the change may drop the texture.
	_apply_image(p_image);
}

void NoiseTexture::_apply_image(const Ref<Image> &p_image) {
	image = p_image;
	if (image.is_valid()) {
		VisualServer *server = VisualServer::get_singleton();
		server->texture_allocate(
				texture, image->get_width(), image->get_height(), 0, image->get_format(), VisualServer::TEXTURE_TYPE_2D, flags);
		server->texture_set_data(texture, image);
	}
	emit_changed();
}

void NoiseTexture::set_noise(const Ref<OpenSimplexNoise> &p_noise) {
	if (settings.noise == p_noise) {
		return;
	}
	if (settings.noise.is_valid()) {
		// The old noise may live on elsewhere and would keep triggering updates here.
		settings.noise->disconnect("changed", this, "_queue_update");
	}
	settings.noise = p_noise;
	if (settings.noise.is_valid()) {
		settings.noise->connect("changed", this, "_queue_update");
	}
	_queue_update();
}

void NoiseTexture::set_bump_strength(float p_bump_strength) {
	if (settings.bump_strength != p_bump_strength) {
		settings.bump_strength = p_bump_strength;
		// Without a normal map the strength has no effect on the picture; it is just kept until
		// `as_normalmap` is turned on.
		if (settings.as_normalmap) {
			_queue_update();
		}
	}
}

void NoiseTexture::set_flags(uint32_t p_flags) {
	flags = p_flags;
	VisualServer::get_singleton()->texture_set_flags(texture, p_flags);
}

void NoiseTexture::validate_property_info(PropertyInfo &r_property) const {
	Texture::validate_property_info(r_property);
	if (r_property.name == "bump_strength" && !settings.as_normalmap) {
		r_property.usage = PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL;
	}
}

void NoiseTexture::_bind_methods() {
	ClassDB::bind_method({ "set_width", "width" }, &NoiseTexture::set_width);
	ClassDB::bind_method({ "set_height", "height" }, &NoiseTexture::set_height);
	ClassDB::bind_method({ "set_noise", "noise" }, &NoiseTexture::set_noise);
	ClassDB::bind_method({ "get_noise" }, &NoiseTexture::get_noise);
	ClassDB::bind_method({ "set_seamless", "seamless" }, &NoiseTexture::set_seamless);
	ClassDB::bind_method({ "get_seamless" }, &NoiseTexture::get_seamless);
	ClassDB::bind_method({ "set_as_normalmap", "as_normalmap" }, &NoiseTexture::set_as_normalmap);
	ClassDB::bind_method({ "is_normalmap" }, &NoiseTexture::is_normalmap);
	ClassDB::bind_method({ "set_bump_strength", "bump_strength" }, &NoiseTexture::set_bump_strength);
	ClassDB::bind_method({ "get_bump_strength" }, &NoiseTexture::get_bump_strength);
	// `_update_texture`, `_queue_update` and `_thread_done` are called by name, from the queue or
	// a signal, so they must stay bound under these names.
	ClassDB::bind_method({ "_update_texture" }, &NoiseTexture::_update_texture);
	ClassDB::bind_method({ "_queue_update" }, &NoiseTexture::_queue_update);
	ClassDB::bind_method({ "_generate_texture" }, &NoiseTexture::_generate_texture);
	ClassDB::bind_method({ "_thread_done", "image" }, &NoiseTexture::_thread_done);

	BIND_PROPERTY(PropertyInfo(Variant::INT, "width", PROPERTY_HINT_RANGE, "1,2048,1,or_greater"), "set_width", "get_width");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "height", PROPERTY_HINT_RANGE, "1,2048,1,or_greater"), "set_height", "get_height");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "seamless"), "set_seamless", "get_seamless");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "as_normalmap"), "set_as_normalmap", "is_normalmap");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "bump_strength", PROPERTY_HINT_RANGE, "0,32,0.1,or_greater"), "set_bump_strength",
			"get_bump_strength");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "noise", PROPERTY_HINT_RESOURCE_TYPE, "OpenSimplexNoise"), "set_noise", "get_noise");
}
