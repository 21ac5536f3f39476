// Films that native libraries decode: each tells its module which extensions it knows. Modules register a stream and add a loader
// that derive from these.
//
// The library reads the file through two functions of ours and is asked for one picture after the other until it has caught up with
// the time, and likewise for pieces of sound, at least one with each frame. All of that happens on the main thread.
#pragma once

#include "core/files/file_access.h"
#include "modules/native/bridges/library_table.h"
#include "modules/video/video_file_playback.h"
#include "modules/video/video_file_stream.h"

#include <memory>
#include <vector>

// Belongs to its `NativeModule`.
class VideoDecoderRegistry {
	struct Decoder {
		LibraryTable<quenra_videodecoder_interface> interface;
		String plugin_name;
		Vector<String> supported_extensions;
	};
	Vector<std::shared_ptr<Decoder>> _decoders;

public:
	void register_decoder(const quenra_videodecoder_interface *p_interface);
	// The latest of those that know the extension, in lower case; null without any.
	const quenra_videodecoder_interface *get_decoder(const String &p_extension) const;
	// Each once, in their order.
	Vector<String> get_extensions() const;
};

class VideoStreamPlaybackNative;

class VideoStreamNative : public VideoFileStream {
	const NativeTwin twin;

protected:
	virtual Ref<VideoStreamPlaybackNative> _make_playback() const = 0;

public:
	explicit VideoStreamNative(NativeTwin p_twin) : twin(p_twin) {}

	Ref<VideoStreamPlayback> instance_playback() override;
};

class VideoStreamNativeLoader : public VideoFileLoader {
	const NativeTwin twin;

public:
	explicit VideoStreamNativeLoader(NativeTwin p_twin) : twin(p_twin) {}

	void get_recognized_extensions(List<String> *p_extensions) const override;
};

class VideoStreamPlaybackNative : public VideoFilePlayback {
	static constexpr int CHUNK_FRAMES = 1024;
	static constexpr int MAX_CHANNELS = 32;
	// Pictures may share a time, but a library that stands still would keep `update` for ever.
	static constexpr int MAX_PICTURES_OF_ONE_TIME = 16;

	LibraryTable<quenra_videodecoder_interface> interface;
	// The library's, of this playback.
	void *decoder_data = nullptr;
	FileAccessRef opened_file;
	// A seek went back: the next update shows a picture at once.
	bool backward_seek = false;

	int channel_count = -1;
	int mix_rate = 0;
	// The sound decoded last, and what of it the callback has yet to accept, in frames.
	std::vector<float> audio_buffer;
	int audio_offset = 0;
	int audio_pending = 0;

	void _set_interface(const quenra_videodecoder_interface *p_interface);
	bool _open_file(const String &p_path);
	bool _open_sound();
	void _cleanup();
	// True when no sound is left.
	bool _hand_over_sound();
	void _update_sound();
	void _update_texture();

	friend class VideoStreamNative;

public:
	VideoStreamPlaybackNative();
	~VideoStreamPlaybackNative() override { _cleanup(); }

	void stop() override;
	void play() override;
	float get_length() const override;
	float get_playback_position() const override;
	void seek(float p_time) override;
	void set_audio_track(int p_track) override;
	void update(float p_delta) override;
	int get_channels() const override;
	int get_mix_rate() const override;
};
