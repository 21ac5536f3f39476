/*
 * Plays a WebM film by passing packets from the demuxer through two queues to the decoders. Each
 * `update` advances the clock, reads ahead once it has reached `video_pos`, offers sound to the
 * mix callback and decodes pictures until one is fit to show. The clock and `seek_time` decide
 * what is shown, dropped or only decoded. `stop` gets back to the start by closing and opening the
 * file again.
 */
#include "modules/webm/video_stream_webm.h"

#include "core/engine/os.h"
#include "core/engine/project_settings.h"

Ref<VideoStreamPlayback> VideoStreamWebm::instance_playback() {
	const Ref<VideoStreamPlaybackWebm> playback(memnew(VideoStreamPlaybackWebm));
	// Has to come first, as `open_file` hands the track to the demuxer.
	playback->set_audio_track(audio_track);
	return !file.empty() && playback->open_file(file) ? Ref<VideoStreamPlayback>(playback) : Ref<VideoStreamPlayback>();
}

bool VideoStreamPlaybackWebm::open_file(const String &p_file) {
	file = p_file;
	webm = std::make_unique<WebMDemuxer>(file, 0, audio_track);
	const AVCodecParameters *track = webm->get_video();
	if (track && _set_size(track->width, track->height)) {
		video = std::make_unique<WebMVideoDecoder>(*webm, OS::get_singleton()->get_processor_count());
	}
	if (!video || !video->is_open()) {
		_close();
		return false;
	}
	audio = std::make_unique<WebMAudioDecoder>(*webm);
	if (audio->is_open()) {
		pcm.resize(audio->get_buffer_size());
	} else {
		// A film whose sound can't be decoded still plays; null then means silence.
		audio.reset();
	}
	is_at_start = true;
	return true;
}

void VideoStreamPlaybackWebm::_close() {
	video_frames.clear();
	audio_frames.clear();
	num_decoded_samples = 0;
	samples_offset = 0;
	video_pos = 0;
	seek_time = 0;
	audio.reset();
	video.reset();
	webm.reset();
}

void VideoStreamPlaybackWebm::stop() {
	playing = false;
	time = 0;
	// `play` comes through here too, so a file that was just opened isn't opened twice.
	if (!is_at_start) {
		_close();
		open_file(file);
	}
}

void VideoStreamPlaybackWebm::play() {
	stop();
	delay_compensation = double(ProjectSettings::get_singleton()->get_setting("audio/video_delay_compensation_ms")) / 1000;
	playing = video != nullptr;
}

void VideoStreamPlaybackWebm::seek(float p_time) {
	if (!webm || std::isnan(p_time)) {
		return;
	}
	is_at_start = false;
	if (p_time < 0) {
		video_pos = webm->get_length();
		return;
	}
	// What waits is from another place.
	video_frames.clear();
	audio_frames.clear();
	samples_offset = num_decoded_samples;
	if (audio) {
		audio->reset();
	}
	webm->seek(p_time);
	// With the clock at `video_pos`, the next `update` reads at once. After seeking to 10 with a
	// key frame at 8, the pictures between are decoded but not shown.
	time = video_pos = seek_time = p_time;
}

bool VideoStreamPlaybackWebm::_hand_over_samples() {
	if (_is_sound_too_late(samples_end)) {
		samples_offset = num_decoded_samples;
	} else if (samples_offset < num_decoded_samples && mix_callback) {
		const float *samples = pcm.data() + size_t(samples_offset) * audio->get_channels();
		samples_offset += mix_callback(mix_udata, samples, num_decoded_samples - samples_offset);
		// What is left over moves the end forward: with 960 frames decoded at 48000 Hz and 480
		// taken, it lies 0.01 s before `samples_end`.
		sound_end = samples_end - double(num_decoded_samples - samples_offset) / get_mix_rate();
	}
	return samples_offset >= num_decoded_samples;
}

void VideoStreamPlaybackWebm::_hand_over_sound() {
	// `pcm` holds the sound of one packet, so the next is decoded only when nothing is left.
	// Handing over comes first in the condition, so the last packet's sound is offered, too.
	while (_hand_over_samples() && !audio_frames.empty()) {
		samples_offset = 0;
		if (!audio->decode(audio_frames.front(), pcm.data(), num_decoded_samples)) {
			num_decoded_samples = 0;
		}
		samples_end = audio_frames.front().time + double(num_decoded_samples) / get_mix_rate();
		if (samples_end <= seek_time) {
			samples_offset = num_decoded_samples;
		}
		audio_frames.pop_front();
	}
}

// Sound that the player has no room for yet waits, as it may stand before pictures that are due.
void VideoStreamPlaybackWebm::_read_ahead() {
	constexpr size_t MAX_AUDIO_FRAMES = 256;
	// Decoders need some sound before that which is heard. In seconds.
	constexpr double AUDIO_PREROLL = 0.1;
	// Reads until a picture that can still be shown is waiting: at 2 s with 0.05 s of
	// compensation, one at 2.05 s or later.
	while (audio_frames.size() < MAX_AUDIO_FRAMES && (video_frames.empty() || video_frames.back().time < time + delay_compensation)) {
		WebMFrameBuffer video_frame, audio_frame;
		if (!webm->read_frame(&video_frame, audio ? &audio_frame : nullptr)) {
			return;
		}
		if (video_frame.packet) {
			video_frames.push_back(std::move(video_frame));
		} else if (mix_callback && audio_frame.time >= seek_time - AUDIO_PREROLL) {
			audio_frames.push_back(std::move(audio_frame));
		}
	}
}

void VideoStreamPlaybackWebm::update(float p_delta) {
	if (!playing || paused || !video) {
		return;
	}
	is_at_start = false;
	time += p_delta;
	if (time >= video_pos) {
		_read_ahead();
	}
	if (audio) {
		_hand_over_sound();
	}
	if (time < video_pos) {
		return;
	}
	bool has_picture = false;
	// Without compensation, with the clock at 0.05 and pictures at 0, 0.04 and 0.08, the first two
	// are only decoded, the third is shown and `video_pos` becomes 0.08.
	while (!video_frames.empty() && !has_picture) {
		has_picture = _decode_picture(video_frames.front());
		video_pos = video_frames.front().time;
		video_frames.pop_front();
	}
	if (video_frames.empty() && webm->is_eos()) {
		stop();
	}
	if (has_picture) {
		_show_pixels();
	}
}

// A late picture is only decoded, as those after it build on it.
bool VideoStreamPlaybackWebm::_decode_picture(const WebMFrameBuffer &p_frame) {
	WebMImage image;
	// Pictures of another size are refused, as the conversion runs over `width` and `height`.
	return video->decode(p_frame) && p_frame.time >= time + delay_compensation &&
			video->get_image(image) == WebMVideoDecoder::RESULT_PICTURE && image.w == width && image.h == height && _convert_picture(image);
}

bool VideoStreamPlaybackWebm::_convert_picture(const WebMImage &p_image) {
	const YuvPicture picture = { p_image.planes[0], p_image.planes[1], p_image.planes[2], width, height, p_image.line_sizes[0],
		p_image.line_sizes[1] };
	const ptrdiff_t stride = ptrdiff_t(width) * 4;
	// 3 is colour halved both ways, 2 across only, 0 not at all. 1, halved down only, has no
	// converter here and gives no picture.
	const int shifts = p_image.chroma_shift_w * 2 + p_image.chroma_shift_h;
	uint8_t *pixels = shifts == 1 ? nullptr : _get_pixels();
	if (!pixels) {
		return false;
	}
	if (shifts == 3) {
		yuv420_to_rgba(pixels, picture, stride);
	} else if (shifts == 2) {
		yuv422_to_rgba(pixels, picture, stride);
	} else if (p_image.cs != VPX_CS_SRGB) {
		yuv444_to_rgba(pixels, picture, stride);
	} else {
		// The planes are green, blue and red.
		for (int y = 0; y < height; ++y) {
			const uint8_t *rows[3];
			for (int i = 0; i < 3; ++i) {
				rows[i] = p_image.planes[i] + ptrdiff_t(y) * p_image.line_sizes[i];
			}
			for (int x = 0; x < width; ++x, pixels += 4) {
				pixels[0] = rows[2][x];
				pixels[1] = rows[0][x];
				pixels[2] = rows[1][x];
				pixels[3] = 255;
			}
		}
	}
	return true;
}
