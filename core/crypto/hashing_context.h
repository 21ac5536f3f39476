// The digest of data that comes in pieces, for scripts: `start`, any number of `update`, `finish`; then it may start again.
#pragma once

#include "core/object/reference.h"

class HashingContext : public Reference {
	OBJECT_CLASS(HashingContext, Reference);

public:
	enum HashType : int {
		HASH_MD5,
		HASH_SHA1,
		HASH_SHA256,
	};

private:
	struct Digest;
	template <typename C, int LENGTH>
	struct DigestOf;

	// Null while none is under way.
	Digest *ctx = nullptr;

	void _release();

protected:
	static void _bind_methods();

public:
	~HashingContext() override { _release(); }

	Error start(HashType p_type);
	Error update(const PoolByteArray &p_chunk);
	// The digest's bytes, empty on failure.
	PoolByteArray finish();
};
