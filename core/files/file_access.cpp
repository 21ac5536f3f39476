#include "core/files/file_access.h"

#include "core/crypto/crypto_core.h"
#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "core/files/file_access_pack.h"

#include <bit>

FileAccess::CreateFunc FileAccess::create_func[ACCESS_MAX];
bool FileAccess::use_save_and_swap = false;
void (*FileAccess::close_fail_notify)(const String &p_path) = nullptr;

static const char *const ROOT_STRINGS[FileAccess::ACCESS_MAX] = { "res://", "user://", "" };

FileAccess::AccessKind FileAccess::get_access_kind(const String &p_path) {
	return p_path.begins_with("res://") ? ACCESS_RESOURCES : p_path.begins_with("user://") ? ACCESS_USERDATA : ACCESS_FILESYSTEM;
}

const char *FileAccess::get_root_string(AccessKind p_kind) { return ROOT_STRINGS[p_kind]; }

String FileAccess::get_root_path(AccessKind p_kind) {
	switch (p_kind) {
		case ACCESS_RESOURCES: return ProjectSettings::get_singleton() ? ProjectSettings::get_singleton()->get_project_dir() : String();
		case ACCESS_USERDATA: return OS::get_singleton()->get_user_data_dir();
		default: return String();
	}
}

String FileAccess::globalize_path(const String &p_path) {
	const AccessKind kind = get_access_kind(p_path);
	if (kind == ACCESS_FILESYSTEM) {
		return p_path;
	}
	const String root = get_root_path(kind);
	const String rest = p_path.right(strlen(ROOT_STRINGS[kind]));
	return root.empty() ? rest : root + "/" + rest;
}

String FileAccess::to_os_path(const String &p_path) const {
	const String path = p_path.replace("\\", "/");
	return access_kind == get_access_kind(path) ? globalize_path(path) : path;
}

void FileAccess::notify_close_failure(const String &p_path) {
	if (close_fail_notify) {
		close_fail_notify(p_path);
	}
}

FileAccess *FileAccess::create(AccessKind p_kind) {
	FAIL_INDEX_V(p_kind, ACCESS_MAX, nullptr);
	FileAccess *file = create_func[p_kind]();
	file->set_access_kind(p_kind);
	return file;
}

FileAccess *FileAccess::create_for_path(const String &p_path) { return create(get_access_kind(p_path)); }

static FileAccess *_open_created(FileAccess *p_file, const String &p_path, int p_mode_flags, Error *r_error) {
	FileAccessRef file = p_file;
	const Error err = file->_open(p_path, p_mode_flags);
	if (r_error) {
		*r_error = err;
	}
	return err == OK ? file.release() : nullptr;
}

FileAccess *FileAccess::open(const String &p_path, int p_mode_flags, Error *r_error) {
	if (!(p_mode_flags & WRITE) && PackedData::get_singleton()) {
		if (FileAccess *file = PackedData::get_singleton()->try_open_path(p_path)) {
			if (r_error) {
				*r_error = OK;
			}
			return file;
		}
	}
	return open_unpacked(p_path, p_mode_flags, r_error);
}

FileAccess *FileAccess::open_unpacked(const String &p_path, int p_mode_flags, Error *r_error) {
	return _open_created(create_for_path(p_path), p_path, p_mode_flags, r_error);
}

FileAccess *FileAccess::open_to_replace(const String &p_path, Error *r_error, bool p_is_secret) {
	FileAccess *file = create_for_path(p_path);
	file->save_and_swap = true;
	file->is_secret = p_is_secret;
	return _open_created(file, p_path, WRITE, r_error);
}

FileAccess *FileAccess::open_for_download(const String &p_path, Error *r_error) {
	FileAccess *file = open_to_replace(p_path, r_error);
	if (file) {
		file->is_download = true;
	}
	return file;
}

bool FileAccess::exists(const String &p_path) { return bool(FileAccessRef(open(p_path, READ))); }

static bool _is_packed(const String &p_path) {
	const PackedData *packed_data = PackedData::get_singleton();
	return packed_data && (packed_data->has_path(p_path) || packed_data->has_directory(p_path));
}

uint64_t FileAccess::get_modified_time(const String &p_path) {
	if (_is_packed(p_path)) {
		return 0;
	}
	FileAccessRef file = create_for_path(p_path);
	FAIL_IF_V(!file, 0, "Cannot create FileAccess for path '" + p_path + "'.");
	return file->_get_modified_time(p_path);
}

Error FileAccess::set_unix_permissions(const String &p_path, uint32_t p_permissions) {
	if (_is_packed(p_path)) {
		return ERR_UNAVAILABLE;
	}
	FileAccessRef file = create_for_path(p_path);
	FAIL_IF_V(!file, ERR_CANT_CREATE, "Cannot create FileAccess for path '" + p_path + "'.");
	return file->_set_unix_permissions(p_path, p_permissions);
}

Vector<uint8_t> FileAccess::get_file_as_array(const String &p_path, Error *r_error) {
	FileAccessRef file = open(p_path, READ, r_error);
	if (!file) {
		if (!r_error) {
			FAIL_NOW_V(Vector<uint8_t>(), "Can't open file from path '" + p_path + "'.");
		}
		return Vector<uint8_t>();
	}
	Vector<uint8_t> data;
	const uint64_t length = file->get_len();
	if (length > INT32_MAX || data.resize(int(length)) != OK) {
		if (r_error) {
			*r_error = ERR_OUT_OF_MEMORY;
		}
		FAIL_NOW_V(Vector<uint8_t>(), "File is too large: '" + p_path + "'.");
	}
	data.resize(MAX(file->get_buffer(data.ptrw(), data.size()), 0));
	return data;
}

template <typename Context, int DIGEST_SIZE>
static String _get_digest(const String &p_path) {
	FileAccessRef file = FileAccess::open(p_path, FileAccess::READ);
	if (!file) {
		return "";
	}
	Context context;
	context.start();
	uint8_t block[32768];
	int count;
	while ((count = file->get_buffer(block, sizeof(block))) > 0) {
		context.update(block, count);
	}
	uint8_t digest[DIGEST_SIZE];
	context.finish(digest);
	return String::hex_encode_buffer(digest, DIGEST_SIZE);
}

String FileAccess::get_md5(const String &p_path) { return _get_digest<CryptoCore::MD5Context, 16>(p_path); }

String FileAccess::get_sha256(const String &p_path) { return _get_digest<CryptoCore::SHA256Context, 32>(p_path); }

template <typename T>
T FileAccess::_get_number() const {
	uint8_t bytes[sizeof(T)] = {};
	get_buffer(bytes, sizeof(T));
	T value = 0;
	for (size_t i = 0; i < sizeof(T); ++i) {
		value |= T(T(bytes[endian_swap ? sizeof(T) - 1 - i : i]) << (8 * i));
	}
	return value;
}

template <typename T>
void FileAccess::_store_number(T p_value) {
	uint8_t bytes[sizeof(T)];
	for (size_t i = 0; i < sizeof(T); ++i) {
		bytes[endian_swap ? sizeof(T) - 1 - i : i] = uint8_t(p_value >> (8 * i));
	}
	store_buffer(bytes, sizeof(T));
}

uint16_t FileAccess::get_16() const { return _get_number<uint16_t>(); }

uint32_t FileAccess::get_32() const { return _get_number<uint32_t>(); }

uint64_t FileAccess::get_64() const { return _get_number<uint64_t>(); }

float FileAccess::get_float() const { return std::bit_cast<float>(get_32()); }

double FileAccess::get_double() const { return std::bit_cast<double>(get_64()); }

real_t FileAccess::get_real() const { return real_is_double ? real_t(get_double()) : get_float(); }

int FileAccess::get_buffer(uint8_t *p_dst, int p_length) const {
	FAIL_IF_V(!p_dst && p_length > 0, -1);
	FAIL_IF_V(p_length < 0, -1);
	int count = 0;
	while (count < p_length) {
		const uint8_t byte = get_8();
		if (eof_reached()) {
			break;
		}
		p_dst[count++] = byte;
	}
	return count;
}

namespace {

// Gathers the bytes of a line or word; short ones need no allocation.
class TextBuffer {
	char _block[256];
	int used = 0;
	Vector<char> full;

	void _spill() {
		const int size = full.size();
		if (full.resize(size + used) == OK) {
			memcpy(full.ptrw() + size, _block, used);
		}
		used = 0;
	}

public:
	void push(char p_char) {
		if (used == sizeof(_block)) {
			_spill();
		}
		_block[used++] = p_char;
	}
	bool empty() const { return used == 0; }
	String get_text() {
		if (full.empty()) {
			return String::utf8(_block, used);
		}
		_spill();
		return String::utf8(full.ptr(), full.size());
	}
};

}

String FileAccess::get_line() const {
	TextBuffer line;
	while (true) {
		const uint8_t byte = get_8();
		if (byte == 0 || byte == '\n') {
			break;
		}
		if (byte != '\r') {
			line.push(char(byte));
		}
	}
	return line.get_text();
}

String FileAccess::get_word() const {
	TextBuffer word;
	while (true) {
		const uint8_t byte = get_8();
		if (eof_reached() || (byte <= ' ' && !word.empty())) {
			break;
		}
		if (byte > ' ') {
			word.push(char(byte));
		}
	}
	return word.get_text();
}

Vector<String> FileAccess::get_csv_line(const String &p_delim) const {
	FAIL_IF_V(p_delim.length() != 1, Vector<String>());

	// A field in quotes may span lines: go on until every quote is closed.
	String record;
	int quotes = 0;
	do {
		if (eof_reached()) {
			break;
		}
		const String line = get_line();
		quotes += line.count("\"");
		record += line + "\n";
	} while (quotes % 2);

	Vector<String> fields;
	String field;
	bool in_quotes = false;
	const int length = record.length() - 1;
	const CharType *text = record.c_str();
	for (int i = 0; i < length; ++i) {
		if (text[i] == p_delim[0] && !in_quotes) {
			fields.push_back(field);
			field = String();
		} else if (text[i] != '"') {
			field += text[i];
		} else if (in_quotes && text[i + 1] == '"') {
			field += text[i++];
		} else {
			in_quotes = !in_quotes;
		}
	}
	fields.push_back(field);
	return fields;
}

// Reads UTF-8 text of a length that was itself read from outside.
static String _get_text(const FileAccess *p_file, uint64_t p_length) {
	FAIL_IF_V(p_length > p_file->get_len() - MIN(p_file->get_position(), p_file->get_len()), String());
	Vector<char> bytes;
	FAIL_IF_V(p_length > INT32_MAX || bytes.resize(int(p_length)) != OK, String());
	const int count = p_file->get_buffer(reinterpret_cast<uint8_t *>(bytes.ptrw()), bytes.size());
	FAIL_IF_V(count != bytes.size(), String());
	return count ? String::utf8(bytes.ptr(), count) : String();
}

String FileAccess::get_pascal_string() { return _get_text(this, get_32()); }

String FileAccess::get_as_utf8_string() const { return _get_text(this, get_len()); }

void FileAccess::store_16(uint16_t p_dest) { _store_number(p_dest); }

void FileAccess::store_32(uint32_t p_dest) { _store_number(p_dest); }

void FileAccess::store_64(uint64_t p_dest) { _store_number(p_dest); }

void FileAccess::store_float(float p_dest) { store_32(std::bit_cast<uint32_t>(p_dest)); }

void FileAccess::store_double(double p_dest) { store_64(std::bit_cast<uint64_t>(p_dest)); }

void FileAccess::store_buffer(const uint8_t *p_src, int p_length) {
	for (int i = 0; i < p_length; ++i) {
		store_8(p_src[i]);
	}
}

void FileAccess::store_string(const String &p_string) {
	const CharString bytes = p_string.utf8();
	if (bytes.length()) {
		store_buffer(reinterpret_cast<const uint8_t *>(bytes.get_data()), bytes.length());
	}
}

void FileAccess::store_line(const String &p_line) {
	store_string(p_line);
	store_8('\n');
}

void FileAccess::store_csv_line(const Vector<String> &p_values, const String &p_delim) {
	FAIL_IF(p_delim.length() != 1);
	String line;
	for (int i = 0; i < p_values.size(); ++i) {
		const String &value = p_values[i];
		if (i > 0) {
			line += p_delim;
		}
		const bool needs_quotes = value.find("\"") >= 0 || value.find(p_delim) >= 0 || value.find("\n") >= 0;
		line += needs_quotes ? "\"" + value.replace("\"", "\"\"") + "\"" : value;
	}
	store_line(line);
}

void FileAccess::store_pascal_string(const String &p_string) {
	const CharString bytes = p_string.utf8();
	store_32(bytes.length());
	if (bytes.length()) {
		store_buffer(reinterpret_cast<const uint8_t *>(bytes.get_data()), bytes.length());
	}
}
