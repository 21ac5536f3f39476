// Unpacks downloaded archives.
#pragma once

#include "core/text/ustring.h"

class HvkFileUtil {
public:
	// Writes the members of a ".zip" file below a folder, by default the archive's own. ERR_FILE_BAD_PATH for a missing archive or a
	// folder that can't be made, ERR_FILE_CANT_WRITE when a member could not be written, ERR_FILE_CORRUPT for a damaged archive; the
	// others are written all the same. Only a wholly unpacked archive is ever removed.
	static Error unzip_file(const String &p_zip_path, const String &p_target_dir, bool p_remove_zip);
};
