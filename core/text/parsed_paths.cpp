#include "core/text/parsed_paths.h"

struct ParsedPath {
	// Held, so that nothing else comes to lie where its characters are: they are known by their address.
	String text;
	NodePath path;
};

static ParsedPath parsed_paths[64];
static std::atomic_flag is_in_use;

NodePath ParsedPaths::get(const String &p_text) {
	// Parsing takes less time than waiting for another thread.
	if (is_in_use.test_and_set(std::memory_order_acquire)) {
		return NodePath(p_text);
	}
	ParsedPath &parsed = parsed_paths[reinterpret_cast<uintptr_t>(p_text.ptr()) / 32 % std::size(parsed_paths)];
	NodePath path;
	if (parsed.text.ptr() == p_text.ptr()) {
		path = parsed.path;
	} else {
		path = NodePath(p_text);
		// What is no path is reported each time.
		if (!path.is_empty()) {
			parsed = { p_text, path };
		}
	}
	is_in_use.clear(std::memory_order_release);
	return path;
}

void ParsedPaths::clear() {
	for (ParsedPath &parsed : parsed_paths) {
		parsed = ParsedPath();
	}
}
