/*
 * Decodes baseline, extended and progressive JPEG pictures into lines of one byte per pixel for
 * grey and four for colour. The constructor reads up to the frame header, `begin_decoding()`
 * starts the first scan and chooses a path, and each `decode()` yields one line. Simple files are
 * decoded row by row as they are read; others first gather the coefficients of all scans in
 * memory. Some of those also get whole planes of samples. Errors don't throw: the first one stays
 * in `error_code`, which the loops test.
 */
#include "libraries/jpeg/jpeg_decoder.h"

#include "libraries/jpeg/jpeg_transform.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace jpgd {

// None may be 0, which means no error in `error_code`.
enum Error {
	BAD_DHT_COUNTS = -256,
	BAD_DHT_INDEX = -255,
	BAD_DHT_LENGTH = -254,
	BAD_DQT_LENGTH = -253,
	BAD_DQT_TABLE = -252,
	BAD_PRECISION = -251,
	BAD_HEIGHT = -250,
	BAD_WIDTH = -249,
	TOO_MANY_COMPONENTS = -248,
	BAD_FRAME_LENGTH = -247,
	BAD_SEGMENT_LENGTH = -246,
	BAD_RESTART_LENGTH = -245,
	BAD_SCAN_LENGTH = -244,
	BAD_SCAN_COMPONENT = -243,
	ARITHMETIC_CODING = -241,
	UNEXPECTED_MARKER = -240,
	NOT_JPEG = -239,
	UNSUPPORTED_MARKER = -238,
	SHORT_DQT = -237,
	UNDEFINED_QUANT_TABLE = -235,
	UNDEFINED_HUFFMAN_TABLE = -234,
	UNSUPPORTED_COLORS = -232,
	UNSUPPORTED_SAMPLING = -231,
	CORRUPT_DATA = -230,
	BAD_RESTART_MARKER = -229,
	BAD_SPECTRAL_SELECTION = -228,
	BAD_SUCCESSIVE_APPROXIMATION = -227,
	READ_FAILED = -226,
	OUT_OF_MEMORY = -225,
	TOO_MANY_SCANS = -224,
};

// The second byte of a marker, after 0xff. `process_markers()` compares ranges of these values, so
// the numbers matter and not just the names.
enum Marker {
	TEM = 0x01,
	SOF0 = 0xc0,
	SOF1 = 0xc1,
	SOF2 = 0xc2,
	DHT = 0xc4,
	JPG = 0xc8,
	SOF9 = 0xc9,
	DAC = 0xcc,
	SOF15 = 0xcf,
	RST0 = 0xd0,
	RST7 = 0xd7,
	SOI = 0xd8,
	EOI = 0xd9,
	SOS = 0xda,
	DQT = 0xdb,
	DRI = 0xdd,
	APP0 = 0xe0,
	APP14 = 0xee,
};

static constexpr int MAX_SIZE = 32768;
static constexpr int MAX_BLOCKS_PER_ROW = 16384;
static constexpr int MAX_SCANS = 1000;
// A scan of a few bytes may go through all blocks of a picture. Ordinary files go through each about ten times.
static constexpr int MAX_VISITS_PER_BLOCK = 16;
// Granted to every picture on top of its share per block, so that small pictures may have many
// scans. It comes to 33,554,432 visits.
static constexpr int64_t FREE_BLOCK_VISITS = 1 << 25;
static constexpr int MAX_BYTES_BEFORE_RESTART = 1536;
static constexpr int MAX_BYTES_BEFORE_START = 4095;

// Turns the place of a coefficient in the file into its place in the block, row by row: entry 2 is
// 8, the first coefficient of the second row.
static const uint8_t zigzag[64] = { 0, 1, 8, 16, 9, 2, 3, 10, 17, 24, 32, 25, 18, 11, 4, 5, 12, 19, 26, 33, 40, 48, 41, 34, 27, 20, 13, 6,
	7, 14, 21, 28, 35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23, 30, 37, 44, 51, 58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55,
	62, 63 };

// Reports the end only when fewer bytes are left than were asked for. With 100 left and 100 wanted
// it returns 100 and no end, and the next call returns 0 and the end. Without data it returns -1
// and leaves `r_eof` alone.
int jpeg_decoder_mem_stream::read(uint8_t *p_buffer, int p_max_bytes, bool *r_eof) {
	if (!data) {
		return -1;
	}
	const uint32_t left = size - offset;
	*r_eof = left < uint32_t(p_max_bytes);
	const uint32_t count = *r_eof ? left : uint32_t(p_max_bytes);
	memcpy(p_buffer, data + offset, count);
	offset += count;
	return int(count);
}

// Keeps the first error, since later ones are often only its consequences. Always returns false,
// so that callers can write `return fail(...)`.
bool jpeg_decoder::fail(int p_code) {
	if (error_code == 0) {
		error_code = p_code;
	}
	return false;
}

// The parentheses after the array set it to zero. Progressive decoding relies on that:
// coefficients that no scan mentions must be 0, and refinement tells new ones from old ones by it.
template <typename T>
bool jpeg_decoder::allocate(std::unique_ptr<T[]> &r_buffer, size_t p_count) {
	r_buffer.reset(new (std::nothrow) T[p_count]());
	return r_buffer || fail(OUT_OF_MEMORY);
}

// The bytes.

// Behind the last byte, pictures end for ever.
int jpeg_decoder::get_char(bool *r_is_padding) {
	if (in_left == 0) {
		// Filling starts behind PUT_BACK_SIZE free bytes, so that `put_back()` has room in front
		// even when nothing has been read from the buffer yet.
		in_position = in_buf + PUT_BACK_SIZE;
		while (!is_eof && in_left < IN_BUF_SIZE) {
			const int count = stream->read(in_position + in_left, IN_BUF_SIZE - in_left, &is_eof);
			if (count < 0) {
				fail(READ_FAILED);
				is_eof = true;
				break;
			}
			in_left += count;
		}
	}
	*r_is_padding = in_left == 0;
	// Alternates between the two bytes of an end marker, so every search for a marker comes to an
	// end. The flag lets `get_entropy_byte()` take them as plain data.
	if (*r_is_padding) {
		is_second_end_byte = !is_second_end_byte;
		return is_second_end_byte ? 0xff : EOI;
	}
	in_left--;
	return *in_position++;
}

// The byte put back last is read first, so several bytes must be put back in reverse order.
void jpeg_decoder::put_back(uint8_t p_byte) {
	*--in_position = p_byte;
	in_left++;
}

// A marker stays where it is, and gives ones until somebody reads it.
int jpeg_decoder::get_entropy_byte() {
	bool is_padding;
	const int byte = get_char(&is_padding);
	if (byte != 0xff || is_padding) {
		return byte;
	}
	const int next = get_char(&is_padding);
	// 0xff followed by 0 stands for a data byte 0xff. Anything else is a marker, and both its
	// bytes go back, so the next call meets it again.
	if (next != 0) {
		put_back(uint8_t(next));
		put_back(0xff);
	}
	return 0xff;
}

// Loads 32 new bits and drops what was in the buffer; the values returned by the two calls mean
// nothing. From here on the buffer holds 16 + `m_bits_left` valid bits at its upper end, which is
// never fewer than 17 between calls.
void jpeg_decoder::prime_bits(bool p_is_entropy_coded) {
	is_entropy_coded = p_is_entropy_coded;
	m_bits_left = 16;
	get_bits(16);
	get_bits(16);
}

// Up to 16.
uint32_t jpeg_decoder::get_bits(int p_count) {
	// A shift by 32 below would be undefined.
	if (p_count == 0) {
		return 0;
	}
	const uint32_t bits = m_bit_buf >> (32 - p_count);
	m_bit_buf <<= p_count;
	m_bits_left -= p_count;
	if (m_bits_left <= 0) {
		// Example: with 3 in `m_bits_left`, taking 5 bits leaves -2, so 14 valid bits remain. The
		// two new bytes are shifted up by 2 to follow them directly, and `m_bits_left` becomes 14.
		uint32_t bytes = 0;
		for (int i = 0; i < 2; i++) {
			bool is_padding;
			bytes = bytes << 8 | uint32_t(is_entropy_coded ? get_entropy_byte() : get_char(&is_padding));
		}
		m_bit_buf |= bytes << -m_bits_left;
		m_bits_left += 16;
	}
	return bits;
}

// The segments.

jpeg_decoder::jpeg_decoder(jpeg_decoder_stream *p_stream, uint32_t p_flags) : stream(p_stream), flags(p_flags) {
	// Headers are read as plain bytes, without the special meaning of 0xff in coded data. A
	// constructor can't return an error, so `begin_decoding()` reports whatever fails here.
	prime_bits(false);
	find_start();
	if (error_code != 0) {
		return;
	}
	switch (process_markers()) {
		case SOF2: is_progressive = true; [[fallthrough]];
		case SOF0:
		case SOF1: read_frame(); break;
		case SOF9: fail(ARITHMETIC_CODING); break;
		default: fail(UNSUPPORTED_MARKER);
	}
}

void jpeg_decoder::find_start() {
	uint32_t last = get_bits(8), byte = get_bits(8);
	if (last == 0xff && byte == SOI) {
		return;
	}
	// Tolerates other bytes before the picture, but gives up at an end marker or after
	// MAX_BYTES_BEFORE_START.
	for (int i = 0; i < MAX_BYTES_BEFORE_START; i++) {
		last = byte;
		byte = get_bits(8);
		if (last == 0xff && byte == EOI) {
			break;
		}
		if (last == 0xff && byte == SOI) {
			// Only looks at the next byte without taking it. A real start is followed by another
			// marker.
			if (m_bit_buf >> 24 != 0xff) {
				break;
			}
			return;
		}
	}
	fail(NOT_JPEG);
}

// Up to the next marker that is not about tables, which it returns.
int jpeg_decoder::process_markers() {
	while (error_code == 0) {
		uint32_t marker = 0;
		// 0xff followed by 0 is data and the search goes on; repeated 0xff are filling. Both loops
		// end even in a truncated file, because `get_char()` then supplies an end marker.
		while (marker == 0) {
			while (get_bits(8) != 0xff) {
			}
			do {
				marker = get_bits(8);
			} while (marker == 0xff);
		}
		switch (marker) {
			case DHT: read_huffman_tables(); break;
			case DAC: fail(ARITHMETIC_CODING); break;
			case DQT: read_quant_tables(); break;
			case DRI:
				// The length counts its own two bytes and the two of the interval. An interval of
				// 0 turns restarts off.
				if (get_bits(16) != 4) {
					fail(BAD_RESTART_LENGTH);
				}
				restart_interval = int(get_bits(16));
				break;
			case JPG:
			case TEM: fail(UNEXPECTED_MARKER); break;
			default: {
				if (marker >= RST0 && marker <= RST7) {
					fail(UNEXPECTED_MARKER);
					break;
				}
				// DHT, JPG, DAC and the restart markers lie in this range too, so they must be
				// handled before it. The caller gets frame headers, start, end and scan markers.
				if (marker >= SOF0 && marker <= SOS) {
					return int(marker);
				}
				const uint32_t length = get_bits(16);
				// The remaining length is negative in this case; nothing more is read, and the
				// error ends the loop.
				if (length < 2) {
					fail(BAD_SEGMENT_LENGTH);
				}
				read_other_segment(int(marker), int(length) - 2);
			}
		}
	}
	return 0;
}

void jpeg_decoder::read_other_segment(int p_marker, int p_length) {
	// Only the first 12 bytes are kept, but all must be read to reach the next marker. The byte at
	// index 11 of the Adobe segment tells how colours were transformed. It can't be negative, so
	// negative values are free to mean that no such segment was seen.
	char data[12] = {};
	for (int i = 0; i < p_length; i++) {
		const char byte = char(get_bits(8));
		if (i < int(sizeof(data))) {
			data[i] = byte;
		}
	}
	if (p_marker == APP0 && p_length >= 5 && memcmp(data, "JFIF", 5) == 0) {
		has_jfif = true;
	} else if (p_marker == APP14 && p_length >= 12 && memcmp(data, "Adobe", 5) == 0) {
		adobe_transform = uint8_t(data[11]);
	}
}

void jpeg_decoder::read_huffman_tables() {
	int left = int(get_bits(16)) - 2;
	if (left < 0) {
		fail(BAD_DHT_LENGTH);
	}
	while (left > 0 && error_code == 0) {
		const uint32_t index = get_bits(8);
		HuffmanTable table;
		int count = 0;
		table.counts[0] = 0;
		for (int i = 1; i <= 16; i++) {
			table.counts[i] = uint8_t(get_bits(8));
			count += table.counts[i];
		}
		// Checked before the symbols are read, which keeps every index into `table.values` and
		// `is_known` below 255.
		if (count >= 256) {
			fail(BAD_DHT_COUNTS);
			return;
		}
		bool is_known[256] = {};
		for (int i = 0; i < count; i++) {
			table.values[i] = uint8_t(get_bits(8));
			// `build()` stores one code length for each symbol, so a symbol may occur only once.
			if (is_known[table.values[i]]) {
				fail(BAD_DHT_COUNTS);
			}
			is_known[table.values[i]] = true;
		}
		// 17 bytes are the index and the 16 counts. One segment may hold several tables.
		left -= 17 + count;
		if (left < 0) {
			fail(BAD_DHT_LENGTH);
		}
		// Bit 4 selects tables for AC coefficients, which go to the slots from 4 on: 0x11 becomes
		// slot 5. `read_scan()` adds the same 4.
		const uint32_t slot = (index & 15) + (index & 16 ? 4 : 0);
		if (slot >= 8) {
			fail(BAD_DHT_INDEX);
			return;
		}
		table.is_defined = true;
		huffman[slot] = table;
	}
}

void jpeg_decoder::read_quant_tables() {
	int left = int(get_bits(16)) - 2;
	if (left < 0) {
		fail(BAD_DQT_LENGTH);
	}
	while (left > 0 && error_code == 0) {
		const uint32_t precision_and_index = get_bits(8), index = precision_and_index & 15;
		const int size = precision_and_index >> 4 ? 2 : 1;
		if (index > 3) {
			fail(BAD_DQT_TABLE);
			return;
		}
		// Entries stay in zigzag order, so they are looked up with the position in the file and
		// not with the place in the block.
		for (uint16_t &entry : quant[index]) {
			entry = uint16_t(get_bits(size * 8));
		}
		is_quant_defined[index] = true;
		// One byte for precision and index, then 64 entries: 65 bytes or, with two bytes for each
		// entry, 129.
		left -= 1 + 64 * size;
		if (left < 0) {
			fail(SHORT_DQT);
		}
	}
}

// Most wrong values only record an error and reading goes on; the caller sees `error_code`. Too
// many components end it at once, before `components` is filled.
void jpeg_decoder::read_frame() {
	const int length = int(get_bits(16));
	if (get_bits(8) != 8) {
		fail(BAD_PRECISION);
	}
	height = int(get_bits(16));
	if (height < 1 || height > MAX_SIZE) {
		fail(BAD_HEIGHT);
	}
	width = int(get_bits(16));
	if (width < 1 || width > MAX_SIZE) {
		fail(BAD_WIDTH);
	}
	component_count = int(get_bits(8));
	if (component_count > MAX_COMPONENTS) {
		fail(TOO_MANY_COMPONENTS);
		return;
	}
	// Three components, for example, need 17 bytes.
	if (length != 8 + 3 * component_count) {
		fail(BAD_FRAME_LENGTH);
	}
	for (int i = 0; i < component_count; i++) {
		Component &component = components[i];
		component.id = int(get_bits(8));
		component.h = int(get_bits(4));
		component.v = int(get_bits(4));
		// With powers of two, smaller factors divide the largest one evenly, which the scaling in
		// `convert_samples()` and the halving in `set_up_lines()` build on.
		const auto is_supported = [](int p_factor) { return p_factor == 1 || p_factor == 2 || p_factor == 4; };
		if (!is_supported(component.h) || !is_supported(component.v)) {
			fail(UNSUPPORTED_SAMPLING);
		}
		component.quant_table = int(get_bits(8));
		if (component.quant_table > 3) {
			fail(CORRUPT_DATA);
		}
	}
}

bool jpeg_decoder::read_scan() {
	const int length = int(get_bits(16));
	scan.component_count = int(get_bits(8));
	if (scan.component_count < 1 || scan.component_count > MAX_COMPONENTS || length != 6 + 2 * scan.component_count) {
		return fail(BAD_SCAN_LENGTH);
	}
	for (int i = 0; i < scan.component_count; i++) {
		const int id = int(get_bits(8));
		const Component *const end = components + component_count;
		// Scans name components by their id; from here on the index into `components` is used.
		const Component *const found =
				std::find_if(components, components + component_count, [=](const Component &c) { return c.id == id; });
		if (found == end) {
			return fail(BAD_SCAN_COMPONENT);
		}
		scan.components[i] = int(found - components);
		Component &component = components[scan.components[i]];
		component.dc_table = int(get_bits(4));
		component.ac_table = int(get_bits(4)) + 4;
		if (component.dc_table >= 8 || component.ac_table >= 8) {
			return fail(CORRUPT_DATA);
		}
	}
	scan.spectral_start = int(get_bits(8));
	scan.spectral_end = int(get_bits(8));
	scan.successive_high = int(get_bits(4));
	scan.successive_low = int(get_bits(4));
	// Sequential scans carry all 64 coefficients whatever the header says. This also makes
	// `start_scan()` demand both kinds of Huffman table.
	if (!is_progressive) {
		scan.spectral_start = 0;
		scan.spectral_end = 63;
	}
	return true;
}

// Needs `max_h`, `max_v` and `frame`, so `set_up_frame()` must have run.
bool jpeg_decoder::set_layout() {
	Layout &layout = scan.layout;
	if (scan.component_count == 1) {
		const Component &component = components[scan.components[0]];
		// A scan of one component holds only the blocks that the picture covers, not whole MCUs.
		// With width 17, `max_h` 2 and h 2 it has 3 blocks across, while the frame has 2 MCUs and
		// so 4 blocks.
		layout.mcus_across = ((width * component.h + max_h - 1) / max_h + 7) / 8;
		layout.mcus_down = ((height * component.v + max_v - 1) / max_v + 7) / 8;
		layout.blocks_per_mcu = 1;
		layout.components[0] = scan.components[0];
	} else {
		layout.mcus_across = frame.mcus_across;
		layout.mcus_down = frame.mcus_down;
		layout.blocks_per_mcu = 0;
		for (int i = 0; i < scan.component_count; i++) {
			const Component &component = components[scan.components[i]];
			for (int j = 0; j < component.h * component.v; j++) {
				if (layout.blocks_per_mcu == MAX_BLOCKS_PER_MCU) {
					return fail(UNSUPPORTED_SAMPLING);
				}
				layout.components[layout.blocks_per_mcu++] = scan.components[i];
			}
		}
	}
	return true;
}

// False after the last scan, too.
bool jpeg_decoder::start_scan() {
	const int marker = process_markers();
	if (marker == EOI || error_code != 0) {
		return false;
	}
	if (marker != SOS) {
		return fail(UNEXPECTED_MARKER);
	}
	if (!read_scan() || !set_layout()) {
		return false;
	}
	// Tables are demanded only here, because they may come anywhere before the scan that uses
	// them.
	for (int i = 0; i < scan.component_count; i++) {
		const Component &component = components[scan.components[i]];
		if ((scan.spectral_start == 0 && !huffman[component.dc_table].is_defined) ||
				(scan.spectral_end > 0 && !huffman[component.ac_table].is_defined)) {
			return fail(UNDEFINED_HUFFMAN_TABLE);
		}
		if (!is_quant_defined[component.quant_table]) {
			return fail(UNDEFINED_QUANT_TABLE);
		}
	}
	// Repeated for each scan, since new tables may have arrived between two scans.
	for (HuffmanTable &table : huffman) {
		if (table.is_defined && !build(table)) {
			return false;
		}
	}
	// What was read ahead is entropy-coded already.
	for (int shift = 16 - m_bits_left; shift < 32; shift += 8) {
		put_back(uint8_t(m_bit_buf >> shift));
	}
	next_restart = 0;
	restart();
	return true;
}

// Codes of one length are consecutive numbers, and the number doubles on the way to the next
// length. `look_up` is indexed by the next 8 bits: a value from 0 is a symbol, a negative one
// leads into `tree` for longer codes.
bool jpeg_decoder::build(HuffmanTable &r_table) {
	memset(r_table.code_size, 0, sizeof(r_table.code_size));
	memset(r_table.look_up, 0, sizeof(r_table.look_up));
	memset(r_table.tree, 0, sizeof(r_table.tree));
	int code = 0, node_count = 0;
	const uint8_t *symbol = r_table.values;
	for (int size = 1; size <= 16; size++, code <<= 1) {
		for (int i = 0; i < r_table.counts[size]; i++, code++, symbol++) {
			// More codes of this length than its bits can tell apart. Without the check the
			// indices below would leave the table.
			if (code >= 1 << size) {
				return fail(CORRUPT_DATA);
			}
			r_table.code_size[*symbol] = uint8_t(size);
			if (size <= 8) {
				// A short code owns every entry that begins with it: the 3-bit code 010 fills the
				// 32 entries from 64 to 95.
				std::fill_n(r_table.look_up + (code << (8 - size)), 1 << (8 - size), *symbol);
				continue;
			}
			int16_t *entry = &r_table.look_up[code >> (size - 8)];
			// Each bit after the eighth is one step in the tree, so a 10-bit code takes two. Node
			// n is stored as -1 - n, which keeps node 0 apart from the 0 of an unused entry.
			for (int bit = size - 9; bit >= 0; bit--) {
				if (*entry == 0) {
					if (node_count == 256) {
						return fail(CORRUPT_DATA);
					}
					*entry = int16_t(-1 - node_count++);
				}
				entry = &r_table.tree[-1 - *entry][code >> bit & 1];
			}
			*entry = *symbol;
		}
	}
	return true;
}

// The coefficients.

int jpeg_decoder::decode_symbol(const HuffmanTable &p_table) {
	// Looks at 8 bits but takes only as many as the code has.
	int entry = p_table.look_up[m_bit_buf >> 24];
	if (entry >= 0) {
		get_bits(p_table.code_size[entry]);
		return entry;
	}
	int size = 8;
	while (entry < 0) {
		// With `size` 8 this is the ninth bit from the top. The buffer always holds at least 17
		// bits, enough for the longest code. An unused entry is 0 and ends the walk as well.
		entry = p_table.tree[-1 - entry][m_bit_buf >> (31 - size) & 1];
		size++;
	}
	get_bits(size);
	return entry;
}

int jpeg_decoder::get_signed(int p_size) {
	const int value = int(get_bits(p_size));
	// Values whose first bit is 0 are negative. With 3 bits, 101 is 5, while 010 is 2 + 1 - 8 =
	// -5.
	return p_size > 0 && value < 1 << (p_size - 1) ? value + 1 - (1 << p_size) : value;
}

// Brings the decoder to the state at the start of a scan. Leftover bits of the last byte are
// dropped, as coded data begins at a whole byte after a marker.
void jpeg_decoder::restart() {
	for (Component &component : components) {
		component.predictor = 0;
	}
	eob_run = 0;
	restarts_left = restart_interval;
	prime_bits(true);
}

void jpeg_decoder::restart_if_due() {
	// Called before each MCU. With an interval of 2 the counter goes 2, 1, 0 and the third call
	// restarts. The decrement at the end counts the MCU that follows.
	if (restart_interval == 0 || restarts_left-- > 0) {
		return;
	}
	// Reads past the bit buffer straight from the input, where `get_entropy_byte()` has left the
	// marker. Both loops share one limit.
	int byte = 0, left = MAX_BYTES_BEFORE_RESTART;
	bool is_padding;
	while (byte != 0xff && left-- > 0) {
		byte = get_char(&is_padding);
	}
	while (byte == 0xff && left-- > 0) {
		byte = get_char(&is_padding);
	}
	if (byte != RST0 + next_restart) {
		fail(BAD_RESTART_MARKER);
		return;
	}
	// Markers are numbered from 0 to 7 in a circle, so a lost or repeated one is noticed.
	next_restart = (next_restart + 1) & 7;
	restart();
	restarts_left--;
}

// Into `block`. Returns how many coefficients in zigzag order may differ from 0.
int jpeg_decoder::decode_block(Component &p_component) {
	const uint16_t *q = quant[p_component.quant_table];
	memset(block, 0, sizeof(block));
	const int dc_size = decode_symbol(huffman[p_component.dc_table]);
	if (dc_size >= 16) {
		fail(CORRUPT_DATA);
		return 1;
	}
	// The file holds only differences from the component's previous block. Adding as unsigned lets
	// the sum in a corrupt file wrap round instead of overflowing.
	p_component.predictor += uint32_t(get_signed(dc_size));
	block[0] = int16_t(p_component.predictor * q[0]);
	const HuffmanTable &table = huffman[p_component.ac_table];
	int k = 1;
	for (; k < 64; k++) {
		const int symbol = decode_symbol(table), run = symbol >> 4, size = symbol & 15;
		// Size 0 ends the block unless the run is 15, which stands for 16 zeros: 15 skipped here
		// and one stored as 0 below.
		if (size == 0 && run < 15) {
			break;
		}
		// Symbol 0x23 at k = 1 skips two zeros, takes 3 bits and stores the value at k = 3. The
		// check must follow, as a run can lead past the last coefficient.
		k += run;
		if (k > 63) {
			fail(CORRUPT_DATA);
			return 1;
		}
		block[zigzag[k]] = int16_t(get_signed(size) * q[k]);
	}
	return k;
}

// The stored coefficients are already multiplied by the quantization table, unlike those of
// progressive scans; `load_block()` depends on this difference.
void jpeg_decoder::decode_sequential(Component &p_component, int16_t *p_block) {
	decode_block(p_component);
	memcpy(p_block, block, sizeof(block));
}

void jpeg_decoder::decode_dc_first(Component &p_component, int16_t *p_block) {
	const int size = decode_symbol(huffman[p_component.dc_table]);
	if (size >= 16) {
		fail(CORRUPT_DATA);
		return;
	}
	p_component.predictor += uint32_t(get_signed(size));
	// The first scan gives only the upper bits. With `successive_low` 1 a predictor of 5 is stored
	// as 10, and the refining scan may turn it into 11.
	p_block[0] = int16_t(p_component.predictor << scan.successive_low);
}

void jpeg_decoder::decode_dc_refine(Component &p_component, int16_t *p_block) {
	if (get_bits(1)) {
		// Setting the bit is right for negative numbers too, because the first scan shifted them
		// in two's complement: -10 becomes -9.
		p_block[0] = int16_t(p_block[0] | 1 << scan.successive_low);
	}
}

void jpeg_decoder::decode_ac_first(Component &p_component, int16_t *p_block) {
	if (eob_run > 0) {
		eob_run--;
		return;
	}
	for (int k = scan.spectral_start; k <= scan.spectral_end; k++) {
		const int symbol = decode_symbol(huffman[p_component.ac_table]), run = symbol >> 4, size = symbol & 15;
		if (size == 0 && run < 15) {
			// One symbol can end many blocks. A run of 2 with the extra bits 01 means 4 + 1 = 5
			// blocks, this one included, so 4 are left to skip.
			eob_run = (1u << run) + get_bits(run) - 1;
			return;
		}
		k += run;
		if (k > 63) {
			fail(CORRUPT_DATA);
			return;
		}
		if (size > 0) {
			p_block[zigzag[k]] = int16_t(uint32_t(get_signed(size)) << scan.successive_low);
		}
	}
}

void jpeg_decoder::refine(int16_t &r_coefficient) {
	const int bit = 1 << scan.successive_low;
	// The bit moves the coefficient away from 0: with `bit` 2, 4 becomes 6 and -4 becomes -6. One
	// that has the bit already is left unchanged.
	if (get_bits(1) && !(r_coefficient & bit)) {
		r_coefficient = int16_t(r_coefficient + (r_coefficient >= 0 ? bit : -bit));
	}
}

void jpeg_decoder::decode_ac_refine(Component &p_component, int16_t *p_block) {
	int k = scan.spectral_start;
	for (; eob_run == 0 && k <= scan.spectral_end; k++) {
		const int symbol = decode_symbol(huffman[p_component.ac_table]), size = symbol & 15;
		int run = symbol >> 4, value = 0;
		if (size > 1) {
			fail(CORRUPT_DATA);
			return;
		}
		if (size == 1) {
			// New coefficients can only be 1 or -1 at this bit position. The sign comes before the
			// correction bits read in the loop below, so it must be taken first.
			value = get_bits(1) ? 1 << scan.successive_low : -(1 << scan.successive_low);
		} else if (run < 15) {
			// Unlike in `decode_ac_first()` this block still counts, since its remaining
			// coefficients need their correction bits. The count goes down at the end.
			eob_run = (1u << run) + get_bits(run);
			break;
		}
		// Only zeros use up the run; coefficients known already are refined in passing. The loop
		// stops at the zero where the new value belongs. A run of 15 with size 0 stops at the
		// sixteenth zero and stores nothing.
		for (; k <= scan.spectral_end; k++) {
			int16_t &coefficient = p_block[zigzag[k]];
			if (coefficient != 0) {
				refine(coefficient);
			} else if (run-- == 0) {
				break;
			}
		}
		// k is 64 when the loop ran out of coefficients without finding its zero.
		if (value != 0 && k < 64) {
			p_block[zigzag[k]] = int16_t(value);
		}
	}
	if (eob_run > 0) {
		for (; k <= scan.spectral_end; k++) {
			if (int16_t &coefficient = p_block[zigzag[k]]; coefficient != 0) {
				refine(coefficient);
			}
		}
		eob_run--;
	}
}

void jpeg_decoder::decode_scan(BlockDecoder p_decoder) {
	const bool is_single = scan.component_count == 1;
	for (int y = 0; y < scan.layout.mcus_down; y++) {
		for (int x = 0; x < scan.layout.mcus_across; x++) {
			// Has to stand before each MCU, whether it holds one block or several.
			restart_if_due();
			for (int i = 0; i < scan.component_count; i++) {
				Component &component = components[scan.components[i]];
				const int h = is_single ? 1 : component.h, v = is_single ? 1 : component.v;
				for (int j = 0; j < h * v; j++) {
					// Blocks are stored row by row over the whole component. With h = v = 2, 6
					// blocks across, x = 1, y = 0 and j = 3 the index is 1 * 6 + 2 + 1 = 9.
					const size_t index = size_t(y * v + j / h) * component.blocks_across + x * h + j % h;
					(this->*p_decoder)(component, &component.coefficients[index * 64]);
				}
			}
			if (error_code != 0) {
				return;
			}
		}
	}
}

// The first one has begun already.
void jpeg_decoder::decode_scans() {
	for (int i = 0; i < component_count; i++) {
		Component &component = components[i];
		// Room for whole MCUs, because scans with several components also contain the blocks
		// beyond the edge of the picture.
		component.blocks_across = frame.mcus_across * component.h;
		component.blocks_down = frame.mcus_down * component.v;
		if (!allocate(component.coefficients, size_t(component.blocks_across) * component.blocks_down * 64)) {
			return;
		}
	}
	const auto count_blocks = [](const Layout &p_layout) {
		return int64_t(p_layout.mcus_across) * p_layout.mcus_down * p_layout.blocks_per_mcu;
	};
	int64_t visits_left = FREE_BLOCK_VISITS + count_blocks(frame) * MAX_VISITS_PER_BLOCK;
	int scan_count = 0;
	do {
		// Paid before the scan is decoded, so its cost is limited even if it holds hardly any
		// bytes.
		visits_left -= count_blocks(scan.layout);
		const bool is_dc = scan.spectral_start == 0, is_first = scan.successive_high == 0;
		if (++scan_count > MAX_SCANS || visits_left < 0) {
			fail(TOO_MANY_SCANS);
		} else if (!is_progressive) {
			decode_scan(&jpeg_decoder::decode_sequential);
		} else if (scan.spectral_end < scan.spectral_start || scan.spectral_end > 63 ||
				(is_dc ? scan.spectral_end != 0 : scan.component_count != 1)) {
			fail(BAD_SPECTRAL_SELECTION);
		} else if (!is_first && scan.successive_high != scan.successive_low + 1) {
			fail(BAD_SUCCESSIVE_APPROXIMATION);
		} else if (is_dc) {
			decode_scan(is_first ? &jpeg_decoder::decode_dc_first : &jpeg_decoder::decode_dc_refine);
		} else {
			decode_scan(is_first ? &jpeg_decoder::decode_ac_first : &jpeg_decoder::decode_ac_refine);
		}
		if (error_code != 0) {
			return;
		}
		for (int i = 0; i < scan.component_count; i++) {
			components[scan.components[i]].is_scanned = true;
		}
		// Nothing needs to go back here: coded reading never passes a marker, so the next one is
		// still in the input.
		prime_bits(false);
	} while (start_scan());
	// Sequential files may spread their components over several scans. Progressive ones may end
	// early, and what is missing stays 0.
	if (!is_progressive && !std::all_of(components, components + component_count, [](const Component &c) { return c.is_scanned; })) {
		fail(UNEXPECTED_MARKER);
	}
}

// As `decode_block`, from what the scans left.
int jpeg_decoder::load_block(const Component &p_component, int p_x, int p_y) {
	const int16_t *coefficients = &p_component.coefficients[(size_t(p_y) * p_component.blocks_across + p_x) * 64];
	const uint16_t *q = quant[p_component.quant_table];
	int count = 1;
	for (int k = 0; k < 64; k++) {
		const int16_t coefficient = coefficients[zigzag[k]];
		// Progressive coefficients are multiplied only now, since refining works on the bare
		// values. `q` is in zigzag order, while the coefficients are in the order of the block.
		block[zigzag[k]] = is_progressive ? int16_t(coefficient * q[k]) : coefficient;
		if (coefficient != 0) {
			count = k + 1;
		}
	}
	return count;
}

// The lines.

// Whether the samples can be used as they come: nothing but the first component may have more than one block in an MCU.
bool jpeg_decoder::is_plain() const {
	const auto is_single = [](const Component &c) { return c.h == 1 && c.v == 1; };
	return colors == GREY || (colors == YCC && max_h <= 2 && max_v <= 2 && is_single(components[1]) && is_single(components[2]));
}

void jpeg_decoder::find_colors() {
	if (component_count == 1) {
		colors = GREY;
	} else if (component_count == 3) {
		const bool has_rgb_ids = components[0].id == 'R' && components[1].id == 'G' && components[2].id == 'B';
		// JFIF fixes the colours. Without it the Adobe value decides, and without that the ids.
		colors = !has_jfif && (adobe_transform == 0 || (adobe_transform < 0 && has_rgb_ids)) ? RGB : YCC;
	} else if (component_count == 4) {
		colors = adobe_transform == 2 ? YCCK : CMYK;
	} else {
		fail(UNSUPPORTED_COLORS);
	}
}

// Must run before `start_scan()`, whose layouts depend on the maxima and the frame found here.
void jpeg_decoder::set_up_frame() {
	find_colors();
	if (component_count == 1) {
		// Its blocks are never woven into others, whatever the factors.
		components[0].h = components[0].v = 1;
	}
	frame.blocks_per_mcu = 0;
	for (int i = 0; i < component_count; i++) {
		max_h = std::max(max_h, components[i].h);
		max_v = std::max(max_v, components[i].v);
		frame.blocks_per_mcu += components[i].h * components[i].v;
	}
	// Rounded up, so partly covered MCUs count: 100 pixels with `max_h` 2 need 7 MCUs of 16.
	frame.mcus_across = (width + 8 * max_h - 1) / (8 * max_h);
	frame.mcus_down = (height + 8 * max_v - 1) / (8 * max_v);
}

void jpeg_decoder::set_up_lines() {
	lines_left = height;
	// The factors 1.402, 1.772, 0.71414 and 0.34414 in 16 fractional bits.
	for (int i = 0; i < 256; i++) {
		crr[i] = (91881 * (i - 128) + 32768) >> 16;
		cbb[i] = (116130 * (i - 128) + 32768) >> 16;
		// The two parts of green keep their fractions and are shifted only after they are added.
		// One of them contains the half that rounds the sum.
		crg[i] = -46802 * (i - 128);
		cbg[i] = -22554 * (i - 128) + 32768;
	}
	if (!allocate(scan_line, size_t(width) * 4)) {
		return;
	}
	// Factors that all components share only change the order of the blocks.
	const auto halve = [&](int Component::*p_factor, int &r_max) {
		// Possible only with stored coefficients; while reading directly, the order in the file
		// must be followed. If all components have h = 2, all become 1, and the picture may then
		// count as plain.
		const auto is_even = [=](const Component &c) { return c.*p_factor % 2 == 0; };
		while (is_buffered && std::all_of(components, components + component_count, is_even)) {
			for (int i = 0; i < component_count; i++) {
				components[i].*p_factor /= 2;
			}
			r_max /= 2;
		}
	};
	halve(&Component::h, max_h);
	halve(&Component::v, max_v);
	if (!is_plain()) {
		make_samples();
		return;
	}
	const int h = components[0].h, v = components[0].v;
	frame.mcus_across = (width + 8 * h - 1) / (8 * h);
	frame.mcus_down = (height + 8 * v - 1) / (8 * v);
	frame.blocks_per_mcu = h * v + component_count - 1;
	for (int i = 0; i < frame.blocks_per_mcu; i++) {
		// Luma blocks come first. With h = v = 2 the six blocks belong to the components 0, 0, 0,
		// 0, 1, 2.
		frame.components[i] = std::max(0, i - h * v + 1);
	}
	m_max_blocks_per_row = frame.blocks_per_mcu * frame.mcus_across;
	if (m_max_blocks_per_row > MAX_BLOCKS_PER_ROW) {
		fail(CORRUPT_DATA);
		return;
	}
	// Two rows of MCUs are kept, because smooth chroma mixes lines from both. `chroma_line` takes
	// 8 values of Cb and 8 of Cr for each MCU.
	if (!allocate(m_pSample_buf, size_t(m_max_blocks_per_row) * 64) || !allocate(sample_buf_prev, size_t(m_max_blocks_per_row) * 64) ||
			!allocate(chroma_line, size_t(frame.mcus_across) * 16)) {
		return;
	}
}

void jpeg_decoder::make_samples() {
	for (int i = 0; i < component_count; i++) {
		Component &component = components[i];
		const size_t pitch = size_t(component.blocks_across) * 8;
		if (!allocate(component.samples, pitch * component.blocks_down * 8)) {
			return;
		}
		for (int y = 0; y < component.blocks_down; y++) {
			for (int x = 0; x < component.blocks_across; x++) {
				alignas(16) uint8_t samples[64];
				// `load_block()` fills `block`, which `transform_block()` then reads.
				transform_block(load_block(component, x, y), samples);
				for (int row = 0; row < 8; row++) {
					memcpy(&component.samples[(size_t(y) * 8 + row) * pitch + size_t(x) * 8], samples + row * 8, 8);
				}
			}
		}
		// Freed after each component, so that coefficients and samples of the whole picture aren't
		// held together.
		component.coefficients.reset();
	}
}

int jpeg_decoder::begin_decoding() {
	// Repeated calls return the first outcome and read nothing.
	if (is_ready || error_code != 0) {
		return error_code == 0 ? 0 : -1;
	}
	set_up_frame();
	if (error_code == 0 && !start_scan()) {
		fail(UNEXPECTED_MARKER);
	}
	if (error_code == 0) {
		static constexpr int ORDER[MAX_COMPONENTS] = { 0, 1, 2, 3 };
		// Direct decoding needs one scan with all components in the order of the frame. The
		// comparison also fails when their numbers differ.
		is_buffered = is_progressive || !is_plain() ||
				!std::equal(ORDER, ORDER + component_count, scan.components, scan.components + scan.component_count);
		if (is_buffered) {
			decode_scans();
		}
	}
	if (error_code == 0) {
		set_up_lines();
	}
	is_ready = error_code == 0;
	return is_ready ? 0 : -1;
}

// From `block`.
void jpeg_decoder::transform_block(int p_count, uint8_t *r_samples) {
	if (p_count == 1) {
		// With only the first coefficient the block is flat: 80 gives (84 >> 3) + 128 = 138 for
		// all samples.
		memset(r_samples, clamp(((block[0] + 4) >> 3) + 128), 64);
	} else if (flags & FLAG_DISABLE_SIMD) {
		transform_32(block, r_samples);
	} else {
		transform_16(block, r_samples);
	}
}

// Fills `m_pSample_buf` with one row of MCUs, 64 samples for each block in the order of
// `frame.components`. The caller swaps the buffers first if it still needs the previous row.
void jpeg_decoder::fetch_row() {
	const int h = components[0].h, v = components[0].v;
	uint8_t *samples = m_pSample_buf.get();
	for (int x = 0; x < frame.mcus_across; x++) {
		if (!is_buffered) {
			restart_if_due();
		}
		for (int i = 0; i < frame.blocks_per_mcu; i++, samples += 64) {
			Component &component = components[frame.components[i]];
			// Luma blocks are numbered row by row within the MCU, so block 3 with h = 2 is the
			// right one of the second row. Chroma has a single block.
			const int luma = frame.components[i] == 0 ? i : 0;
			const int block_max_zag = is_buffered
					? load_block(component, x * component.h + luma % h, mcu_rows_done * component.v + luma / h)
					: decode_block(component);
			if (error_code != 0) {
				return;
			}
			transform_block(block_max_zag, samples);
		}
	}
	mcu_rows_done++;
	if (!is_buffered && lines_left <= 8 * v) {
		prime_bits(false);
		process_markers();
	}
	mcu_lines_left = 8 * v;
}

// Returns 0 with a line, 1 after the last one and -1 on an error. Each call overwrites the same
// buffer, so the caller must use or copy a line before the next call.
int jpeg_decoder::decode(const uint8_t **r_scan_line, uint32_t *r_length) {
	if (error_code != 0 || !is_ready) {
		return -1;
	}
	if (lines_left == 0) {
		return 1;
	}
	*r_scan_line = scan_line.get();
	*r_length = uint32_t(width * (component_count == 1 ? 1 : 4));
	if (components[0].samples) {
		convert_samples();
		lines_left--;
		return 0;
	}
	// The last line of a row of MCUs takes chroma from the next row.
	const bool is_early = components[0].v == 2 && !(flags & FLAG_BOX_CHROMA_FILTERING) && mcu_lines_left == 1 && lines_left > 1;
	const int row = mcu_lines_left == 0 ? 0 : 8 * components[0].v - mcu_lines_left;
	if (is_early || mcu_lines_left == 0) {
		m_pSample_buf.swap(sample_buf_prev);
		fetch_row();
		if (error_code != 0) {
			return -1;
		}
	}
	convert_line(row);
	if (!is_early) {
		mcu_lines_left--;
	}
	lines_left--;
	return 0;
}

void jpeg_decoder::convert_samples() {
	const int y = height - lines_left;
	const uint8_t *lines[MAX_COMPONENTS] = {};
	for (int i = 0; i < component_count; i++) {
		const Component &component = components[i];
		lines[i] = &component.samples[size_t(y * component.v / max_v) * component.blocks_across * 8];
	}
	uint8_t *pixel = scan_line.get();
	for (int x = 0; x < width; x++, pixel += 4) {
		for (int i = 0; i < component_count; i++) {
			pixel[i] = lines[i][x * components[i].h / max_h];
		}
		if (colors == YCC || colors == YCCK) {
			// All three must be read before `pixel` is overwritten with colours.
			const int l = pixel[0], b = pixel[1], r = pixel[2];
			pixel[0] = clamp(l + crr[r]);
			pixel[1] = clamp(l + ((crg[r] + cbg[b]) >> 16));
			pixel[2] = clamp(l + cbb[b]);
		}
		if (component_count == 4) {
			// Brings both kinds of file to 255 for no ink. Colour and black are then multiplied:
			// 200 and 128 give (25600 + 127) / 255 = 100.
			const int black = adobe_transform < 0 ? 255 - pixel[3] : pixel[3];
			for (int i = 0; i < 3; i++) {
				const int ink_free = adobe_transform < 0 || colors == YCCK ? 255 - pixel[i] : pixel[i];
				pixel[i] = uint8_t((ink_free * black + 127) / 255);
			}
		}
		// Comes last, as this byte held black until now.
		pixel[3] = 255;
	}
}

void jpeg_decoder::convert_line(int p_row) {
	const int h = components[0].h, v = components[0].v;
	const int mcu_size = frame.blocks_per_mcu * 64;
	const bool is_box = flags & FLAG_BOX_CHROMA_FILTERING;
	const bool is_filtered_down = v == 2 && !is_box, is_filtered_across = h == 2 && !is_box;
	const int y = height - lines_left;
	const bool is_between_rows = is_filtered_down && lines_left > 1;

	const uint8_t *luma = (is_between_rows && p_row == 15 ? sample_buf_prev : m_pSample_buf).get();
	luma += (p_row >> 3) * h * 64 + (p_row & 7) * 8;
	uint8_t *pixel = scan_line.get();
	if (component_count == 1) {
		for (int x = 0; x < width; x++) {
			pixel[x] = luma[(x >> 3) * mcu_size + (x & 7)];
		}
		return;
	}

	// Chroma between two lines, then between two columns, in quarters.
	int upper_line = p_row / v, lower_line = upper_line, upper_weight = 4;
	const uint8_t *upper = m_pSample_buf.get(), *lower = upper;
	if (is_filtered_down) {
		upper_line = (y - 1) >> 1;
		lower_line = std::min(upper_line + 1, height == 1 ? 0 : (height >> 1) - 1);
		upper_weight = y & 1 ? 3 : 1;
		if (is_between_rows && upper_line >= 0 && (p_row == 0 || p_row == 15)) {
			upper = sample_buf_prev.get();
		}
		upper_line = std::max(upper_line, 0);
	}
	const int chroma_width = frame.mcus_across * 8;
	uint16_t *cb = chroma_line.get(), *cr = cb + chroma_width;
	for (int x = 0; x < chroma_width; x++) {
		// Cb follows the luma blocks of its MCU, and Cr lies 64 samples further on.
		const int offset = (x >> 3) * mcu_size + h * v * 64 + (x & 7);
		const int upper_offset = offset + (upper_line & 7) * 8, lower_offset = offset + (lower_line & 7) * 8;
		cb[x] = uint16_t(upper[upper_offset] * upper_weight + lower[lower_offset] * (4 - upper_weight));
		cr[x] = uint16_t(upper[upper_offset + 64] * upper_weight + lower[lower_offset + 64] * (4 - upper_weight));
	}

	const int last = width == 1 ? 0 : (width >> 1) - 1;
	for (int x = 0; x < width; x++, pixel += 4) {
		int left = x / h, right = left, left_weight = 4;
		// Columns are weighted like the lines above. The ends are clamped, so the outermost pixels
		// use a single chroma column.
		if (is_filtered_across) {
			left = (x - 1) >> 1;
			right = std::min(left + 1, last);
			left = std::max(left, 0);
			left_weight = x & 1 ? 3 : 1;
		}
		// Quarters times quarters make sixteenths, and 8 rounds them. With 400 and 440 and a
		// weight of 3 this is (1200 + 440 + 8) >> 4 = 103. Without smoothing the weights 4 and 4
		// give back the sample itself.
		const int b = (cb[left] * left_weight + cb[right] * (4 - left_weight) + 8) >> 4;
		const int r = (cr[left] * left_weight + cr[right] * (4 - left_weight) + 8) >> 4;
		const int block_x = x >> 3;
		// With h = v = 2, x = 27 lies in block 3, which is the second block of MCU 1: 384 + 64 + 3
		// = 451.
		const int l = luma[block_x / h * mcu_size + block_x % h * 64 + (x & 7)];
		pixel[0] = clamp(l + crr[r]);
		pixel[1] = clamp(l + ((crg[r] + cbg[b]) >> 16));
		pixel[2] = clamp(l + cbb[b]);
		pixel[3] = 255;
	}
}

} // namespace jpgd
