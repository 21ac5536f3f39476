/*
 * Wraps mbedTLS for keys, certificates and random numbers. `RandomMbedTLS::fill` has the form of
 * the library's random callback, so `CryptoMbedTLS` passes it with its one generator wherever
 * randomness is needed. Files are read by `read_text` and written by `write_text`, as PEM when
 * saved. The library answers 0 for success; other results become an `Error`, a null reference or
 * an empty array. Keys and certificates refuse to load while `locks` is set.
 */
#include "modules/mbedtls/crypto_mbedtls.h"

#include "core/files/file_access.h"

#include <mbedtls/pem.h>
#include <mbedtls/platform_util.h>

void RandomMbedTLS::_free() {
	// Contexts that were never initialised must not be freed. The flag stays set, so whoever goes
	// on using the object has to initialise both again, as `seed` does.
	if (is_made) {
		mbedtls_ctr_drbg_free(&ctr_drbg);
		mbedtls_entropy_free(&entropy);
	}
}

int RandomMbedTLS::seed() {
	// The library seeds a generator only once.
	_free();
	mbedtls_entropy_init(&entropy);
	mbedtls_ctr_drbg_init(&ctr_drbg);
	// Set before seeding, so that the contexts are freed even when that fails.
	is_made = true;
	const int ret = mbedtls_ctr_drbg_seed(&ctr_drbg, mbedtls_entropy_func, &entropy, nullptr, 0);
	seeded = ret == 0;
	return ret;
}

// Returns 0 or the library's error; after an error the bytes may be filled in part and must not be
// used.
int RandomMbedTLS::fill(void *p_random, unsigned char *r_bytes, size_t p_size) {
	RandomMbedTLS *random = static_cast<RandomMbedTLS *>(p_random);
	// Without a seed the library would give the same bytes every time.
	int ret = random->seeded ? 0 : MBEDTLS_ERR_CTR_DRBG_ENTROPY_SOURCE_FAILED;
	while (p_size > 0 && ret == 0) {
		// The library refuses larger requests. With a limit of 1024, 2500 bytes take three calls:
		// 1024, 1024 and 452.
		const size_t count = MIN(p_size, size_t(MBEDTLS_CTR_DRBG_MAX_REQUEST));
		ret = mbedtls_ctr_drbg_random(&random->ctr_drbg, r_bytes, count);
		r_bytes += count;
		p_size -= count;
	}
	return ret;
}

// The whole file and a zero after it, which the library expects behind PEM text. There are no copies: it may hold a secret.
static bool read_text(const String &p_path, Vector<uint8_t> &r_text) {
	const FileAccessRef file = FileAccess::open(p_path, FileAccess::READ);
	// The limit leaves room for the zero in an `int`: a file of 100 bytes takes 101.
	if (!file || file->get_len() >= INT32_MAX || r_text.resize(int(file->get_len()) + 1) != OK) {
		return false;
	}
	const int length = file->get_buffer(r_text.ptrw(), r_text.size() - 1);
	r_text.write[MAX(length, 0)] = 0;
	// A file that gave fewer bytes than its length counts as unreadable.
	return length == r_text.size() - 1;
}

static Error write_text(FileAccess *p_file, const uint8_t *p_text, size_t p_length) {
	p_file->store_buffer(p_text, int(p_length));
	p_file->close();
	// Asked after closing, so that an error met while closing counts, too.
	return p_file->get_error() == OK ? OK : FAILED;
}

Error CryptoKeyMbedTLS::load(const String &p_path) {
	FAIL_IF_V(locks, ERR_ALREADY_IN_USE, "Key is in use");
	Vector<uint8_t> text;
	FAIL_IF_V(!read_text(p_path, text), ERR_INVALID_PARAMETER, "Cannot open CryptoKeyMbedTLS file '" + p_path + "'.");
	// Parsed into a context of its own, so that a broken file leaves the old key in place.
	mbedtls_pk_context loaded;
	mbedtls_pk_init(&loaded);
	const int ret = mbedtls_pk_parse_key(&loaded, text.ptr(), text.size(), nullptr, 0);
	// Before the result is looked at, so the text is wiped either way.
	mbedtls_platform_zeroize(text.ptrw(), text.size());
	if (ret != 0) {
		mbedtls_pk_free(&loaded);
		FAIL_NOW_V(FAILED, "Error parsing private key '" + itos(ret) + "'.");
	}
	mbedtls_pk_free(&pkey);
	// A plain copy hands over what `loaded` owns, so `loaded` must not be freed after it.
	pkey = loaded;
	return OK;
}

Error CryptoKeyMbedTLS::save(const String &p_path) {
	const FileAccessRef file = FileAccess::open_to_replace(p_path, nullptr, true);
	FAIL_IF_V(!file, ERR_INVALID_PARAMETER, "Cannot save CryptoKeyMbedTLS file '" + p_path + "'.");
	// Holds the private key as text, so each way out below wipes it. A key that doesn't fit makes
	// the library return an error.
	uint8_t text[16000] = {};
	const int ret = mbedtls_pk_write_key_pem(&pkey, text, sizeof(text));
	if (ret != 0) {
		// The file was opened before the key was converted, so it has to be given up here.
		file->abandon();
		mbedtls_platform_zeroize(text, sizeof(text));
		FAIL_NOW_V(FAILED, "Error writing key '" + itos(ret) + "'.");
	}
	const Error err = write_text(file.ptr(), text, strlen(reinterpret_cast<const char *>(text)));
	mbedtls_platform_zeroize(text, sizeof(text));
	FAIL_IF_V(err != OK, err, "Cannot save CryptoKeyMbedTLS file '" + p_path + "'.");
	return OK;
}

Error X509CertificateMbedTLS::load(const String &p_path) {
	FAIL_IF_V(locks, ERR_ALREADY_IN_USE, "Certificate is in use");
	Vector<uint8_t> text;
	FAIL_IF_V(!read_text(p_path, text), ERR_INVALID_PARAMETER, "Cannot open X509CertificateMbedTLS file '" + p_path + "'.");
	// Parsing appends to the chain in `cert`, so a second load adds to the first. A positive
	// result counts the certificates that couldn't be read; the others stay in the chain although
	// this returns `FAILED`.
	const int ret = mbedtls_x509_crt_parse(&cert, text.ptr(), text.size());
	FAIL_IF_V(ret != 0, FAILED, "Error parsing some certificates: " + itos(ret));
	return OK;
}

// For PEM text the length must include the final zero.
Error X509CertificateMbedTLS::load_from_memory(const uint8_t *p_buffer, int p_length) {
	FAIL_IF_V(locks, ERR_ALREADY_IN_USE, "Certificate is in use");
	const int ret = mbedtls_x509_crt_parse(&cert, p_buffer, p_length);
	FAIL_IF_V(ret != 0, FAILED, "Error parsing certificates: " + itos(ret));
	return OK;
}

Error X509CertificateMbedTLS::save(const String &p_path) {
	const FileAccessRef file = FileAccess::open_to_replace(p_path);
	FAIL_IF_V(!file, ERR_INVALID_PARAMETER, "Cannot save X509CertificateMbedTLS file '" + p_path + "'.");
	Vector<uint8_t> text;
	// A certificate that was never loaded has no raw data and can't be saved.
	int ret = cert.raw.len > 0 ? 0 : MBEDTLS_ERR_X509_BAD_INPUT_DATA;
	for (const mbedtls_x509_crt *c = &cert; c && ret == 0; c = c->next) {
		const auto write_pem = [c](uint8_t *r_text, size_t p_size, size_t &r_length) {
			return mbedtls_pem_write_buffer(
					"-----BEGIN CERTIFICATE-----\n", "-----END CERTIFICATE-----\n", c->raw.p, c->raw.len, r_text, p_size, &r_length);
		};
		// Without room the call tells how much it needs, with the final zero.
		const int begin = text.size();
		size_t length = 0;
		// Fails on purpose, so only the length counts.
		write_pem(nullptr, 0, length);
		FAIL_IF_V(text.resize(begin + int(length)) != OK, ERR_OUT_OF_MEMORY);
		ret = write_pem(text.ptrw() + begin, length, length);
		// Cuts the zero, so that the next certificate follows directly: of 1201 bytes 1200 stay,
		// and the next begins at 1200.
		text.resize(begin + int(length) - 1);
	}
	if (ret != 0) {
		file->abandon();
		FAIL_NOW_V(FAILED, "Error writing certificate '" + itos(ret) + "'.");
	}
	const Error err = write_text(file.ptr(), text.ptr(), text.size());
	FAIL_IF_V(err != OK, err, "Cannot save X509CertificateMbedTLS file '" + p_path + "'.");
	return OK;
}

CryptoMbedTLS::CryptoMbedTLS() {
	const int ret = random.seed();
	if (ret != 0) {
		// Only reported: the object lives on, but `fill` fails as long as there is no seed.
		PRINT_ERROR(" failed\n  ! mbedtls_ctr_drbg_seed returned an error" + itos(ret));
	}
}

PoolByteArray CryptoMbedTLS::generate_random_bytes(int p_size) {
	PoolByteArray bytes;
	if (bytes.resize(p_size) != OK) {
		return PoolByteArray();
	}
	const int ret = RandomMbedTLS::fill(&random, bytes.write().ptr(), bytes.size());
	FAIL_IF_V(ret != 0, PoolByteArray(), "Failed to generate random bytes: " + itos(ret));
	return bytes;
}

Ref<CryptoKey> CryptoMbedTLS::generate_rsa(int p_size) {
	Ref<CryptoKeyMbedTLS> key;
	key.instance();
	int ret = mbedtls_pk_setup(&key->pkey, mbedtls_pk_info_from_type(MBEDTLS_PK_RSA));
	FAIL_IF_V(ret != 0, nullptr);
	// The size is in bits; 65537 is the public exponent.
	ret = mbedtls_rsa_gen_key(mbedtls_pk_rsa(key->pkey), RandomMbedTLS::fill, &random, p_size, 65537);
	FAIL_IF_V(ret != 0, nullptr);
	return key;
}

Ref<X509Certificate> CryptoMbedTLS::generate_self_signed_certificate(
		const Ref<CryptoKey> &p_key, const String &p_issuer_name, const String &p_not_before, const String &p_not_after) {
	// A key of another class becomes null here and is refused.
	const Ref<CryptoKeyMbedTLS> key = p_key;
	FAIL_IF_V(key.is_null(), nullptr, "Invalid private key argument.");

	uint8_t serial_bytes[20];
	FAIL_IF_V(RandomMbedTLS::fill(&random, serial_bytes, sizeof(serial_bytes)) != 0, nullptr);
	// A number with the highest bit set would take one byte more than certificates allow.
	serial_bytes[0] &= 0x7f;
	mbedtls_mpi serial;
	mbedtls_mpi_init(&serial);
	int ret = mbedtls_mpi_read_binary(&serial, serial_bytes, sizeof(serial_bytes));

	mbedtls_x509write_cert writer;
	mbedtls_x509write_crt_init(&writer);
	mbedtls_x509write_crt_set_subject_key(&writer, &key->pkey);
	// The same key, and below the same name, for subject and issuer is what makes it self-signed.
	mbedtls_x509write_crt_set_issuer_key(&writer, &key->pkey);
	mbedtls_x509write_crt_set_version(&writer, MBEDTLS_X509_CRT_VERSION_3);
	mbedtls_x509write_crt_set_md_alg(&writer, MBEDTLS_MD_SHA256);
	uint8_t text[4096] = {};
	const CharString name = p_issuer_name.utf8();
	// Runs a call only while all before it succeeded. The first error stays in `ret`, and the code
	// still reaches the two frees below.
	const auto step = [&ret](auto p_function, auto... p_arguments) {
		if (ret == 0) {
			ret = p_function(p_arguments...);
		}
	};
	step(mbedtls_x509write_crt_set_subject_name, &writer, name.get_data());
	step(mbedtls_x509write_crt_set_issuer_name, &writer, name.get_data());
	step(mbedtls_x509write_crt_set_serial, &writer, &serial);
	// Both dates are 14 digits, as in "20300131235959". The temporary strings live until `step`
	// returns.
	step(mbedtls_x509write_crt_set_validity, &writer, p_not_before.utf8().get_data(), p_not_after.utf8().get_data());
	// 1 marks an authority; 0 allows no further authorities below it.
	step(mbedtls_x509write_crt_set_basic_constraints, &writer, 1, 0);
	step(mbedtls_x509write_crt_pem, &writer, text, sizeof(text), RandomMbedTLS::fill, &random);
	mbedtls_mpi_free(&serial);
	mbedtls_x509write_crt_free(&writer);
	FAIL_IF_V(ret != 0, nullptr, "Failed to generate certificate: " + itos(ret));

	// Reading finds what writing let pass, as a 13th month.
	Ref<X509CertificateMbedTLS> certificate;
	certificate.instance();
	// The added 1 is the final zero that PEM parsing needs.
	const Error err = certificate->load_from_memory(text, int(strlen(reinterpret_cast<const char *>(text))) + 1);
	return err == OK ? certificate : nullptr;
}
