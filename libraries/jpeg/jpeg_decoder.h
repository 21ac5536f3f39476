// Decodes JPEG pictures line by line: baseline, extended sequential and progressive ones of 8 bits, with any of the usual colours.
// Whoever makes a decoder keeps its stream alive. The first failure sticks: its code stays and every later call fails.
#pragma once

#include <cstdint>
#include <memory>

namespace jpgd {

class jpeg_decoder_stream {
public:
	virtual ~jpeg_decoder_stream() = default;
	// The count of bytes copied, or -1. `r_eof` tells that none follow.
	virtual int read(uint8_t *p_buffer, int p_max_bytes, bool *r_eof) = 0;
};

// The memory stays the caller's.
class jpeg_decoder_mem_stream : public jpeg_decoder_stream {
	const uint8_t *data;
	uint32_t offset = 0;
	uint32_t size;

public:
	jpeg_decoder_mem_stream(const uint8_t *p_data, uint32_t p_size) : data(p_data), size(p_size) {}
	int read(uint8_t *p_buffer, int p_max_bytes, bool *r_eof) override;
};

class jpeg_decoder {
public:
	enum Flags : uint32_t {
		FLAG_BOX_CHROMA_FILTERING = 1,
		FLAG_DISABLE_SIMD = 2, // Take the 32-bit transform, whose samples differ a little.
	};

	// Reads up to the frame header; `get_error_code` tells whether that went well.
	jpeg_decoder(jpeg_decoder_stream *p_stream, uint32_t p_flags);

	int get_error_code() const { return error_code; }
	int get_width() const { return width; }
	int get_height() const { return height; }
	int get_num_components() const { return component_count; }

	// 0 or -1. Reads all of a picture that doesn't come line by line.
	int begin_decoding();
	// 0, 1 after the last line, or -1. The line is valid until the next call: a byte a pixel, or red, green, blue and 255.
	int decode(const uint8_t **r_scan_line, uint32_t *r_length);

private:
	static constexpr int JPGD_HUFF_CODE_SIZE_MAX_LENGTH = 256;
	static constexpr int IN_BUF_SIZE = 8192;
	static constexpr int PUT_BACK_SIZE = 64;
	static constexpr int MAX_COMPONENTS = 4;
	static constexpr int MAX_BLOCKS_PER_MCU = 10;

	struct HuffmanTable {
		bool is_defined = false;
		uint8_t counts[17];
		uint8_t values[256];
		uint8_t code_size[JPGD_HUFF_CODE_SIZE_MAX_LENGTH];
		// By the next 8 bits: a symbol, or a node of the tree as -1 - node for the codes that are longer.
		int16_t look_up[256];
		int16_t tree[256][2];
	};

	struct Component {
		int id;
		int h, v; // Blocks in an MCU.
		int quant_table;
		int dc_table, ac_table;
		uint32_t predictor; // Wraps around in damaged files.
		bool is_scanned;
		int blocks_across, blocks_down;			 // Of what follows, which only buffered pictures have.
		std::unique_ptr<int16_t[]> coefficients; // Sequential ones are multiplied already.
		std::unique_ptr<uint8_t[]> samples;		 // Line by line, when the picture isn't plain.
	};

	// How the blocks of a scan follow each other.
	struct Layout {
		int mcus_across, mcus_down;
		int blocks_per_mcu;
		int components[MAX_BLOCKS_PER_MCU];
	};

	struct Scan {
		int component_count;
		int components[MAX_COMPONENTS];
		int spectral_start, spectral_end;
		int successive_high, successive_low;
		Layout layout;
	};

	// What the components are. Adobe's programs store CMYK inverted.
	enum Colors { GREY, YCC, RGB, CMYK, YCCK };

	using BlockDecoder = void (jpeg_decoder::*)(Component &, int16_t *);

	jpeg_decoder_stream *stream;
	uint32_t flags;
	int error_code = 0;
	bool is_ready = false;
	bool is_progressive = false;
	bool is_buffered = false; // The coefficients of all scans are kept until the end.

	int width = 0, height = 0;
	int component_count = 0;
	Component components[MAX_COMPONENTS] = {};
	int max_h = 1, max_v = 1;
	bool has_jfif = false;
	int adobe_transform = -1; // Negative without a segment by Adobe.
	Colors colors = GREY;
	bool is_quant_defined[4] = {};
	uint16_t quant[4][64] = {}; // In zigzag order.
	HuffmanTable huffman[8];	// Four for DC, four for AC.

	Layout frame = {};
	Scan scan = {};
	uint32_t eob_run = 0;
	int restart_interval = 0;
	int restarts_left = 0;
	int next_restart = 0;

	uint8_t in_buf[PUT_BACK_SIZE + IN_BUF_SIZE];
	uint8_t *in_position = in_buf + PUT_BACK_SIZE;
	int in_left = 0;
	bool is_eof = false;
	bool is_second_end_byte = false;
	bool is_entropy_coded = false; // Markers stop the bits.
	uint32_t m_bit_buf = 0;		   // The next bit is the highest one.
	int m_bits_left = 0;		   // Until 16 more are due; as many again are held behind them.

	alignas(16) int16_t block[64];
	int m_max_blocks_per_row = 0;
	std::unique_ptr<uint8_t[]> m_pSample_buf;
	std::unique_ptr<uint8_t[]> sample_buf_prev;
	std::unique_ptr<uint8_t[]> scan_line;
	std::unique_ptr<uint16_t[]> chroma_line; // All of Cb, then all of Cr, each sample four times its value.
	int lines_left = 0;
	int mcu_lines_left = 0;
	int mcu_rows_done = 0;
	int crr[256], cbb[256], crg[256], cbg[256];

	bool fail(int p_code);
	template <typename T>
	bool allocate(std::unique_ptr<T[]> &r_buffer, size_t p_count);

	int get_char(bool *r_is_padding);
	void put_back(uint8_t p_byte);
	int get_entropy_byte();
	void prime_bits(bool p_is_entropy_coded);
	uint32_t get_bits(int p_count);

	void find_start();
	void read_other_segment(int p_marker, int p_length);
	int process_markers();
	void read_huffman_tables();
	void read_quant_tables();
	void read_frame();
	bool read_scan();
	bool set_layout();
	bool start_scan();
	bool build(HuffmanTable &r_table);
	int decode_symbol(const HuffmanTable &p_table);
	int get_signed(int p_size);
	void restart();
	void restart_if_due();

	bool is_plain() const;
	void find_colors();
	void set_up_frame();
	void set_up_lines();
	void make_samples();
	void decode_scans();
	void decode_scan(BlockDecoder p_decoder);
	void decode_sequential(Component &p_component, int16_t *p_block);
	void decode_dc_first(Component &p_component, int16_t *p_block);
	void decode_dc_refine(Component &p_component, int16_t *p_block);
	void decode_ac_first(Component &p_component, int16_t *p_block);
	void decode_ac_refine(Component &p_component, int16_t *p_block);
	void refine(int16_t &r_coefficient);

	int decode_block(Component &p_component);
	int load_block(const Component &p_component, int p_x, int p_y);
	void fetch_row();
	void transform_block(int p_count, uint8_t *r_samples);
	void convert_line(int p_row);
	void convert_samples();
};

} // namespace jpgd
