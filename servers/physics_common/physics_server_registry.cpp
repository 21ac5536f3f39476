#include "servers/physics_common/physics_server_registry.h"

#include "core/engine/project_settings.h"

void offer_physics_servers(const String &p_setting, const String &p_names) {
	ProjectSettings::get_singleton()->set_custom_property_info(
			p_setting, PropertyInfo(Variant::STRING, p_setting, PROPERTY_HINT_ENUM, p_names));
}
