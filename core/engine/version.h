// Which version of the engine this is. The build may define VERSION_HASH, the revision it was made from.
#pragma once

#define VERSION_MAJOR 3
#define VERSION_MINOR 3
#define VERSION_PATCH 0
#define VERSION_STATUS "stable"
#define VERSION_BUILD "custom_build"
#define VERSION_YEAR 2021
#ifndef VERSION_HASH
#define VERSION_HASH ""
#endif

// The product's own release, as projects record it.
#define PRODUCT_VERSION "3.3.0"
