/*
 * Installs the Mbed TLS implementations in the engine and removes them.
 */
#pragma once

void register_mbedtls_types();
void unregister_mbedtls_types();
