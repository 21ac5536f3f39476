// What the program notes about the machine it runs on. Nothing is collected: every text is empty.
#pragma once

#include "core/text/ustring.h"
#include "core/variant/dictionary.h"

class DeviceInfo {
public:
	String get_os_text() const { return String(); }
	String get_memory_text() const { return String(); }
	String get_cpu_text() const { return String(); }
	String get_gpu_text() const { return String(); }
};

// Keeps the texts in an encrypted file, together with whether they differ from what the last start found there. A file that can't be
// read is left alone after a report.
void store_device_info(const String &p_path, const String &p_pass_phrase, const Dictionary &p_texts);
