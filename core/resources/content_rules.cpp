/*
 * Turns the paths written into content into those where its files lie now, and picks the format
 * and the report to go with them. The rules look for fixed parts of a path's text and ask the disk
 * or the packs only where that leaves a choice.
 */
#include "core/resources/content_rules.h"

#include "core/base/mutex.h"
#include "core/containers/set.h"
#include "core/engine/os.h"
#include "core/files/dir_access.h"

static constexpr const char *ASSETS = "data/assets/";
static constexpr const char *COMMON_RESOURCES = "data/resource/";

static bool file_exists(FileAccess::AccessKind p_kind, const String &p_path) {
	return DirAccessRef(DirAccess::create(p_kind))->file_exists(p_path);
}

static bool has_pack_beside_executable() {
	const String executable = OS::get_singleton()->get_executable_path().replace("\\", "/");
	// For "/games/demo.exe" this looks for "/games/demo.pck".
	return file_exists(FileAccess::ACCESS_FILESYSTEM, executable.get_base_dir() + "/" + executable.get_file().get_basename() + ".pck");
}

static bool is_converted_texture(const String &p_path) { return p_path.find(".stex") >= 0; }

String ContentRules::find(const String &p_path) {
	const bool is_asset = p_path.find(ASSETS) >= 0;
	if ((!is_asset && p_path.find(COMMON_RESOURCES) < 0) || p_path.find("::") >= 0) {
		return p_path;
	}
	const bool is_project_path = p_path.find("res://") >= 0;
	if (is_project_path && file_exists(FileAccess::ACCESS_RESOURCES, p_path)) {
		return p_path;
	}
	if (is_asset) {
		const String tail = p_path.right(p_path.find("/assets/"));
		const String downloaded = OS::get_singleton()->get_download_dir().replace("\\", "/") + tail;
		return file_exists(FileAccess::ACCESS_FILESYSTEM, downloaded) ? downloaded : "res://data" + tail;
	}
	return !is_project_path && has_pack_beside_executable() ? "res://data" + p_path.right(p_path.find("/resource/")) : p_path;
}

String ContentRules::get_type_hint(const String &p_original_path, const String &p_type_hint) {
	const bool is_content = p_original_path.find(ASSETS) >= 0 || p_original_path.find(COMMON_RESOURCES) >= 0;
	// An empty hint leaves the choice of format to the extension.
	return is_content && is_converted_texture(p_original_path) ? String() : p_type_hint;
}

bool ContentRules::may_read(const Ref<ResourceFormatLoader> &p_format, const String &p_path, const String &p_original_path) {
	const bool is_exported_texture = p_path.find("res://HVK_Export") >= 0 && is_converted_texture(p_original_path);
	return !is_exported_texture || p_format->is_class("ResourceFormatLoaderStreamTexture");
}

void ContentRules::tell_player_of_failure(const String &p_path) {
	// Without a window nobody could close it.
	if (OS::get_singleton()->is_no_window()) {
		return;
	}
	static Mutex mutex;
	static Set<String> told;
	bool is_new;
	{
		// The lock covers only the set. alert() waits for the player, and holding the lock
		// meanwhile would stall other threads that report a failure.
		const MutexLock lock(mutex);
		is_new = !told.has(p_path);
		told.insert(p_path);
	}
	if (is_new) {
		OS::get_singleton()->alert(vformat(u"资源加载失败: %s.请查看日志(logs)定位具体原因。", p_path), u"警告!");
	}
}
