// Compressed sounds, in any format. The first byte of the input says which.
#include "modules/audio_generic/audio_stream_generic.h"
#include "modules/stb_vorbis/audio_stream_ogg_vorbis.h"
#include "tests/fuzz/fuzz.h"
#include "tests/test_audio.h"

#include <cmath>
#include <fstream>
#include <iterator>

// It forgets a few bytes of some files that it can't open.
extern "C" const char *__lsan_default_suppressions() { return "leak:libvorbisfile"; }
extern "C" const char *__lsan_default_options() { return "print_suppressions=0"; }

void make_seeds() {
	for (const char *name : { "mono.ogg", "tones.ogg", "mono.mp3", "tones.mp3" }) {
		std::ifstream file(std::string("tests/sounds/") + name, std::ios::binary);
		// Puts the letter in front that read_input() uses to choose the decoder: o for Vorbis, m
		// for the rest.
		const std::string type(1, std::string_view(name).ends_with(".ogg") ? 'o' : 'm');
		add_seed(type + std::string(std::istreambuf_iterator<char>(file), {}));
	}
}

// Chance never finds the checksum of a page that it has changed.
static void mend_checksums(uint8_t *r_data, int p_size) {
	// The last of these 27 bytes counts the segments, and one byte for the size of each follows.
	// With two segments of 255 and 10 bytes the header has 29 bytes and the body 265.
	constexpr int HEADER_SIZE = 27;
	for (int at = 0; at + HEADER_SIZE <= p_size;) {
		if (memcmp(r_data + at, "OggS", 4) != 0) {
			++at;
			continue;
		}
		ogg_page page = {};
		page.header = r_data + at;
		page.header_len = HEADER_SIZE + page.header[HEADER_SIZE - 1];
		// A page that is cut off ends the search, since its checksum would cover bytes beyond the
		// input.
		if (page.header_len > p_size - at) {
			break;
		}
		for (int i = HEADER_SIZE; i < page.header_len; ++i) {
			page.body_len += page.header[i];
		}
		page.body = page.header + page.header_len;
		if (page.body_len > p_size - at - page.header_len) {
			break;
		}
		// Writes into the header in place, so the data has to be a copy that may be changed.
		ogg_page_checksum_set(&page);
		at += int(page.header_len + page.body_len);
	}
}

void read_input(const uint8_t *p_data, int p_size) {
	// One byte goes to the type, and at least one must remain as the file.
	if (p_size < 2) {
		return;
	}
	TestAudio audio;
	PoolVector<uint8_t> file;
	file.resize(p_size - 1);
	std::copy_n(p_data + 1, p_size - 1, file.write().ptr());
	Ref<AudioStreamCompressed> stream;
	if (p_data[0] == 'o') {
		mend_checksums(file.write().ptr(), file.size());
		stream = Ref<AudioStreamCompressed>(memnew(AudioStreamOGGVorbis));
	} else {
		stream = Ref<AudioStreamCompressed>(memnew(AudioStreamGeneric));
	}
	stream->set_data(file);
	// Half and a third of the length serve as positions below, so it has to be a usable number
	// even for broken files.
	expect(std::isfinite(stream->get_length()) && stream->get_length() >= 0);
	// The first byte of the file also decides about looping; an intact Ogg file starts with O,
	// which is 79 and odd, so it loops.
	stream->set_loop(p_data[1] & 1);
	stream->set_loop_offset(stream->get_length() / 2);
	const Ref<AudioStreamPlayback> playback = stream->instance_playback();
	if (playback.is_valid()) {
		playback->start();
		AudioFrame frames[1024];
		for (int i = 0; i < 10; ++i) {
			playback->mix(frames, 1, 1024);
		}
		playback->seek(stream->get_length() / 3);
		playback->mix(frames, 1, 1024);
	}
}
