// What streams of film files have in common, whatever plays them: they keep a path, and each playback opens the file anew. The classes
// here are none to scripts.
#pragma once

#include "core/object/class_db.h"
#include "core/resources/resource_loader.h"
#include "scene/video/video_stream.h"

class VideoFileStream : public VideoStream {
protected:
	String file;
	int audio_track = 0;

	template <typename T>
	static void _bind_stream() {
		ClassDB::bind_method<void (T::*)(const String &)>({ "set_file", "file" }, &T::set_file);
		ClassDB::bind_method<String (T::*)() const>({ "get_file" }, &T::get_file);
		ClassDB::add_property(T::get_class_static(),
				PropertyInfo(Variant::STRING, "file", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL),
				"set_file", "get_file");
	}

public:
	void set_audio_track(int p_track) override { audio_track = p_track; }
	String get_file() const override { return file; }
	void set_file(const String &p_file) override { file = p_file; }
};

// Makes streams of files that it doesn't look into.
class VideoFileLoader : public ResourceFormatLoader {
protected:
	virtual Ref<VideoStream> _make_stream() const = 0;
	virtual const char *_get_stream_type() const = 0;

public:
	Ref<Resource> load(const String &p_path, const String &p_original_path = "", Error *r_error = nullptr) override;
	bool handles_type(const String &p_type) const override { return ClassDB::is_parent_class(p_type, "VideoStream"); }
	String get_resource_type(const String &p_path) const override;
};
