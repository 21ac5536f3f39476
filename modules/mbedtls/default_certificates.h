// The authorities that connections trust when they are given no certificate.
#pragma once

#include "modules/mbedtls/crypto_mbedtls.h"

// Null until they are loaded.
extern Ref<X509CertificateMbedTLS> default_certs;

// From the built-in bundle when the path is empty. Once.
void load_default_certificates(const String &p_path);
