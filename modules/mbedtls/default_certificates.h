// The authorities that connections trust when they are given no certificate.
#pragma once

#include "modules/mbedtls/crypto_mbedtls.h"

// Says where they come from: the built-in bundle when the path is empty. Once. That bundle is read when somebody first asks for it,
// which many projects never do.
void load_default_certificates(const String &p_path);
// Null until the above was called. Any thread.
Ref<X509CertificateMbedTLS> get_default_certificates();
void free_default_certificates();
