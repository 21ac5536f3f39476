/*
 * Computes one digest at a time behind a virtual interface, so the algorithm matters only in
 * `start`. The pointer `ctx` is the whole state: `start` needs it null, `update` and `finish` need
 * it set, and `finish` clears it again.
 */
#include "core/crypto/hashing_context.h"

#include "core/crypto/crypto_core.h"
#include "core/object/class_db.h"

// The destructor is virtual because `_release` deletes through this base.
struct HashingContext::Digest {
	virtual ~Digest() = default;
	virtual Error start() = 0;
	virtual Error update(const PoolByteArray &p_chunk) = 0;
	virtual Error finish(PoolByteArray &r_digest) = 0;
};

// `LENGTH` must be the digest's true size: `finish` writes that many bytes into the array without
// being told its length.
template <typename C, int LENGTH>
struct HashingContext::DigestOf : Digest {
	C context;

	Error start() override { return context.start(); }
	Error update(const PoolByteArray &p_chunk) override { return context.update(p_chunk.read().ptr(), p_chunk.size()); }
	Error finish(PoolByteArray &r_digest) override {
		const Error err = r_digest.resize(LENGTH);
		return err == OK ? context.finish(r_digest.write().ptr()) : err;
	}
};

void HashingContext::_release() {
	if (ctx) {
		memdelete(ctx);
		ctx = nullptr;
	}
}

Error HashingContext::start(HashType p_type) {
	using MD5 = DigestOf<CryptoCore::MD5Context, 16>;
	using SHA1 = DigestOf<CryptoCore::SHA1Context, 20>;
	using SHA256 = DigestOf<CryptoCore::SHA256Context, 32>;

	FAIL_IF_V(ctx != 0, ERR_ALREADY_IN_USE);
	switch (p_type) {
		case HASH_MD5: ctx = memnew(MD5); break;
		case HASH_SHA1: ctx = memnew(SHA1); break;
		case HASH_SHA256: ctx = memnew(SHA256); break;
	}
	// A number outside the enum matches no case and ends up here.
	FAIL_IF_V(ctx == 0, ERR_UNAVAILABLE);
	return ctx->start();
}

Error HashingContext::update(const PoolByteArray &p_chunk) {
	FAIL_IF_V(ctx == 0, ERR_UNCONFIGURED);
	const int len = p_chunk.size();
	// An empty chunk is refused, but the digest goes on. For the digest of no data, call `finish`
	// right after `start`.
	FAIL_IF_V(len == 0, FAILED);
	return ctx->update(p_chunk);
}

PoolByteArray HashingContext::finish() {
	FAIL_IF_V(ctx == 0, PoolByteArray());
	PoolByteArray digest;
	const Error err = ctx->finish(digest);
	// Before the error check, so that a failed digest doesn't block the next `start`.
	_release();
	FAIL_IF_V(err != OK, PoolByteArray());
	return digest;
}

void HashingContext::_bind_methods() {
	ClassDB::bind_method({ "start", "type" }, &HashingContext::start);
	ClassDB::bind_method({ "update", "chunk" }, &HashingContext::update);
	ClassDB::bind_method({ "finish" }, &HashingContext::finish);

	BIND_ENUM_CONSTANT(HASH_MD5);
	BIND_ENUM_CONSTANT(HASH_SHA1);
	BIND_ENUM_CONSTANT(HASH_SHA256);
}
