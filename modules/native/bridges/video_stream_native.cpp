/*
 * Keeps the decoders that libraries register, picks one by a file's extension and plays the file
 * with it. `instance_playback` binds the decoder, sets the track and opens the file, in that
 * order. From then on `update` moves the clock, lets the library decode, hands its sound to the
 * mix callback and shows pictures until the library's position has reached the clock. A call that
 * leaves this code may end with the library closed, which empties the table, so the steps after it
 * test `interface` or the sound buffer again.
 */
#include "modules/native/bridges/video_stream_native.h"

#include "modules/native/adapters.h"

// `p_interface` must not be null, since its slots are read directly. Its name and list of
// extensions are optional.
void VideoDecoderRegistry::register_decoder(const quenra_videodecoder_interface *p_interface) {
	const std::shared_ptr<Decoder> decoder = std::make_shared<Decoder>();
	decoder->interface.set(p_interface);
	if (p_interface->get_plugin_name) {
		decoder->plugin_name = p_interface->get_plugin_name();
	}
	int count = 0;
	// `count` stays 0 unless the library writes it, so a list without a count adds nothing.
	const char **extensions = p_interface->get_supported_extensions ? p_interface->get_supported_extensions(&count) : nullptr;
	for (int i = 0; extensions && i < count; ++i) {
		// Kept as the library spells them. `instance_playback` searches in lower case, so only
		// lower case can match there.
		decoder->supported_extensions.push_back(extensions[i]);
	}
	_decoders.push_back(decoder);
}

const quenra_videodecoder_interface *VideoDecoderRegistry::get_decoder(const String &p_extension) const {
	// Counts down so that a later decoder wins over an earlier one: with three, the places visited
	// are 2, 1 and 0.
	for (int i = _decoders.size(); i-- > 0;) {
		// Null when its library was closed.
		if (!(_decoders[i]->interface == nullptr) && _decoders[i]->supported_extensions.find(p_extension) != -1) {
			return _decoders[i]->interface.get_record();
		}
	}
	return nullptr;
}

Vector<String> VideoDecoderRegistry::get_extensions() const {
	Vector<String> extensions;
	for (const std::shared_ptr<Decoder> &decoder : _decoders) {
		if (decoder->interface == nullptr) {
			continue;
		}
		for (const String &extension : decoder->supported_extensions) {
			// Decoders may share an extension. With "webm" and "ogv" from one and "ogv" from
			// another, the sorted result is "ogv", "webm".
			if (extensions.find(extension) == -1) {
				extensions.push_back(extension);
			}
		}
	}
	extensions.sort();
	return extensions;
}

static const VideoDecoderRegistry *get_decoders(NativeTwin p_twin) {
	const NativeModule *module = NativeModule::get(p_twin);
	return module ? module->get_video_decoders() : nullptr;
}

Ref<VideoStreamPlayback> VideoStreamNative::instance_playback() {
	const VideoDecoderRegistry *decoders = get_decoders(twin);
	const quenra_videodecoder_interface *decoder = decoders ? decoders->get_decoder(file.get_extension().to_lower()) : nullptr;
	if (!decoder) {
		return nullptr;
	}
	const Ref<VideoStreamPlaybackNative> playback = _make_playback();
	// The decoder has to be bound first, because the track goes through its table. The track comes
	// before the file, so the library knows it when it opens. If opening fails, the playback goes
	// with its last reference, and its destructor cleans up.
	playback->_set_interface(decoder);
	playback->set_audio_track(audio_track);
	return playback->_open_file(file) ? Ref<VideoStreamPlayback>(playback) : Ref<VideoStreamPlayback>();
}

VideoStreamPlaybackNative::VideoStreamPlaybackNative() :
		interface([this] {
			// The table holds this as its callback. With `playing` off, a running `update` leaves
			// its loop and later ones return at their first test.
			playing = false;
			_cleanup();
		}) {}

void VideoStreamPlaybackNative::_set_interface(const quenra_videodecoder_interface *p_interface) {
	// Comes before the new table is set, so that the former decoder's data goes to the destructor
	// of its own library.
	_cleanup();
	interface.set(p_interface);
	const auto library = interface.use();
	// A decoder without a constructor is possible; its functions then get a null `decoder_data`.
	if (library->constructor) {
		decoder_data = library->constructor(as_block(static_cast<Object *>(this)));
	}
}

bool VideoStreamPlaybackNative::_open_sound() {
	const auto library = interface.use();
	channel_count = library->get_channels ? library->get_channels(decoder_data) : 0;
	mix_rate = library->get_mix_rate ? library->get_mix_rate(decoder_data) : 0;
	// No channels at all is fine: the buffer stays empty, and `_update_sound` takes that as a film
	// without sound.
	FAIL_IF_V(channel_count > MAX_CHANNELS, false);
	if (channel_count > 0) {
		// Samples of one frame lie side by side, so two channels need 2 * 1024 = 2048 floats.
		audio_buffer.assign(size_t(channel_count) * CHUNK_FRAMES, 0);
	}
	// -1 means that no decoded sound is waiting.
	audio_offset = -1;
	audio_pending = 0;
	return true;
}

bool VideoStreamPlaybackNative::_open_file(const String &p_path) {
	USE_FUNCTION(open_file, false);
	opened_file.reset(FileAccess::open(p_path, FileAccess::READ));
	// The library may be closed while it opens the file. The test in the middle must precede
	// `_open_sound`, which uses the table without asking.
	if (!library->open_file(decoder_data, opened_file.ptr()) || interface == nullptr || !_open_sound()) {
		return false;
	}
	const Vector2 size = library->get_texture_size ? from_block<Vector2>(library->get_texture_size(decoder_data)) : Vector2();
	// Sound alone has no picture.
	if (size == Vector2()) {
		return true;
	}
	// Tested before the conversion to `int`. A size of 640 by 0 fails here, and so does NaN, for
	// which every comparison is false.
	const bool is_possible = size.x >= 1 && size.y >= 1 && size.x <= Image::MAX_WIDTH && size.y <= Image::MAX_HEIGHT;
	FAIL_IF_V(!is_possible || !_set_size(int(size.x), int(size.y)), false, "No picture can have the size that the library tells.");
	return true;
}

void VideoStreamPlaybackNative::_cleanup() {
	const auto library = interface.use();
	// Data and table are taken away before the destructor is called. Should that call lead back
	// here, nothing is left to destroy a second time. The file is closed only afterwards, as the
	// library may still hold it until then.
	void *const ended = std::exchange(decoder_data, nullptr);
	interface.set(nullptr);
	if (library && library->destructor && ended) {
		library->destructor(ended);
	}
	audio_buffer.clear();
	opened_file.reset();
	time = 0;
	sound_end = 0;
	channel_count = -1;
}

void VideoStreamPlaybackNative::play() {
	stop();
	playing = true;
}

void VideoStreamPlaybackNative::stop() {
	// Only a playing film is rewound. As `play` calls this first, playing a film that already runs
	// starts it again from 0.
	if (playing) {
		seek(0);
	}
	playing = false;
}

void VideoStreamPlaybackNative::seek(float p_time) {
	USE_FUNCTION(seek);
	library->seek(decoder_data, p_time);
	// Must be compared before `time` changes. The mark stays until a picture is shown: going from
	// 5 to 2 and then to 8 before the next update still leaves it set.
	backward_seek = backward_seek || time > p_time;
	time = p_time;
	sound_end = time;
	// Sound decoded for the old place is dropped, even what the callback has not yet accepted.
	std::fill(audio_buffer.begin(), audio_buffer.end(), 0.0f);
	audio_offset = -1;
	audio_pending = 0;
}

float VideoStreamPlaybackNative::get_length() const {
	USE_FUNCTION(get_length, 0);
	return library->get_length(decoder_data);
}

float VideoStreamPlaybackNative::get_playback_position() const {
	USE_FUNCTION(get_playback_position, 0);
	return library->get_playback_position(decoder_data);
}

void VideoStreamPlaybackNative::set_audio_track(int p_track) {
	USE_FUNCTION(set_audio_track);
	library->set_audio_track(decoder_data, p_track);
}

int VideoStreamPlaybackNative::get_channels() const {
	USE_LIBRARY(get_channels, 0);
	// `channel_count` is -1 while no film is open; callers get 0 for that.
	return MAX(channel_count, 0);
}

int VideoStreamPlaybackNative::get_mix_rate() const {
	USE_LIBRARY(get_mix_rate, 0);
	return mix_rate;
}

bool VideoStreamPlaybackNative::_hand_over_sound() {
	// Offset and count are in frames, the buffer in floats: with two channels, frame 256 starts at
	// float 512. The callback tells how many frames it accepted.
	const int taken = mix_callback(mix_udata, audio_buffer.data() + size_t(audio_offset) * channel_count, audio_pending);
	// 480 frames at 48000 per second move the end of the sound by 0.01 seconds. `MAX` prevents a
	// division by a rate of 0.
	sound_end += double(taken) / MAX(mix_rate, 1);
	if (taken >= audio_pending) {
		audio_offset = -1;
		return true;
	}
	// Of 1024 frames with 600 accepted, 424 remain from frame 600 on, and the next update offers
	// them first.
	audio_offset += taken;
	audio_pending -= taken;
	return false;
}

void VideoStreamPlaybackNative::_update_sound() {
	const auto library = interface.use();
	// Decodes at least one piece when the callback keeps up, and more while the sound lags behind
	// the clock. At 48000 frames per second a piece lasts about 0.021 seconds, so a step of 0.05
	// from equal times takes three.
	do {
		// The order matters: what is left of the last piece must be accepted before the library
		// may write over the buffer.
		if (!mix_callback || audio_buffer.empty() || (audio_offset >= 0 && !_hand_over_sound()) || !library->get_audio_frame) {
			return;
		}
		const int count = library->get_audio_frame(decoder_data, audio_buffer.data(), CHUNK_FRAMES);
		// If the library was closed during the call, `_cleanup` has emptied the buffer.
		if (audio_buffer.empty()) {
			return;
		}
		if (count <= 0) {
			// What comes after a pause belongs to the time at which it comes.
			sound_end = MAX(sound_end, time);
			return;
		}
		// A library that reports more frames than it was asked for must not lead the callback past
		// the end of the buffer.
		audio_pending = MIN(count, CHUNK_FRAMES);
		audio_offset = 0;
	} while (_hand_over_sound() && sound_end < time);
}

void VideoStreamPlaybackNative::_update_texture() {
	const auto library = interface.use();
	const quenra_pool_byte_array *frame = library->get_video_frame ? library->get_video_frame(decoder_data) : nullptr;
	// No picture means that the film is over. Clearing `playing` also ends the loop in `update`.
	if (!frame) {
		playing = false;
		return;
	}
	PoolByteArray pixels = copy_block<PoolByteArray>(*frame);
	// Four bytes for each pixel, so 640 by 360 needs 921600. It is 0 for a film with sound alone,
	// which has nothing to show.
	const int64_t size = int64_t(width) * height * 4;
	if (size == 0) {
		return;
	}
	FAIL_IF(pixels.size() < size, "The library's picture is too small.");
	if (pixels.size() > size) {
		pixels.resize(int(size));
	}
	_show_pixels(pixels);
}

void VideoStreamPlaybackNative::update(float p_delta) {
	if (!playing || paused || !opened_file) {
		return;
	}
	time += p_delta;
	{
		USE_FUNCTION(update);
		library->update(decoder_data, p_delta);
	}
	if (!(interface == nullptr)) {
		_update_sound();
	}
	// Whoever listens to the texture may stop the film or close the library.
	if (backward_seek && !(interface == nullptr)) {
		_update_texture();
		backward_seek = false;
	}
	// NaN equals nothing, so the first position never counts as a repetition.
	float position = NAN;
	int same_time_count = 0;
	while (playing && !(interface == nullptr)) {
		const float next = get_playback_position();
		same_time_count = next == position ? same_time_count + 1 : 0;
		// The negated comparison also stops at a position of NaN. If the position stands still, 16
		// pictures are shown, and the seventeenth pass breaks off.
		if (!(next < time) || same_time_count == MAX_PICTURES_OF_ONE_TIME) {
			break;
		}
		position = next;
		_update_texture();
	}
}

void VideoStreamNativeLoader::get_recognized_extensions(List<String> *p_extensions) const {
	if (const VideoDecoderRegistry *decoders = get_decoders(twin)) {
		for (const String &extension : decoders->get_extensions()) {
			p_extensions->push_back(extension);
		}
	}
}
