#include "modules/mbedtls/default_certificates.h"

#include "core/include_file.h"
#include "core/io/compression.h"
#include "core/io/marshalls.h"
#include "core/print_string.h"

INCLUDE_FILE(certificates, CERTIFICATES)

Ref<X509CertificateMbedTLS> default_certs;

void load_default_certificates(const String &p_path) {
	FAIL_IF(default_certs.is_valid());
	default_certs.instance();
	if (!p_path.empty()) {
		default_certs->load(p_path);
		return;
	}
	// The text's size stands at the end of the compressed file.
	const int size = int(decode_uint32(certificates_end - 4));
	Vector<uint8_t> text;
	FAIL_IF(text.resize(size + 1) != OK);
	uint8_t *bytes = text.ptrw();
	FAIL_IF(Compression::decompress(bytes, size, certificates_begin, int(certificates_end - certificates_begin), Compression::MODE_GZIP) !=
			size);
	bytes[size] = 0;
	print_verbose("Loaded builtin certs");
	default_certs->load_from_memory(bytes, size + 1);
}
