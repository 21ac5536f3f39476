// Random bytes, keys and certificates. The classes here are only the front: a module installs what makes their objects, and without
// it `create` gives null. Objects belong to one thread at a time.
//
//	Ref<Crypto> crypto = Crypto::create();
//	const Ref<CryptoKey> key = crypto->generate_rsa(4096);
//	const Ref<X509Certificate> certificate = crypto->generate_self_signed_certificate(key, "CN=example.org,O=A Game Company,C=IT");
//	key->save("user://generated.key");
//	certificate->save("user://generated.crt");
//
// Files with the extensions "key" and "crt" load as resources.
#pragma once

#include "core/resources/resource_loader.h"
#include "core/resources/resource_saver.h"

// A private key. While a connection uses it, nothing can be loaded into it.
class CryptoKey : public Resource {
	OBJECT_CLASS(CryptoKey, Resource);

protected:
	static void _bind_methods();

public:
	static inline CryptoKey *(*_create)() = nullptr;
	static CryptoKey *create() { return _create ? _create() : nullptr; }

	// PEM or DER, without a pass phrase.
	virtual Error load(const String &p_path) = 0;
	// PEM.
	virtual Error save(const String &p_path) = 0;
};

// A chain of certificates: loading adds to its end. While a connection uses it, nothing can be loaded into it.
class X509Certificate : public Resource {
	OBJECT_CLASS(X509Certificate, Resource);

protected:
	static void _bind_methods();

public:
	static inline X509Certificate *(*_create)() = nullptr;
	static X509Certificate *create() { return _create ? _create() : nullptr; }

	// PEM or DER.
	virtual Error load(const String &p_path) = 0;
	// The length of PEM text counts its terminating zero.
	virtual Error load_from_memory(const uint8_t *p_buffer, int p_length) = 0;
	// All of them, in PEM.
	virtual Error save(const String &p_path) = 0;
};

class Crypto : public Reference {
	OBJECT_CLASS(Crypto, Reference);

protected:
	static void _bind_methods();

public:
	static inline Crypto *(*_create)() = nullptr;
	static inline void (*_load_default_certificates)(const String &p_path) = nullptr;
	static Crypto *create();
	// What connections trust when they are given no certificate; from the built-in bundle when the path is empty. Once a run.
	static void load_default_certificates(const String &p_path);

	// Fit for secrets.
	virtual PoolByteArray generate_random_bytes(int p_size) = 0;
	// The size is that of the modulus, in bits. Null on failure.
	virtual Ref<CryptoKey> generate_rsa(int p_size) = 0;
	// The name is a list like "CN=myserver,O=myorganisation,C=IT"; the times are 14 digits, from the year to the second.
	virtual Ref<X509Certificate> generate_self_signed_certificate(
			const Ref<CryptoKey> &p_key, const String &p_issuer_name, const String &p_not_before, const String &p_not_after) = 0;
};

class ResourceFormatLoaderCrypto : public ResourceFormatLoader {
	OBJECT_CLASS(ResourceFormatLoaderCrypto, ResourceFormatLoader);

public:
	// An object whose file can't be read or parsed comes back empty, not as null.
	Ref<Resource> load(const String &p_path, const String &p_original_path = "", Error *r_error = nullptr) override;
	void get_recognized_extensions(List<String> *p_extensions) const override;
	bool handles_type(const String &p_type) const override { return p_type == "X509Certificate" || p_type == "CryptoKey"; }
	String get_resource_type(const String &p_path) const override;
};

class ResourceFormatSaverCrypto : public ResourceFormatSaver {
	OBJECT_CLASS(ResourceFormatSaverCrypto, ResourceFormatSaver);

public:
	Error save(const String &p_path, const Ref<Resource> &p_resource, uint32_t p_flags = 0) override;
	bool recognize(const Ref<Resource> &p_resource) const override;
	void get_recognized_extensions(const Ref<Resource> &p_resource, List<String> *p_extensions) const override;
};
