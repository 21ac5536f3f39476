// What the program notes about the machine it runs on. Nothing is collected: every text is empty.
#pragma once

#include "core/ustring.h"

class DeviceInfo {
public:
	String get_os_text() const { return String(); }
	String get_memory_text() const { return String(); }
	String get_cpu_text() const { return String(); }
	String get_gpu_text() const { return String(); }
};
