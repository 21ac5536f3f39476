// The classes with which scripts reach Java and JavaScript on other platforms. Here such scripts run, too, and get nothing.
#pragma once

void register_platform_api_singletons();
void unregister_platform_api_singletons();
