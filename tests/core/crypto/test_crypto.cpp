/*
 * Checks the crypto classes in a program without their implementation: what instancing gives and
 * reports, and how the resource loader and saver judge a file.
 */
#include "core/crypto/crypto.h"
#include "core/object/class_db.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

// The objects come from a module, which this program has not.
TEST(Crypto, WithoutItsModule) {
	const Silence silence;
	Reports reports;
	for (const char *name : { "CryptoKey", "X509Certificate", "StreamPeerSSL", "PacketPeerDTLS", "DTLSServer" }) {
		EXPECT_EQ(ClassDB::instance(name), nullptr) << name;
	}
	Crypto::load_default_certificates("");
	// Covers the loop as well: those names give null without a word, whereas Crypto below says
	// why.
	EXPECT_EQ(reports.take(), "");
	EXPECT_EQ(ClassDB::instance("Crypto"), nullptr);
	EXPECT_TRUE(reports.has("Crypto is not available when the mbedtls module is disabled."));
}

TEST(Crypto, KnowsFilesByTheirExtensions) {
	Ref<ResourceFormatLoaderCrypto> loader;
	loader.instance();
	const struct {
		const char *path;
		const char *type;
	} cases[] = {
		{ "res://a.crt", "X509Certificate" },
		{ "res://a.b.KEY", "CryptoKey" },
		{ "res://a.key/b", "" },
		{ "res://a.pem", "" },
	};
	// Case doesn't matter, and a dot in a folder's name begins no extension.
	for (const auto &c : cases) {
		EXPECT_EQ(loader->get_resource_type(c.path), c.type) << c.path;
	}
	const Silence silence;
	Ref<ResourceFormatSaverCrypto> saver;
	saver.instance();
	// The extension fits, but a plain Resource is neither key nor certificate.
	EXPECT_EQ(saver->save("a.key", memnew(Resource)), ERR_INVALID_PARAMETER);
}
