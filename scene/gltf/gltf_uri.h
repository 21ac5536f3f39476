// How glTF documents name the bytes of their buffers and images: inside the text, or in files beside it.
#pragma once

#include "core/text/ustring.h"

// The bytes of a "data:" address; empty after a report.
Vector<uint8_t> _parse_base64_uri(const String &p_uri);
// The path of a file in the document's folder or below it, or anywhere in the project for documents that belong to that; empty after a
// report for one that leads elsewhere.
String get_path_of_gltf_uri(const String &p_base_path, const String &p_uri);
