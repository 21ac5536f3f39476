/*
 * Runs HashingContext through its cycle of start, update and finish for three digests, and through
 * calls made out of turn. The expected texts are the well-known digests of empty input and of
 * "abc".
 */
#include "core/crypto/hashing_context.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

// The temporary from read() lives to the end of the whole expression, so the pointer stays valid
// during the encoding.
static String get_hex(const PoolByteArray &p_bytes) { return String::hex_encode_buffer(p_bytes.read().ptr(), p_bytes.size()); }

// One object serves all cases in turn: nothing of one digest may reach the next.
TEST(HashingContext, DigestsPieces) {
	const struct {
		HashingContext::HashType type;
		const char *of_nothing;
		const char *of_abc;
	} cases[] = {
		{ HashingContext::HASH_MD5, "d41d8cd98f00b204e9800998ecf8427e", "900150983cd24fb0d6963f7d28e17f72" },
		{ HashingContext::HASH_SHA1, "da39a3ee5e6b4b0d3255bfef95601890afd80709", "a9993e364706816aba3e25717850c26c9cd0d89d" },
		{ HashingContext::HASH_SHA256, "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855",
				"ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad" },
	};
	const Silence silence;
	Reports reports;
	Ref<HashingContext> context;
	context.instance();
	for (const auto &c : cases) {
		EXPECT_EQ(context->start(c.type), OK);
		EXPECT_EQ(get_hex(context->finish()), c.of_nothing);

		EXPECT_EQ(context->start(c.type), OK);
		// "abc" goes in as "ab" and "c", so state has to carry over between updates.
		EXPECT_EQ(context->update({ 'a', 'b' }), OK);
		EXPECT_TRUE(reports.empty());
		// Refused calls leave the digest as it is.
		EXPECT_EQ(context->start(HashingContext::HASH_MD5), ERR_ALREADY_IN_USE);
		EXPECT_EQ(context->update({}), FAILED);
		reports.take();
		EXPECT_EQ(context->update({ 'c' }), OK);
		EXPECT_EQ(get_hex(context->finish()), c.of_abc);
	}
	// By name the type arrives as a bare number, here one without an algorithm. No digest is
	// begun, so the next calls find none.
	EXPECT_EQ(int(context->call("start", 3)), ERR_UNAVAILABLE);
	EXPECT_EQ(context->update({ 'a' }), ERR_UNCONFIGURED);
	EXPECT_TRUE(context->finish().empty());
	// Freed while a digest is under way.
	EXPECT_EQ(context->start(HashingContext::HASH_SHA256), OK);
}
