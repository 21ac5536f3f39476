// What scripts ask of processes, the machine and the resources in memory.
#include "core/base/mutex.h"
#include "core/base/thread.h"
#include "core/bind/os_bind.h"
#include "core/files/file_access.h"
#include "core/image/image.h"
#include "core/input/keyboard.h"
#include "core/object/resource.h"
#include "core/text/print_string.h"

// The array ends up with exactly one element in each case, even when the program couldn't start. A
// caller has to look at the returned number to tell a failure.
int _OS::execute(const String &p_path, const Vector<String> &p_arguments, bool p_blocking, Array p_output, bool p_read_stderr) {
	List<String> arguments;
	for (int i = 0; i < p_arguments.size(); ++i) {
		arguments.push_back(p_arguments[i]);
	}
	// Stays in place if `OS` reports success without giving an id. A call that doesn't wait then
	// returns -2, which differs from the -1 of a failure.
	int64_t pid = -2;
	int exit_code = 0;
	String output;
	const Error err = OS::get_singleton()->execute(p_path, arguments, p_blocking, &pid, &output, &exit_code, p_read_stderr);

	// Calls that leave the array out share one, on whichever threads they run. What it held may call this again as it dies.
	static Mutex mutex;
	// Taken only now, so that a long program doesn't hold up other threads. It lasts until the
	// return, so no other call can get between the clearing and the new element.
	MutexLock lock(mutex);
	p_output.clear();
	p_output.push_back(output);
	return err != OK ? -1 : p_blocking ? exit_code : int(pid);
}

// A path of the project only causes a warning; the address is passed on unchanged in either case.
Error _OS::shell_open(const String &p_uri) {
	for (const char *protocol : { "res://", "user://" }) {
		if (p_uri.begins_with(protocol)) {
			PRINT_WARNING(vformat("Attempting to open an URL with the \"%s\" protocol. Use `ProjectSettings.globalize_path()` to convert a "
								  "Quenra-specific path to a system path before opening it with `OS.shell_open()`.",
					protocol));
		}
	}
	return OS::get_singleton()->shell_open(p_uri);
}

Vector<String> _OS::get_cmdline_args() {
	Vector<String> result;
	for (const String &argument : OS::get_singleton()->get_cmdline_args()) {
		result.push_back(argument);
	}
	return result;
}

void _OS::set_exit_code(int p_code) {
	// Such a code is still set. Shells use numbers from 126 up for their own reports, for example
	// 127 for a command that wasn't found.
	if (p_code < 0 || p_code > 125) {
		PRINT_WARNING("For portability reasons, the exit code should be set between 0 and 125 (inclusive).");
	}
	OS::get_singleton()->set_exit_code(p_code);
}

String _OS::get_system_dir(SystemDir p_dir) const { return OS::get_singleton()->get_system_dir(OS::SystemDir(p_dir)); }

String _OS::get_scancode_string(uint32_t p_code) const { return scancode_get_string(p_code); }

bool _OS::is_scancode_unicode(uint32_t p_code) const { return scancode_has_character(p_code); }

int _OS::find_scancode_from_string(const String &p_string) const { return find_scancode(p_string); }

void _OS::set_use_file_access_save_and_swap(bool p_enabled) { FileAccess::set_use_save_and_swap(p_enabled); }

Error _OS::set_thread_name(const String &p_name) { return Thread::set_name(p_name); }

uint64_t _OS::get_thread_caller_id() const { return Thread::get_caller_id(); }

void _OS::print_all_textures_by_size() {
	struct Texture {
		String path;
		Vector2 size;
		int bytes;
		ObjectID id;

		// Puts the largest first. Textures of equal size go by id, so that the order is definite.
		bool operator<(const Texture &p_other) const { return bytes != p_other.bytes ? bytes > p_other.bytes : id < p_other.id; }
	};
	List<Ref<Resource>> resources;
	ResourceCache::get_cached_resources(&resources);
	List<Texture> textures;
	int64_t total = 0;
	for (const Ref<Resource> &resource : resources) {
		if (resource->is_class("ImageTexture")) {
			const Vector2 size = resource->call("get_size");
			const Image::Format format = Image::Format(int(resource->call("get_format")));
			// Calculated from width, height and format, not measured in memory.
			const int bytes = Image::get_image_data_size(int(size.x), int(size.y), format);
			textures.push_back({ resource->get_path(), size, bytes, resource->get_instance_id() });
			total += bytes;
		}
	}
	textures.sort();
	for (const Texture &texture : textures) {
		print_line(vformat("%s: %dx%d, %d bytes", texture.path, int(texture.size.x), int(texture.size.y), texture.bytes));
	}
	print_line(vformat("%d textures, %d bytes", textures.size(), total));
}

// Counts under the class that a resource reports for itself, which needn't be the name that
// matched.
void _OS::print_resources_by_type(const Vector<String> &p_types) {
	List<Ref<Resource>> resources;
	ResourceCache::get_cached_resources(&resources);
	Map<String, int> counts;
	for (const Ref<Resource> &resource : resources) {
		for (int i = 0; i < p_types.size(); ++i) {
			if (resource->is_class(p_types[i])) {
				++counts[resource->get_class()];
				// Without this, a resource that matches two of the given types, or one type given
				// twice, would count twice.
				break;
			}
		}
	}
	for (const Map<String, int>::Element *E = counts.front(); E; E = E->next()) {
		print_line(vformat("%s count: %d", E->key(), E->value()));
	}
}
