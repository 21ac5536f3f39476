// A headset or another device with two pictures, whose driver is a native library: it binds a table of functions to the object. The
// library makes its data when that happens and ends it when the object goes, or before the library itself closes. Modules register
// classes that derive from this one.
#pragma once

#include "modules/native/bridges/library_table.h"
#include "servers/arvr/arvr_interface.h"

class ARVRInterfaceNative : public ARVRInterface {
	const NativeTwin twin;
	LibraryTable<quenra_arvr_interface> interface;
	// What the library knows the object by.
	void *data = nullptr;

	void _end_data();
	void _leave_library();

protected:
	// Asking an object without a library would report an error.
	template <typename T>
	static void bind_defaults_of() {
		ClassDB::set_property_default_value(T::get_class_static(), "interface_is_initialized", false);
		ClassDB::set_property_default_value(T::get_class_static(), "ar_is_anchor_detection_enabled", false);
	}

public:
	explicit ARVRInterfaceNative(NativeTwin p_twin);
	~ARVRInterfaceNative() override;
	// Null for an object of another class, or of the other module's.
	static ARVRInterfaceNative *of(Object *p_object, NativeTwin p_twin) {
		return cast_to_bridge<ARVRInterfaceNative>(p_object, "ARVRInterface", p_twin);
	}
	// Ends the data of the table before.
	void set_interface(const quenra_arvr_interface *p_interface);

	StringName get_name() const override;
	int get_capabilities() const override;
	bool is_initialized() const override;
	bool initialize() override;
	void uninitialize() override;
	bool get_anchor_detection_is_enabled() const override;
	void set_anchor_detection_is_enabled(bool p_enable) override;
	int get_camera_feed_id() override;
	Size2 get_render_targetsize() override;
	bool is_stereo() override;
	Transform get_transform_for_eye(Eyes p_eye, const Transform &p_cam_transform) override;
	// What the library leaves alone is that of the identity.
	CameraMatrix get_projection_for_eye(Eyes p_eye, real_t p_aspect, real_t p_z_near, real_t p_z_far) override;
	uint32_t get_external_texture_for_eye(Eyes p_eye) override;
	uint32_t get_external_depth_for_eye(Eyes p_eye) override;
	void commit_for_eye(Eyes p_eye, const RID &p_render_target, const Rect2 &p_screen_rect) override;
	void process() override;
	void notification(int p_what) override;
};
