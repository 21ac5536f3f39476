/*
 * One buffer holds the plain content while the file is open. For reading, opening decrypts the
 * other file into it and checks the digest, and later reads only copy from it. For writing, stores
 * fill it and closing turns it into cipher blocks, so nothing reaches the other file before then.
 * A failed store or encryption is kept in `close_error`, and closing then abandons the other file.
 */
#include "core/files/file_access_encrypted.h"

#include "core/crypto/crypto_core.h"

static constexpr int BLOCK_SIZE = 16;
static constexpr int DIGEST_SIZE = 16;

Vector<uint8_t> FileAccessEncrypted::get_password_key(const String &p_password) {
	// The digits of the digest, not its bytes.
	const String cs = p_password.md5_text();
	// The digest has 32 hexadecimal digits, one byte each, which makes the KEY_SIZE that
	// `open_and_parse` demands.
	Vector<uint8_t> key;
	for (int i = 0; i < cs.length(); ++i) {
		key.push_back(uint8_t(cs[i]));
	}
	return key;
}

FileAccess *FileAccessEncrypted::open_encrypted(const String &p_path, const Vector<uint8_t> &p_key, Mode p_mode, Error *r_error) {
	FileAccess *base = p_mode == MODE_READ ? open(p_path, READ, r_error) : open_to_replace(p_path, r_error);
	if (!base) {
		return nullptr;
	}
	FileAccessEncrypted *encrypted = memnew(FileAccessEncrypted);
	*r_error = encrypted->open_and_parse(base, p_key, p_mode);
	// `encrypted` hasn't taken `base` over, so both are deleted here; its destructor finds no file
	// and does nothing.
	if (*r_error != OK) {
		base->abandon();
		memdelete(base);
		memdelete(encrypted);
		return nullptr;
	}
	return encrypted;
}

Error FileAccessEncrypted::open_and_parse(FileAccess *p_base, const Vector<uint8_t> &p_key, Mode p_mode) {
	FAIL_IF_V(file != nullptr, ERR_ALREADY_IN_USE,
			"Can't open file while another file from path '" + file->get_path_absolute() + "' is open.");
	FAIL_IF_V(p_key.size() != KEY_SIZE, ERR_INVALID_PARAMETER);
	position = 0;
	past_end = false;
	close_error = OK;
	cipher_key = p_key;
	writing = p_mode == MODE_WRITE_AES256;
	data.clear();
	if (!writing) {
		const Error err = _decrypt(p_base);
		if (err != OK) {
			data.clear();
			return err;
		}
	}
	// Set last: until here the caller owns `p_base`, and a failed decryption leaves this closed.
	file = p_base;
	return OK;
}

Error FileAccessEncrypted::_decrypt(FileAccess *p_base) {
	const uint32_t magic = p_base->get_32();
	FAIL_IF_V(magic != MAGIC, ERR_FILE_UNRECOGNIZED);
	const uint32_t mode = p_base->get_32();
	FAIL_INDEX_V(mode, MODE_MAX, ERR_FILE_CORRUPT);
	FAIL_IF_V(mode == 0, ERR_FILE_CORRUPT);

	uint8_t digest[DIGEST_SIZE] = {};
	p_base->get_buffer(digest, DIGEST_SIZE);
	const uint64_t length = p_base->get_64();
	const uint64_t base = p_base->get_position();
	// The first test keeps `get_len() - base` from wrapping, which would let a damaged length pass
	// the second.
	FAIL_IF_V(base > p_base->get_len() || length > p_base->get_len() - base, ERR_FILE_CORRUPT);
	FAIL_IF_V(length > INT32_MAX - BLOCK_SIZE, ERR_OUT_OF_MEMORY);

	// Rounds up to whole blocks: a length of 20 gives 35 / 16 * 16 = 32, and 0 stays 0.
	const int ds = int(length + BLOCK_SIZE - 1) / BLOCK_SIZE * BLOCK_SIZE;
	FAIL_IF_V(data.resize(ds) != OK, ERR_OUT_OF_MEMORY);
	uint8_t *bytes = data.ptrw();
	const int blen = ds ? p_base->get_buffer(bytes, ds) : 0;
	FAIL_IF_V(blen != ds, ERR_FILE_CORRUPT);

	CryptoCore::AESContext cipher;
	cipher.set_decryption_key(cipher_key.ptr(), KEY_SIZE * 8);
	for (int i = 0; i < ds; i += BLOCK_SIZE) {
		cipher.decrypt_block(bytes + i, bytes + i);
	}
	// The digest was made of the content without its padding, so that is cut off before comparing.
	data.resize(int(length));

	uint8_t hash[DIGEST_SIZE];
	FAIL_IF_V(CryptoCore::md5(data.ptr(), data.size(), hash) != OK, ERR_BUG);
	FAIL_IF_V(memcmp(hash, digest, DIGEST_SIZE) != 0, ERR_FILE_CORRUPT,
			"The MD5 sum of the decrypted file does not match the expected value. It could be that the file is corrupt, or that the "
			"provided decryption key is invalid.");
	return OK;
}

Error FileAccessEncrypted::_encrypt() {
	const int length = data.size();
	uint8_t hash[DIGEST_SIZE];
	FAIL_IF_V(CryptoCore::md5(data.ptr(), length, hash) != OK, ERR_BUG);

	// In 64 bits, because rounding up can leave the range of int: 2147483647 bytes would need
	// 2147483648.
	const int64_t padded = (int64_t(length) + BLOCK_SIZE - 1) / BLOCK_SIZE * BLOCK_SIZE;
	FAIL_IF_V(padded > INT32_MAX || data.resize(int(padded)) != OK, ERR_OUT_OF_MEMORY);
	uint8_t *bytes = data.ptrw();
	if (padded > length) {
		memset(bytes + length, 0, padded - length);
	}
	CryptoCore::AESContext cipher;
	cipher.set_encryption_key(cipher_key.ptr(), KEY_SIZE * 8);
	for (int64_t i = 0; i < padded; i += BLOCK_SIZE) {
		cipher.encrypt_block(bytes + i, bytes + i);
	}

	file->store_32(MAGIC);
	file->store_32(MODE_WRITE_AES256);
	file->store_buffer(hash, DIGEST_SIZE);
	file->store_64(length);
	if (padded > 0) {
		file->store_buffer(bytes, int(padded));
	}
	return OK;
}

void FileAccessEncrypted::close() {
	if (!file) {
		return;
	}
	if (writing) {
		if (close_error == OK) {
			close_error = _encrypt();
		}
		if (close_error == OK) {
			// Closing can fail too, so its result is fetched before the object is deleted;
			// `get_error` still gives it afterwards.
			file->close();
			close_error = file->get_error();
		} else {
			file->abandon();
		}
	}
	memdelete(std::exchange(file, nullptr));
	data.clear();
	position = 0;
}

void FileAccessEncrypted::abandon() {
	if (file) {
		file->abandon();
		memdelete(std::exchange(file, nullptr));
		data.clear();
		position = 0;
	}
}

Error FileAccessEncrypted::_set_unix_permissions(const String &p_path, uint32_t p_permissions) {
	PRINT_ERROR("Setting UNIX permissions on encrypted files is not implemented yet.");
	return ERR_UNAVAILABLE;
}

void FileAccessEncrypted::seek(uint64_t p_position) {
	// Stops at the end, so a later write leaves no gap: 100 in a content of 40 bytes becomes 40.
	// `get_buffer` relies on the position not exceeding the size.
	position = int(MIN<uint64_t>(p_position, data.size()));
	past_end = false;
}

uint8_t FileAccessEncrypted::get_8() const {
	uint8_t byte = 0;
	get_buffer(&byte, 1);
	return byte;
}

int FileAccessEncrypted::get_buffer(uint8_t *p_dst, int p_length) const {
	FAIL_IF_V(!p_dst && p_length > 0, -1);
	FAIL_IF_V(p_length < 0, -1);
	FAIL_IF_V(writing, -1, "File has not been opened in read mode.");
	// With 10 bytes left, a request for 16 copies 10 and sets `past_end` until the next seek; a
	// request for 10 doesn't set it.
	const int count = MIN(p_length, data.size() - position);
	if (count > 0) {
		memcpy(p_dst, data.ptr() + position, count);
		position += count;
	}
	past_end = past_end || count < p_length;
	return count;
}

void FileAccessEncrypted::store_buffer(const uint8_t *p_src, int p_length) {
	FAIL_IF(!writing, "File has not been opened in write mode.");
	FAIL_IF(p_length < 0 || (!p_src && p_length > 0));
	const int64_t end = int64_t(position) + p_length;
	// Grows only past the end: 8 bytes written at 10 of 40 end at 18, and the size stays 40.
	if (end > INT32_MAX || (end > data.size() && data.resize(int(end)) != OK)) {
		close_error = ERR_OUT_OF_MEMORY;
		FAIL_NOW("Out of memory.");
	}
	if (p_length > 0) {
		memcpy(data.ptrw() + position, p_src, p_length);
		position = int(end);
	}
}
