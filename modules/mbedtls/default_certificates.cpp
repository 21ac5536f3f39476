/*
 * Keeps one shared set of trusted certificates behind a mutex. A path that isn't empty is loaded
 * at once, while an empty one only leaves a mark, on which the first request for the set unpacks
 * the built-in bundle. Freeing resets both, after which a source can be named again.
 */
#include "modules/mbedtls/default_certificates.h"

#include "core/base/include_file.h"
#include "core/base/mutex.h"
#include "core/files/compression.h"
#include "core/formats/marshalls.h"
#include "core/text/print_string.h"

INCLUDE_FILE(certificates, CERTIFICATES)

static Mutex mutex;
static Ref<X509CertificateMbedTLS> default_certs;
static bool is_bundle_pending = false;

static void _load_bundle() {
	// The text's size stands at the end of the compressed file.
	const int compressed_size = int(certificates_end - certificates_begin);
	// Gzip ends with the unpacked size in four little-endian bytes, so the buffer can be made
	// before unpacking.
	const int size = int(decode_uint32(certificates_begin + compressed_size - 4));
	Vector<uint8_t> text;
	FAIL_IF(text.resize(size + 1) != OK);
	uint8_t *bytes = text.ptrw();
	FAIL_IF(Compression::decompress(bytes, size, certificates_begin, compressed_size, Compression::MODE_GZIP) != size);
	// The library takes PEM text only with its closing zero counted in the length, hence `size +
	// 1`.
	bytes[size] = 0;
	print_verbose("Loaded builtin certs");
	default_certs->load_from_memory(bytes, size + 1);
}

void load_default_certificates(const String &p_path) {
	const MutexLock lock(mutex);
	FAIL_IF(default_certs.is_valid());
	default_certs.instance();
	is_bundle_pending = p_path.empty();
	if (!is_bundle_pending) {
		default_certs->load(p_path);
	}
}

Ref<X509CertificateMbedTLS> get_default_certificates() {
	const MutexLock lock(mutex);
	// The mark goes before the loading, so a bundle that can't be unpacked isn't tried again.
	if (std::exchange(is_bundle_pending, false)) {
		_load_bundle();
	}
	return default_certs;
}

void free_default_certificates() {
	const MutexLock lock(mutex);
	default_certs.unref();
	is_bundle_pending = false;
}
