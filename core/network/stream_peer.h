// A two-way stream of bytes, and typed values on top of it.
//
//	peer->put_u32(items.size());
//	peer->put_utf8_string("name");          a 32-bit length, then the bytes
//	peer->put_var(dictionary);              a 32-bit length, then the value's binary form
//
// `big_endian` orders the numbers and lengths, never what is inside strings and values. Typed writes tell nothing about failure,
// and a read that fails gives zeros for what did not come; ask the stream itself. A stream belongs to one thread at a time.
#pragma once

#include "core/object/reference.h"

class StreamPeer : public Reference {
	OBJECT_CLASS(StreamPeer, Reference);

	bool big_endian = false;

	template <typename T>
	void _put_number(T p_value);
	template <typename T>
	T _get_number();
	Error _get_bytes(int p_bytes, PoolByteArray &r_bytes);

	Error _put_data(const PoolByteArray &p_data);
	Array _put_partial_data(const PoolByteArray &p_data);
	Array _get_data(int p_bytes);
	Array _get_partial_data(int p_bytes);

protected:
	static void _bind_methods();

public:
	// All the bytes, or a failure.
	virtual Error put_data(const uint8_t *p_data, int p_bytes) = 0;
	// What goes or is there now.
	virtual Error put_partial_data(const uint8_t *p_data, int p_bytes, int &r_sent) = 0;
	virtual Error get_data(uint8_t *p_buffer, int p_bytes) = 0;
	virtual Error get_partial_data(uint8_t *p_buffer, int p_bytes, int &r_received) = 0;
	virtual int get_available_bytes() const = 0;

	void set_big_endian(bool p_enable) { big_endian = p_enable; }
	bool is_big_endian_enabled() const { return big_endian; }

	void put_8(int8_t p_value);
	void put_u8(uint8_t p_value);
	void put_16(int16_t p_value);
	void put_u16(uint16_t p_value);
	void put_32(int32_t p_value);
	void put_u32(uint32_t p_value);
	void put_64(int64_t p_value);
	void put_u64(uint64_t p_value);
	void put_float(float p_value);
	void put_double(double p_value);
	// The low 8 bits of each character.
	void put_string(const String &p_string);
	void put_utf8_string(const String &p_string);
	void put_var(const Variant &p_variant, bool p_full_objects = false);

	int8_t get_8();
	uint8_t get_u8();
	int16_t get_16();
	uint16_t get_u16();
	int32_t get_32();
	uint32_t get_u32();
	int64_t get_64();
	uint64_t get_u64();
	float get_float();
	double get_double();
	// Without a size, the length comes first. Text ends at a zero; what is behind it is dropped.
	String get_string(int p_bytes = -1);
	String get_utf8_string(int p_bytes = -1);
	Variant get_var(bool p_allow_objects = false);
};

// A stream over bytes in memory, with one position for reading and writing.
class StreamPeerBuffer : public StreamPeer {
	OBJECT_CLASS(StreamPeerBuffer, StreamPeer);

	PoolByteArray data;
	// Behind the end after `resize` has cut the bytes there.
	int pointer = 0;

	Error _resize(int p_size);

protected:
	static void _bind_methods();

public:
	Error put_data(const uint8_t *p_data, int p_bytes) override;
	Error put_partial_data(const uint8_t *p_data, int p_bytes, int &r_sent) override;
	Error get_data(uint8_t *p_buffer, int p_bytes) override;
	Error get_partial_data(uint8_t *p_buffer, int p_bytes, int &r_received) override;
	int get_available_bytes() const override { return data.size() - pointer; }

	void seek(int p_pos);
	int get_size() const { return data.size(); }
	int get_position() const { return pointer; }
	void resize(int p_size) { _resize(p_size); }
	void clear();

	void set_data_array(const PoolByteArray &p_data);
	PoolByteArray get_data_array() const { return data; }
	// The same bytes, from the start and little-endian.
	Ref<StreamPeerBuffer> duplicate() const;
};
