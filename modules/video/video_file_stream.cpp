/*
 * Makes streams that only keep a path; the file is opened here just to learn whether it can be.
 */
#include "modules/video/video_file_stream.h"

#include "core/files/file_access.h"

Ref<Resource> VideoFileLoader::load(const String &p_path, const String &p_original_path, Error *r_error) {
	const FileAccessRef file(FileAccess::open(p_path, FileAccess::READ));
	if (r_error) {
		*r_error = file ? OK : ERR_CANT_OPEN;
	}
	if (!file) {
		return Ref<Resource>();
	}
	const Ref<VideoStream> stream = _make_stream();
	stream->set_file(p_path);
	return stream;
}

String VideoFileLoader::get_resource_type(const String &p_path) const {
	List<String> extensions;
	get_recognized_extensions(&extensions);
	// Compared in lower case, so capitals in a file name don't matter. An extension that isn't
	// recognized gives an empty type.
	return extensions.find(p_path.get_extension().to_lower()) ? _get_stream_type() : "";
}
