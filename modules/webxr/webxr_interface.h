// What scripts see of a web browser's headsets. Only browsers have them, so there is never an object of it: scripts that are written for
// both can name the class, and find no such interface.
#pragma once

#include "servers/arvr/arvr_positional_tracker.h"

class WebXRInterface : public ARVRInterface {
	OBJECT_CLASS(WebXRInterface, ARVRInterface);

protected:
	static void _bind_methods();

public:
	virtual void is_session_supported(const String &p_session_mode) = 0;
	virtual void set_session_mode(const String &p_session_mode) = 0;
	virtual String get_session_mode() const = 0;
	virtual void set_required_features(const String &p_required_features) = 0;
	virtual String get_required_features() const = 0;
	virtual void set_optional_features(const String &p_optional_features) = 0;
	virtual String get_optional_features() const = 0;
	virtual void set_requested_reference_space_types(const String &p_requested_reference_space_types) = 0;
	virtual String get_requested_reference_space_types() const = 0;
	virtual String get_reference_space_type() const = 0;
	virtual ARVRPositionalTracker *get_controller(int p_controller_id) const = 0;
	virtual String get_visibility_state() const = 0;
	virtual PoolVector3Array get_bounds_geometry() const = 0;
};
