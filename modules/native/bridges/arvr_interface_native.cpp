/*
 * Passes the engine's calls on to the functions in a native library's table, converting values
 * between engine types and the library's blocks. `set_interface` binds a table and lets the
 * library construct `data`, which goes along with the later calls; `_end_data` undoes both. That
 * happens on rebinding, in the destructor, and in `_leave_library`, which the table calls before
 * its library closes. Without a table, methods report an error and return a default.
 */
#include "modules/native/bridges/arvr_interface_native.h"

#include "core/text/print_string.h"
#include "modules/native/adapters.h"
#include "servers/arvr/arvr_server.h"
#include "servers/visual/visual_server.h"

// Tables of older versions end before what came later.
static bool has_version_1(const quenra_api_version &p_version, uint32_t p_minor) {
	// For a minor of 1, version 1.0 fails while 1.2 and 2.0 pass, since a higher major counts as
	// having everything.
	return p_version.major > 1 || (p_version.major == 1 && p_version.minor >= p_minor);
}

ARVRInterfaceNative::ARVRInterfaceNative(NativeTwin p_twin) : twin(p_twin), interface([this] { _leave_library(); }) {
	print_verbose(vformat("Construct %s interface\n", get_native_names(twin).module));
}

ARVRInterfaceNative::~ARVRInterfaceNative() {
	print_verbose(vformat("Destruct %s interface\n", get_native_names(twin).module));
	// There is no table here if `_leave_library` has already ended the data, and then the library
	// isn't called again.
	if (const auto library = interface.use()) {
		// The server has held the primary one.
		if (library->is_initialized && library->is_initialized(data) && library->uninitialize) {
			library->uninitialize(data);
		}
		_end_data();
	}
}

void ARVRInterfaceNative::_end_data() {
	const auto library = interface.use();
	// Both members are cleared before the library's `destruct` runs, so a call that comes back
	// from it finds no table and can't end the data twice. `library` still points at the record
	// and keeps its code in memory.
	void *const ended = std::exchange(data, nullptr);
	interface.set(nullptr);
	if (library && library->destruct) {
		library->destruct(ended);
	}
}

void ARVRInterfaceNative::_leave_library() {
	// The server's reference may be the last one, so this one keeps the object alive until the
	// function is through.
	const Ref<ARVRInterface> self(this);
	if (ARVRServer *arvr_server = ARVRServer::get_singleton()) {
		arvr_server->remove_interface(self);
	}
	// Another thread may still draw for it.
	if (VisualServer *visual_server = VisualServer::get_singleton()) {
		visual_server->sync();
	}
	// Asking `is_initialized` without a table would report an error. This has to come before
	// `_end_data`, as `uninitialize` needs both the table and the data.
	if (!(interface == nullptr) && is_initialized()) {
		uninitialize();
	}
	_end_data();
}

void ARVRInterfaceNative::set_interface(const quenra_arvr_interface *p_interface) {
	// The old data has to be ended by the table that made it, so this precedes the new one. With
	// null, nothing more happens.
	_end_data();
	interface.set(p_interface);
	const auto library = interface.use();
	if (library && library->construct) {
		data = library->construct(as_block(static_cast<Object *>(this)));
	}
}

StringName ARVRInterfaceNative::get_name() const {
	USE_FUNCTION(get_name, StringName());
	// The returned string is the library's no longer: `from_block` moves it out and destroys what
	// is left in the block.
	return from_block<String>(library->get_name(data));
}

int ARVRInterfaceNative::get_capabilities() const {
	USE_FUNCTION(get_capabilities, 0);
	return library->get_capabilities(data);
}

bool ARVRInterfaceNative::is_initialized() const {
	USE_FUNCTION(is_initialized, false);
	return library->is_initialized(data);
}

bool ARVRInterfaceNative::initialize() {
	USE_FUNCTION(initialize, false);
	if (!library->initialize(data)) {
		return false;
	}
	ARVRServer *arvr_server = ARVRServer::get_singleton();
	// The first interface to be initialized becomes the primary one; a later one doesn't displace
	// it.
	if (arvr_server && arvr_server->get_primary_interface().is_null()) {
		arvr_server->set_primary_interface(this);
	}
	return true;
}

void ARVRInterfaceNative::uninitialize() {
	USE_FUNCTION(uninitialize);
	if (ARVRServer *arvr_server = ARVRServer::get_singleton()) {
		// The server hears of it before the library shuts the device down.
		arvr_server->clear_primary_interface_if(this);
	}
	library->uninitialize(data);
}

bool ARVRInterfaceNative::get_anchor_detection_is_enabled() const {
	USE_FUNCTION(get_anchor_detection_is_enabled, false);
	return library->get_anchor_detection_is_enabled(data);
}

void ARVRInterfaceNative::set_anchor_detection_is_enabled(bool p_enable) {
	USE_FUNCTION(set_anchor_detection_is_enabled);
	library->set_anchor_detection_is_enabled(data, p_enable);
}

int ARVRInterfaceNative::get_camera_feed_id() {
	USE_LIBRARY(get_camera_feed_id, 0);
	// The version is checked before the field is read, because in a 1.0 table it would lie past
	// the end. A missing function is no error here, hence `USE_LIBRARY`.
	return has_version_1(library->version, 1) && library->get_camera_feed_id ? library->get_camera_feed_id(data) : 0;
}

Size2 ARVRInterfaceNative::get_render_targetsize() {
	USE_FUNCTION(get_render_targetsize, Size2());
	return from_block<Size2>(library->get_render_targetsize(data));
}

bool ARVRInterfaceNative::is_stereo() {
	USE_FUNCTION(is_stereo, false);
	return library->is_stereo(data);
}

Transform ARVRInterfaceNative::get_transform_for_eye(Eyes p_eye, const Transform &p_cam_transform) {
	USE_FUNCTION(get_transform_for_eye, Transform());
	// The library gets a pointer to a copy, so the caller's transform can't change through it.
	Transform transform = p_cam_transform;
	return from_block<Transform>(library->get_transform_for_eye(data, p_eye, as_block(&transform)));
}

CameraMatrix ARVRInterfaceNative::get_projection_for_eye(Eyes p_eye, real_t p_aspect, real_t p_z_near, real_t p_z_far) {
	USE_FUNCTION(get_projection_for_eye, CameraMatrix());
	CameraMatrix projection;
	library->get_projection_for_eye(data, &projection.matrix[0][0], p_eye, p_aspect, p_z_near, p_z_far);
	return projection;
}

uint32_t ARVRInterfaceNative::get_external_texture_for_eye(Eyes p_eye) {
	USE_LIBRARY(get_external_texture_for_eye, 0);
	return has_version_1(library->version, 1) && library->get_external_texture_for_eye ? library->get_external_texture_for_eye(data, p_eye)
																					   : 0;
}

uint32_t ARVRInterfaceNative::get_external_depth_for_eye(Eyes p_eye) {
	USE_LIBRARY(get_external_depth_for_eye, 0);
	// Depth came later than the colour texture: a 1.1 table may supply the texture but gives 0
	// here.
	return has_version_1(library->version, 2) && library->get_external_depth_for_eye ? library->get_external_depth_for_eye(data, p_eye) : 0;
}

void ARVRInterfaceNative::commit_for_eye(Eyes p_eye, const RID &p_render_target, const Rect2 &p_screen_rect) {
	USE_FUNCTION(commit_for_eye);
	RID render_target = p_render_target;
	Rect2 screen_rect = p_screen_rect;
	library->commit_for_eye(data, p_eye, as_block(&render_target), as_block(&screen_rect));
}

void ARVRInterfaceNative::process() {
	USE_FUNCTION(process);
	library->process(data);
}

void ARVRInterfaceNative::notification(int p_what) {
	USE_LIBRARY(notification);
	if (has_version_1(library->version, 1) && library->notification) {
		library->notification(data, p_what);
	}
}
