/* What the project in tests/projects/native/ starts with the player. */
#include "check.h"

void quenra_zbnative_init(const quenra_library_init_info *info) { say("singleton opened"); }
void quenra_zbnative_singleton(void) { say("singleton runs"); }
void quenra_zbnative_terminate(const quenra_library_terminate_info *info) { say("singleton closed"); }

/* It was built for a later player. */
void later_zbnative_init(const quenra_library_init_info *info) {
	const quenra_api_version wanted = { 1, 3 };
	const quenra_api_header *newest = &info->core_api->header;
	while (newest->next) {
		newest = newest->next;
	}
	info->report_extension_version(info->library_object, "core", wanted, newest->version);
	info->report_load_error(info->library_object, "nothing works");
}
