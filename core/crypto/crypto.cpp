/*
 * Sends the creation of crypto objects through function pointers that are null until something
 * installs them, and lets keys and certificates pass through the resource system. Loading goes
 * from the file's extension to a type name, from that to the class's `create`, and then to the
 * object's own `load`; saving goes by the object's class instead. Loader and saver have to agree
 * on the extensions, or a saved file would come back as another type or not at all.
 */
#include "core/crypto/crypto.h"

#include "core/object/class_db.h"

void CryptoKey::_bind_methods() {
	ClassDB::bind_method({ "save", "path" }, &CryptoKey::save);
	ClassDB::bind_method({ "load", "path" }, &CryptoKey::load);
}

void X509Certificate::_bind_methods() {
	ClassDB::bind_method({ "save", "path" }, &X509Certificate::save);
	ClassDB::bind_method({ "load", "path" }, &X509Certificate::load);
}

Crypto *Crypto::create() {
	if (_create) {
		return _create();
	}
	// The `create` of the key and certificate classes gives null silently; this one also prints
	// why.
	FAIL_NOW_V(nullptr, "Crypto is not available when the mbedtls module is disabled.");
}

void Crypto::load_default_certificates(const String &p_path) {
	if (_load_default_certificates) {
		_load_default_certificates(p_path);
	}
}

void Crypto::_bind_methods() {
	ClassDB::bind_method({ "generate_random_bytes", "size" }, &Crypto::generate_random_bytes);
	ClassDB::bind_method({ "generate_rsa", "size" }, &Crypto::generate_rsa);
	// The three defaults belong to the last three arguments, so a script has to pass only the key.
	ClassDB::bind_method({ "generate_self_signed_certificate", "key", "issuer_name", "not_before", "not_after" },
			&Crypto::generate_self_signed_certificate, "CN=myserver,O=myorganisation,C=IT", "20140101000000", "20340101000000");
}

Ref<Resource> ResourceFormatLoaderCrypto::load(const String &p_path, const String &p_original_path, Error *r_error) {
	const auto load_into = [&](auto *p_object) {
		// The reference is taken before `load` runs, so the object has an owner whatever the
		// result.
		const Ref<Resource> resource = p_object;
		if (p_object) {
			const Error err = p_object->load(p_path);
			if (r_error) {
				*r_error = err;
			}
		}
		return resource;
	};
	const String type = get_resource_type(p_path);
	// Only the extension counts: a certificate in a file named "a.key" is parsed as a key.
	if (type == "X509Certificate") {
		return load_into(X509Certificate::create());
	}
	return type == "CryptoKey" ? load_into(CryptoKey::create()) : nullptr;
}

void ResourceFormatLoaderCrypto::get_recognized_extensions(List<String> *p_extensions) const {
	p_extensions->push_back("crt");
	p_extensions->push_back("key");
}

String ResourceFormatLoaderCrypto::get_resource_type(const String &p_path) const {
	// Lower case first, so "CA.CRT" is a certificate too.
	const String extension = p_path.get_extension().to_lower();
	return extension == "crt" ? "X509Certificate" : extension == "key" ? "CryptoKey" : "";
}

Error ResourceFormatSaverCrypto::save(const String &p_path, const Ref<Resource> &p_resource, uint32_t p_flags) {
	Error err;
	if (X509Certificate *certificate = Object::cast_to<X509Certificate>(p_resource.ptr())) {
		err = certificate->save(p_path);
	} else if (CryptoKey *key = Object::cast_to<CryptoKey>(p_resource.ptr())) {
		err = key->save(p_path);
	} else {
		FAIL_NOW_V(ERR_INVALID_PARAMETER);
	}
	FAIL_IF_V(err != OK, err, "Cannot save Crypto resource to file '" + p_path + "'.");
	return OK;
}

bool ResourceFormatSaverCrypto::recognize(const Ref<Resource> &p_resource) const {
	return Object::cast_to<X509Certificate>(p_resource.ptr()) || Object::cast_to<CryptoKey>(p_resource.ptr());
}

void ResourceFormatSaverCrypto::get_recognized_extensions(const Ref<Resource> &p_resource, List<String> *p_extensions) const {
	if (Object::cast_to<X509Certificate>(p_resource.ptr())) {
		p_extensions->push_back("crt");
	}
	if (Object::cast_to<CryptoKey>(p_resource.ptr())) {
		p_extensions->push_back("key");
	}
}
