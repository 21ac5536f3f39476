#include "core/files/file_access_compressed.h"

#include "core/variant/variant.h"

static constexpr int MAGIC_LENGTH = 4;
static constexpr int TABLE_OFFSET = 16;
// No mode packs more into a byte, so that a block's size in the head can't ask for more memory than the file is worth.
static constexpr uint64_t MAX_RATIO = 1 << 16;

void FileAccessCompressed::setup_format(const String &p_magic, Compression::Mode p_mode, uint32_t p_block_size) {
	FAIL_IF(f, "The format is set before the file is opened.");
	FAIL_IF(p_block_size == 0 || p_block_size > INT32_MAX);
	magic = p_magic.left(MAGIC_LENGTH).rpad(MAGIC_LENGTH);
	cmode = p_mode;
	block_size = p_block_size;
}

Error FileAccessCompressed::_open(const String &p_path, int p_mode_flags) {
	FAIL_IF_V(p_mode_flags == READ_WRITE, ERR_UNAVAILABLE);
	close();
	position = 0;
	past_end = false;
	error = OK;
	Error err;
	if (p_mode_flags & WRITE) {
		f = open_to_replace(p_path, &err);
		writing = f != nullptr;
		return err;
	}

	FileAccessRef base = open(p_path, p_mode_flags, &err);
	if (!base) {
		return err;
	}
	uint8_t found[MAGIC_LENGTH] = {};
	base->get_buffer(found, MAGIC_LENGTH);
	if (memcmp(found, magic.ascii(true).get_data(), MAGIC_LENGTH) != 0 || open_after_magic(base.ptr()) != OK) {
		return ERR_FILE_UNRECOGNIZED;
	}
	base.release();
	return OK;
}

uint32_t FileAccessCompressed::_get_block_fill(int p_block) const {
	return p_block == block_table.size() - 1 ? read_total % block_size : block_size;
}

Error FileAccessCompressed::open_after_magic(FileAccess *p_base) {
	close();
	const uint32_t mode = p_base->get_32();
	const uint32_t size = p_base->get_32();
	FAIL_IF_V(size == 0, ERR_FILE_CORRUPT, "Can't open compressed file '" + p_base->get_path() + "' with block size 0, it is corrupted.");
	const uint32_t total = p_base->get_32();

	const String damaged = "Compressed file is damaged: '" + p_base->get_path() + "'.";
	const uint64_t length = p_base->get_len();
	const uint64_t table = p_base->get_position();
	const uint64_t count = uint64_t(total / size) + 1;
	FAIL_IF_V(mode > Compression::MODE_GZIP || table > length || count > (length - table) / 4, ERR_FILE_CORRUPT, damaged);
	FAIL_IF_V(block_table.resize(int(count)) != OK, ERR_OUT_OF_MEMORY);
	cmode = Compression::Mode(mode);
	block_size = size;
	read_total = total;

	ReadBlock *blocks = block_table.ptrw();
	uint64_t offset = table + count * 4;
	uint32_t largest = 0;
	for (int i = 0; i < int(count); ++i) {
		const uint32_t csize = p_base->get_32();
		if (csize > length - offset || _get_block_fill(i) > csize * MAX_RATIO) {
			block_table.clear();
			FAIL_NOW_V(ERR_FILE_CORRUPT, damaged);
		}
		blocks[i] = { csize, offset };
		offset += csize;
		largest = MAX(largest, csize);
	}
	if (largest > INT32_MAX || compressed_block.resize(int(largest)) != OK || data.resize(int(MIN(size, total))) != OK) {
		_release();
		FAIL_NOW_V(ERR_OUT_OF_MEMORY, damaged);
	}
	f = p_base;
	writing = false;
	position = 0;
	past_end = false;
	error = OK;
	return OK;
}

// The file stands at the block behind the one that was read last, so that reading on never seeks.
bool FileAccessCompressed::_read_block(int p_block, uint8_t *r_to) const {
	const ReadBlock &block = block_table[p_block];
	const uint32_t fill = _get_block_fill(p_block);
	if (p_block != block_index + 1) {
		f->seek(block.offset);
	}
	block_index = p_block;
	block_start = p_block * block_size;
	block_fill = 0;
	if (f->get_buffer(compressed_block.ptrw(), int(block.csize)) == int(block.csize)) {
		const int size = Compression::decompress(r_to ? r_to : data.ptrw(), int(fill), compressed_block.ptr(), int(block.csize), cmode);
		// Short blocks were padded for FastLZ.
		if (size == int(fill) || (cmode == Compression::MODE_FASTLZ && size > int(fill))) {
			block_fill = r_to ? 0 : fill;
			return true;
		}
	}
	error = ERR_FILE_CORRUPT;
	FAIL_NOW_V(false, "Compressed file is damaged: '" + f->get_path() + "'.");
}

uint8_t FileAccessCompressed::get_8() const {
	// Nothing is held while this is closed or written.
	if (likely(position - block_start < block_fill)) {
		return data.ptr()[position++ - block_start];
	}
	uint8_t byte = 0;
	get_buffer(&byte, 1);
	return byte;
}

int FileAccessCompressed::get_buffer(uint8_t *p_dst, int p_length) const {
	FAIL_IF_V(!p_dst && p_length > 0, -1);
	FAIL_IF_V(p_length < 0, -1);
	FAIL_IF_V(!f, -1, "File must be opened before use.");
	FAIL_IF_V(writing, -1, "File has not been opened in read mode.");
	int count = 0;
	while (count < p_length) {
		const uint32_t left = p_length - count;
		const uint32_t place = position - block_start;
		if (place < block_fill) {
			const uint32_t part = MIN(left, block_fill - place);
			memcpy(p_dst + count, data.ptr() + place, part);
			count += part;
			position += part;
			continue;
		}
		const int block = int(position / block_size);
		const uint32_t fill = position < read_total ? _get_block_fill(block) : 0;
		const bool is_whole = position % block_size == 0 && left >= fill;
		if (fill == 0 || error != OK || !_read_block(block, is_whole ? p_dst + count : nullptr)) {
			past_end = true;
			break;
		}
		if (is_whole) {
			count += fill;
			position += fill;
		}
	}
	return count;
}

void FileAccessCompressed::seek(uint64_t p_position) {
	FAIL_IF(!f, "File must be opened before use.");
	if (writing) {
		FAIL_IF(p_position > uint64_t(data.size()));
	} else {
		FAIL_IF(p_position > read_total);
		past_end = false;
	}
	position = uint32_t(p_position);
}

uint64_t FileAccessCompressed::get_position() const {
	FAIL_IF_V(!f, 0, "File must be opened before use.");
	return position;
}

uint64_t FileAccessCompressed::get_len() const {
	FAIL_IF_V(!f, 0, "File must be opened before use.");
	return writing ? data.size() : read_total;
}

bool FileAccessCompressed::eof_reached() const {
	FAIL_IF_V(!f, false, "File must be opened before use.");
	return past_end;
}

void FileAccessCompressed::flush() {
	FAIL_IF(!f, "File must be opened before use.");
	FAIL_IF(!writing, "File has not been opened in write mode.");
}

void FileAccessCompressed::store_buffer(const uint8_t *p_src, int p_length) {
	FAIL_IF(!f, "File must be opened before use.");
	FAIL_IF(!writing, "File has not been opened in write mode.");
	FAIL_IF(p_length < 0 || (!p_src && p_length > 0));
	if (p_length == 0) {
		return;
	}
	const int64_t end = int64_t(position) + p_length;
	if (end > data.size() && (end > INT32_MAX || data.resize(int(end)) != OK)) {
		error = ERR_OUT_OF_MEMORY;
		FAIL_NOW("Out of memory.");
	}
	memcpy(data.ptrw() + position, p_src, p_length);
	position = uint32_t(end);
}

Error FileAccessCompressed::_write_blocks() {
	const uint32_t length = data.size();
	// Scripts in this form are never that short.
	if (f->get_path().get_extension() == "qns" && length < 100) {
		PRINT_WARNING("The qns script file may have an error when saving, file path is: " + f->get_path() + "; magic is: " + magic +
				"; cmode is: " + itos(cmode) + "; block_size is: " + itos(block_size) + "; write_max is: " + itos(length));
	}
	const CharString letters = magic.ascii(true);
	const uint8_t *magic_bytes = reinterpret_cast<const uint8_t *>(letters.get_data());
	f->store_buffer(magic_bytes, MAGIC_LENGTH);
	f->store_32(cmode);
	f->store_32(block_size);
	f->store_32(length);

	// The sizes are known when the blocks are written.
	Vector<uint32_t> sizes;
	sizes.resize(int(length / block_size) + 1);
	sizes.fill(0);
	const auto store_sizes = [&] {
		for (const uint32_t size : sizes) {
			f->store_32(size);
		}
	};
	store_sizes();

	Vector<uint8_t> block;
	FAIL_IF_V(block.resize(Compression::get_max_compressed_buffer_size(int(MIN(block_size, length)), cmode)) != OK, ERR_OUT_OF_MEMORY);
	for (int i = 0; i < sizes.size(); ++i) {
		const uint32_t start = i * block_size;
		const int size = Compression::compress(block.ptrw(), data.ptr() + start, int(MIN(block_size, length - start)), cmode);
		FAIL_IF_V(size < 0, ERR_BUG);
		f->store_buffer(block.ptr(), size);
		sizes.write[i] = size;
	}
	f->seek(TABLE_OFFSET);
	store_sizes();
	f->seek_end();
	f->store_buffer(magic_bytes, MAGIC_LENGTH);
	return OK;
}

void FileAccessCompressed::_release() {
	memdelete(std::exchange(f, nullptr));
	data.clear();
	compressed_block.clear();
	block_table.clear();
	block_index = -1;
	block_start = block_fill = 0;
	writing = false;
}

void FileAccessCompressed::close() {
	if (!f) {
		return;
	}
	if (writing) {
		if (error == OK) {
			error = _write_blocks();
		}
		if (error == OK) {
			f->close();
			error = f->get_error();
		} else {
			f->abandon();
		}
	}
	_release();
}

void FileAccessCompressed::abandon() {
	if (f) {
		f->abandon();
		_release();
	}
}

Error FileAccessCompressed::_set_unix_permissions(const String &p_path, uint32_t p_permissions) {
	return f ? FileAccess::set_unix_permissions(p_path, p_permissions) : FAILED;
}
