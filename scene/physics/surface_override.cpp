/*
 * Reports the use of a deprecated surface accessor as a warning. It names `Class::method`, as file
 * and line point here, not to the caller.
 */
#include "scene/physics/surface_override.h"

void warn_of_surface_accessor(const String &p_class, const String &p_method) {
	err_print_error_with_string_message((p_class + "::" + p_method).utf8().get_data(), __FILE__, __LINE__,
			"This method has been deprecated and will be removed in the future.",
			"The method " + p_method + " has been deprecated and will be removed in the future, use physics material instead.",
			ERROR_TYPE_WARNING);
}
