/* The same classes for the other module. */
#define quenra_zbnative_init qnr_native_init
#define quenra_zbnative_terminate qnr_native_terminate
#define quenra_nativescript_init qnr_nativescript_init
#define quenra_nativescript_terminate qnr_nativescript_terminate
#include "native_scripts.c"
