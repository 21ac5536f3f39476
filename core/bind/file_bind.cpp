/*
 * Gives scripts one file at a time, held in `f`, which may be plain, encrypted or compressed. Each
 * way of opening first closes the file before it, and the new one is put into `f` only once it has
 * opened. Reads and writes pass through to `f` and, while it is null, report the mistake and
 * return an empty or zero value. Closing drops the file object but keeps its error in
 * `close_error`. `store_var` and `get_var` form a pair that shares one layout, a 32-bit length
 * followed by the encoded bytes.
 */
#include "core/bind/file_bind.h"

#include "core/files/file_access_compressed.h"
#include "core/files/file_access_encrypted.h"
#include "core/files/hvk_file_util.h"
#include "core/formats/marshalls.h"
#include "core/object/class_db.h"

// The value returned for a closed file can also be real data: `get_8` gives 0 both then and for a
// stored zero byte. Only the report tells them apart.
#define FAIL_IF_CLOSED() FAIL_IF(!f, "File must be opened before use.")
#define FAIL_IF_CLOSED_V(m_value) FAIL_IF_V(!f, m_value, "File must be opened before use.")

// Opens the underlying file first and then wraps it in the object that encrypts or decrypts. Until
// the very end both are held by local owners, so an early return frees them and leaves `f` null.
Error _File::open_encrypted(const String &p_path, ModeFlags p_mode_flags, const Vector<uint8_t> &p_key) {
	_close_for_next();
	// By now the former file is closed, so even a refused mode leaves the script without an open
	// file.
	FAIL_IF_V(p_mode_flags == WRITE_READ, ERR_UNAVAILABLE, "An encrypted file is either read or written.");
	const bool writing = p_mode_flags == WRITE;
	Error err = ERR_CANT_OPEN;
	// A wrong key must not cost the old file.
	FileAccessRef base = writing ? FileAccess::open_to_replace(p_path, &err) : FileAccess::open(p_path, p_mode_flags, &err);
	if (!base) {
		return err;
	}
	base->set_endian_swap(endian_swap);
	ScopedPtr<FileAccessEncrypted> encrypted = memnew(FileAccessEncrypted);
	// The wrapper is given a plain pointer here, while `base` still owns the file in case the key
	// or the header is refused.
	err = encrypted->open_and_parse(base.ptr(), p_key, writing ? FileAccessEncrypted::MODE_WRITE_AES256 : FileAccessEncrypted::MODE_READ);
	if (err != OK) {
		// Has to happen while `base` still holds the file: the new content is given up before the
		// owner goes, so that it doesn't take the place of the old file.
		base->abandon();
		return err;
	}
	// After success the wrapper holds the file, so `base` must let go of it. Otherwise leaving
	// this method would destroy a file that `f` still uses.
	base.release();
	f = encrypted.release();
	return OK;
}

// Differs from `open_encrypted` only in deriving the key from the password, so the same modes and
// errors apply.
Error _File::open_encrypted_with_pass(const String &p_path, ModeFlags p_mode_flags, const String &p_pass) {
	return open_encrypted(p_path, p_mode_flags, FileAccessEncrypted::get_password_key(p_pass));
}

Error _File::open_compressed(const String &p_path, ModeFlags p_mode_flags, CompressionMode p_compression_mode) {
	_close_for_next();
	// The mode comes from a script as a number, so it is checked before the cast below. 0 to
	// `COMPRESSION_GZIP` pass, anything else is reported.
	FAIL_INDEX_V(p_compression_mode, COMPRESSION_GZIP + 1, ERR_INVALID_PARAMETER);
	ScopedPtr<FileAccessCompressed> compressed = memnew(FileAccessCompressed);
	// The cast in the next statement needs both enums to number their modes alike. This checks
	// just the last one, so a mode inserted or reordered in either enum needs a look at the others
	// as well.
	static_assert(int(COMPRESSION_GZIP) == int(Compression::MODE_GZIP));
	compressed->setup_format("ZCPF", Compression::Mode(p_compression_mode));
	const Error err = compressed->_open(p_path, p_mode_flags);
	// On failure the local owner frees the object, and `f` stays null as `_close_for_next` left
	// it.
	if (err == OK) {
		f = compressed.release();
	}
	return err;
}

Error _File::open(const String &p_path, ModeFlags p_mode_flags) {
	// The same file may be opened again: what was written must be there by then.
	_close_for_next();
	Error err = ERR_CANT_OPEN;
	f = FileAccess::open(p_path, p_mode_flags, &err);
	if (f) {
		f->set_endian_swap(endian_swap);
	}
	return err;
}

// A second call finds no file and leaves `close_error` as the first one set it.
void _File::close() {
	if (f) {
		f->close();
		// Read after closing, so that a failure while the last data is written out is seen, and
		// before `reset`, which ends the object that knows it.
		const Error err = f->get_error();
		// Having read to the end is no failure, so it counts like `OK`. Both become
		// `ERR_UNCONFIGURED`, the value that stands for having no file; a real error is kept.
		close_error = err == OK || err == ERR_FILE_EOF ? ERR_UNCONFIGURED : err;
		f.reset();
	}
}

// Clears the kept error as well, so that trouble with the former file isn't taken for trouble with
// the one about to be opened.
void _File::_close_for_next() {
	close();
	close_error = ERR_UNCONFIGURED;
}

void _File::flush() {
	FAIL_IF(!f, "File must be opened before flushing.");
	f->flush();
}

String _File::get_path() const {
	FAIL_IF_CLOSED_V("");
	return f->get_path();
}

String _File::get_path_absolute() const {
	FAIL_IF_CLOSED_V("");
	return f->get_path_absolute();
}

void _File::seek(int64_t p_position) {
	FAIL_IF_CLOSED();
	f->seek(p_position);
}

void _File::seek_end(int64_t p_position) {
	FAIL_IF_CLOSED();
	f->seek_end(p_position);
}

int64_t _File::get_position() const {
	FAIL_IF_CLOSED_V(0);
	return f->get_position();
}

int64_t _File::get_len() const {
	FAIL_IF_CLOSED_V(0);
	return f->get_len();
}

bool _File::eof_reached() const {
	FAIL_IF_CLOSED_V(false);
	return f->eof_reached();
}

uint8_t _File::get_8() const {
	FAIL_IF_CLOSED_V(0);
	return f->get_8();
}

uint16_t _File::get_16() const {
	FAIL_IF_CLOSED_V(0);
	return f->get_16();
}

uint32_t _File::get_32() const {
	FAIL_IF_CLOSED_V(0);
	return f->get_32();
}

uint64_t _File::get_64() const {
	FAIL_IF_CLOSED_V(0);
	return f->get_64();
}

float _File::get_float() const {
	FAIL_IF_CLOSED_V(0);
	return f->get_float();
}

double _File::get_double() const {
	FAIL_IF_CLOSED_V(0);
	return f->get_double();
}

real_t _File::get_real() const {
	FAIL_IF_CLOSED_V(0);
	return f->get_real();
}

// Returns at most `p_length` bytes. A shorter array means that the file ended early, so callers
// that need an exact count compare the size, as `get_var` does.
PoolByteArray _File::get_buffer(int64_t p_length) const {
	PoolByteArray data;
	FAIL_IF_CLOSED_V(data);
	FAIL_IF_V(p_length < 0, data, "Length of buffer cannot be smaller than 0.");
	if (p_length == 0) {
		return data;
	}
	// Array sizes are `int`. A length of 3000000000 is above `INT32_MAX` and would not survive the
	// cast, so it is treated as lack of memory before any resize is tried.
	const Error err = p_length > INT32_MAX ? ERR_OUT_OF_MEMORY : data.resize(int(p_length));
	FAIL_IF_V(err != OK, data, "Can't resize data to " + itos(p_length) + " elements.");
	PoolByteArray::Write w = data.write();
	const int len = f->get_buffer(w.ptr(), int(p_length));
	// Write access is given up before the array may be shortened below, as a resize can move or
	// free the memory it points to.
	w.release();
	FAIL_IF_V(len < 0, PoolByteArray());
	// With 100 bytes asked for and 40 left, the array is cut to 40, so the unfilled rest isn't
	// passed off as data.
	if (len < p_length) {
		data.resize(len);
	}
	return data;
}

String _File::get_line() const {
	FAIL_IF_CLOSED_V(String());
	return f->get_line();
}

Vector<String> _File::get_csv_line(const String &p_delim) const {
	FAIL_IF_CLOSED_V(Vector<String>());
	return f->get_csv_line(p_delim);
}

// Reads the whole file from its start, wherever the position was, and puts the position back
// afterwards. Line ends come out as "\n", since the lines are joined anew.
String _File::get_as_text() const {
	FAIL_IF_CLOSED_V(String());
	const uint64_t position = f->get_position();
	f->seek(0);
	String text;
	String line = f->get_line();
	// A file that can only be written never reaches its end.
	for (uint64_t read = 0; !f->eof_reached() && f->get_position() > read; line = f->get_line()) {
		// Remembers where the current line ended. The loop goes on only if the next line moves
		// beyond that point.
		read = f->get_position();
		text += line + "\n";
	}
	// The loop reads one line ahead, so the line that met the end is added here without a line
	// break. For "a\nb" the loop adds "a\n" and this adds "b"; for "a\nb\n" this adds an empty
	// line, so the final break is neither lost nor doubled.
	text += line;
	f->seek(position);
	return text;
}

// Applies to the open file at once, and is remembered for files that `open` opens later.
void _File::set_endian_swap(bool p_enable) {
	endian_swap = p_enable;
	if (f) {
		f->set_endian_swap(p_enable);
	}
}

// Reads what `store_var` wrote. On failure it returns nil and doesn't put the position back, so
// the next read starts after the bytes already taken.
Variant _File::get_var(bool p_allow_objects) const {
	FAIL_IF_CLOSED_V(Variant());
	const uint32_t len = f->get_32();
	// A damaged length must not ask for more memory than the file can fill; one byte more shows that it ends early.
	const uint64_t left = f->get_len() - MIN(f->get_position(), f->get_len());
	// If the length says 1000 and 10 bytes are left, 11 are asked for and 10 arrive. The size then
	// differs from 1000, and the check below returns nil.
	const PoolByteArray buff = get_buffer(MIN<uint64_t>(len, left + 1));
	FAIL_IF_V((uint32_t)buff.size() != len, Variant());
	Variant value;
	const Error err = decode_variant(value, buff.read().ptr(), buff.size(), nullptr, p_allow_objects);
	FAIL_IF_V(err != OK, Variant(), "Error when trying to decode Variant.");
	return value;
}

void _File::store_8(uint8_t p_value) {
	FAIL_IF_CLOSED();
	f->store_8(p_value);
}

void _File::store_16(uint16_t p_value) {
	FAIL_IF_CLOSED();
	f->store_16(p_value);
}

void _File::store_32(uint32_t p_value) {
	FAIL_IF_CLOSED();
	f->store_32(p_value);
}

void _File::store_64(uint64_t p_value) {
	FAIL_IF_CLOSED();
	f->store_64(p_value);
}

void _File::store_float(float p_value) {
	FAIL_IF_CLOSED();
	f->store_float(p_value);
}

void _File::store_double(double p_value) {
	FAIL_IF_CLOSED();
	f->store_double(p_value);
}

void _File::store_real(real_t p_value) {
	FAIL_IF_CLOSED();
	f->store_real(p_value);
}

void _File::store_buffer(const PoolByteArray &p_buffer) {
	FAIL_IF_CLOSED();
	// An empty array writes nothing, and no pointer into it is needed.
	if (p_buffer.size() > 0) {
		f->store_buffer(p_buffer.read().ptr(), p_buffer.size());
	}
}

void _File::store_line(const String &p_line) {
	FAIL_IF_CLOSED();
	f->store_line(p_line);
}

void _File::store_csv_line(const Vector<String> &p_values, const String &p_delim) {
	FAIL_IF_CLOSED();
	f->store_csv_line(p_values, p_delim);
}

void _File::store_string(const String &p_string) {
	FAIL_IF_CLOSED();
	f->store_string(p_string);
}

void _File::store_var(const Variant &p_value, bool p_full_objects) {
	FAIL_IF_CLOSED();
	Vector<uint8_t> bytes;
	// The value is encoded in memory first, so one that can't be encoded leaves the file
	// untouched, without even a length.
	const Error err = encode_variant(p_value, bytes, p_full_objects);
	FAIL_IF(err != OK, "Error when trying to encode Variant.");
	// The length goes first, because `get_var` must know how much to read. A value that encodes to
	// 8 bytes takes up 12. The length follows the endian setting of the file, so reader and writer
	// must agree on it.
	f->store_32(bytes.size());
	f->store_buffer(bytes.ptr(), bytes.size());
}

void _File::store_pascal_string(const String &p_string) {
	FAIL_IF_CLOSED();
	f->store_pascal_string(p_string);
}

String _File::get_pascal_string() {
	FAIL_IF_CLOSED_V("");
	return f->get_pascal_string();
}

// Works on paths alone and neither needs nor touches the open file.
Error _File::unzip_file(const String &p_local_file_path, const String &p_save_dir_path, bool p_delete_zip_file) {
	return HvkFileUtil::unzip_file(p_local_file_path, p_save_dir_path, p_delete_zip_file);
}

// The strings are the script name and then the argument names; values after the method pointer are
// defaults for the last arguments.
void _File::_bind_methods() {
	ClassDB::bind_method({ "open_encrypted", "path", "mode_flags", "key" }, &_File::open_encrypted);
	ClassDB::bind_method({ "open_encrypted_with_pass", "path", "mode_flags", "pass" }, &_File::open_encrypted_with_pass);
	// A script that gives no compression mode gets mode 0.
	ClassDB::bind_method({ "open_compressed", "path", "mode_flags", "compression_mode" }, &_File::open_compressed, 0);
	ClassDB::bind_method({ "open", "path", "flags" }, &_File::open);
	ClassDB::bind_method({ "flush" }, &_File::flush);
	ClassDB::bind_method({ "close" }, &_File::close);
	ClassDB::bind_method({ "get_path" }, &_File::get_path);
	ClassDB::bind_method({ "get_path_absolute" }, &_File::get_path_absolute);
	ClassDB::bind_method({ "is_open" }, &_File::is_open);
	ClassDB::bind_method({ "seek", "position" }, &_File::seek);
	// Without an argument this asks for an offset of 0 from the end.
	ClassDB::bind_method({ "seek_end", "position" }, &_File::seek_end, 0);
	ClassDB::bind_method({ "get_position" }, &_File::get_position);
	ClassDB::bind_method({ "get_len" }, &_File::get_len);
	ClassDB::bind_method({ "eof_reached" }, &_File::eof_reached);
	ClassDB::bind_method({ "get_8" }, &_File::get_8);
	ClassDB::bind_method({ "get_16" }, &_File::get_16);
	ClassDB::bind_method({ "get_32" }, &_File::get_32);
	ClassDB::bind_method({ "get_64" }, &_File::get_64);
	ClassDB::bind_method({ "get_float" }, &_File::get_float);
	ClassDB::bind_method({ "get_double" }, &_File::get_double);
	ClassDB::bind_method({ "get_real" }, &_File::get_real);
	ClassDB::bind_method({ "get_buffer", "len" }, &_File::get_buffer);
	ClassDB::bind_method({ "get_line" }, &_File::get_line);
	ClassDB::bind_method({ "get_csv_line", "delim" }, &_File::get_csv_line, ",");
	ClassDB::bind_method({ "get_as_text" }, &_File::get_as_text);
	ClassDB::bind_method({ "get_md5", "path" }, &_File::get_md5);
	ClassDB::bind_method({ "get_sha256", "path" }, &_File::get_sha256);
	ClassDB::bind_method({ "get_endian_swap" }, &_File::get_endian_swap);
	ClassDB::bind_method({ "set_endian_swap", "enable" }, &_File::set_endian_swap);
	ClassDB::bind_method({ "get_error" }, &_File::get_error);
	// Objects are left out by default here and in `store_var` below; a script that wants them has
	// to say so on both sides.
	ClassDB::bind_method({ "get_var", "allow_objects" }, &_File::get_var, false);
	ClassDB::bind_method({ "store_8", "value" }, &_File::store_8);
	ClassDB::bind_method({ "store_16", "value" }, &_File::store_16);
	ClassDB::bind_method({ "store_32", "value" }, &_File::store_32);
	ClassDB::bind_method({ "store_64", "value" }, &_File::store_64);
	ClassDB::bind_method({ "store_float", "value" }, &_File::store_float);
	ClassDB::bind_method({ "store_double", "value" }, &_File::store_double);
	ClassDB::bind_method({ "store_real", "value" }, &_File::store_real);
	ClassDB::bind_method({ "store_buffer", "buffer" }, &_File::store_buffer);
	ClassDB::bind_method({ "store_line", "line" }, &_File::store_line);
	ClassDB::bind_method({ "store_csv_line", "values", "delim" }, &_File::store_csv_line, ",");
	ClassDB::bind_method({ "store_string", "string" }, &_File::store_string);
	ClassDB::bind_method({ "store_var", "value", "full_objects" }, &_File::store_var, false);
	ClassDB::bind_method({ "store_pascal_string", "string" }, &_File::store_pascal_string);
	ClassDB::bind_method({ "get_pascal_string" }, &_File::get_pascal_string);
	ClassDB::bind_method({ "file_exists", "path" }, &_File::file_exists);
	ClassDB::bind_method({ "get_modified_time", "file" }, &_File::get_modified_time);
	// `p_delete_zip_file` is true unless the script says otherwise, so a script that wants to keep
	// its archive must pass false.
	ClassDB::bind_method({ "unzip_file", "local_file_path", "save_dir_path", "delete_zip_file" }, &_File::unzip_file, "", true);

	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "endian_swap"), "set_endian_swap", "get_endian_swap");

	BIND_ENUM_CONSTANT(READ);
	BIND_ENUM_CONSTANT(WRITE);
	BIND_ENUM_CONSTANT(READ_WRITE);
	BIND_ENUM_CONSTANT(WRITE_READ);
	// Scripts hand these numbers back to `open_compressed`. Its range check ends at
	// `COMPRESSION_GZIP`, so a mode added after that one is refused until the check is widened.
	BIND_ENUM_CONSTANT(COMPRESSION_FASTLZ);
	BIND_ENUM_CONSTANT(COMPRESSION_DEFLATE);
	BIND_ENUM_CONSTANT(COMPRESSION_ZSTD);
	BIND_ENUM_CONSTANT(COMPRESSION_GZIP);
}
