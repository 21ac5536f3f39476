// Reads "res://" from a file server over TCP, so that a device runs a project that lies elsewhere.
//
//	if (FileAccessNetworkClient::mount("192.168.1.20:6010", password) == OK) ...   from here on every "res://" file is remote
//	memdelete(FileAccessNetworkClient::get_singleton());                           at the very end, after the last file is closed
//
// Files come in pages, when they are read and some pages ahead. All of them share one connection. Any thread may open files and
// waits for the answers that the client's own thread takes from the connection. When the connection is lost, every call that
// waits and every later one fails.
#pragma once

#include "core/containers/map.h"
#include "core/files/file_access.h"
#include "core/network/stream_peer_tcp.h"

class FileAccessNetwork;

class FileAccessNetworkClient {
	friend class FileAccessNetwork;

	static constexpr int DEFAULT_PORT = 6010;

	enum Command : int {
		COMMAND_OPEN_FILE,
		COMMAND_READ_BLOCK,
		COMMAND_CLOSE,
		COMMAND_FILE_EXISTS,
		COMMAND_GET_MODTIME,
	};

	enum Response : int {
		RESPONSE_OPEN,
		RESPONSE_DATA,
		RESPONSE_FILE_EXISTS,
		RESPONSE_GET_MODTIME,
	};

	struct BlockRequest {
		int id;
		uint64_t offset;
		int size;
	};

	static inline FileAccessNetworkClient *singleton = nullptr;

	// Locks are taken in this order: `socket_lock`, a file's `page_lock`, `pending_lock`.
	Mutex socket_lock;
	Mutex pending_lock;

	// Under `socket_lock`. The reader holds it for a whole answer.
	Ref<StreamPeerTCP> connection;
	Map<int, FileAccessNetwork *> accesses;
	int next_id = 0;
	// Requests that were sent and will be answered.
	int unanswered_count = 0;
	// The most bytes that one answer may bring.
	int largest_block = 0;
	bool is_lost = false;

	// Under `pending_lock`.
	List<BlockRequest> pending_blocks;

	// Posted for every request that will be answered, so at least as often as there are answers to read.
	Semaphore wake_signal;
	std::atomic<bool> stop_requested = false;
	Thread reader_thread;
	// What "res://" was before.
	FileAccess::CreateFunc former_create_func = nullptr;

	void _thread_func();
	void _send_pending_blocks();
	Error _handle_response();
	Error _receive(uint8_t *r_bytes, int p_count);
	template <typename T>
	Error _receive_number(T &r_number);
	void _fail_all();

	Error _send(int p_id, Command p_command, const String *p_path = nullptr);
	void _add_access(FileAccessNetwork *p_file);
	void _remove_access(const FileAccessNetwork *p_file);
	void _close(int p_id);
	void _queue_block(const BlockRequest &p_request);

public:
	// Null when all files are local.
	static FileAccessNetworkClient *get_singleton() { return singleton; }

	FileAccessNetworkClient();
	~FileAccessNetworkClient();
	FileAccessNetworkClient(const FileAccessNetworkClient &) = delete;
	FileAccessNetworkClient &operator=(const FileAccessNetworkClient &) = delete;

	Error connect(const String &p_host, int p_port, const String &p_password = "");

	// Creates the client for "host" or "host:port" and lets it serve "res://". On failure there is none.
	static Error mount(const String &p_address, const String &p_password);
};

// One remote file, for reading only.
class FileAccessNetwork : public FileAccess {
	friend class FileAccessNetworkClient;

	struct Page {
		// Asked for, and on its way.
		bool requested = false;
		Vector<uint8_t> bytes;
	};

	// Posted by the reader when the answer to `_ask` is there, and when the page that is waited for is, or never will be.
	Semaphore response_signal;
	mutable Semaphore page_signal;
	// Guards what the reader changes: the pages, which of them is awaited, and whether the connection is lost.
	Mutex page_lock;
	mutable Map<int64_t, Page> pages;
	mutable int64_t awaited_page = -1;
	bool is_lost = false;

	bool opened = false;
	uint64_t total_size = 0;
	mutable uint64_t read_position = 0;
	mutable bool past_end = false;
	mutable bool has_read_failed = false;
	int id = -1;
	// The page that was last read from, and its bytes: reading on in it takes no lock.
	mutable int64_t current_page = -1;
	mutable Vector<uint8_t> current_page_bytes;
	int page_size = 0;
	int pages_ahead = 0;

	// Answers, written by the reader.
	bool is_waiting = false;
	Error open_result = OK;
	uint64_t query_answer = 0;

	int64_t _get_page_count() const { return int64_t((total_size + page_size - 1) / page_size); }
	Error _ask(FileAccessNetworkClient::Command p_command, const String &p_path);
	void _answer(Error p_result, uint64_t p_answer);
	void _set_block(uint64_t p_offset, const Vector<uint8_t> &p_block);
	void _set_lost();
	void _request_pages(int64_t p_first) const;
	bool _load_page(int64_t p_page) const;

protected:
	uint32_t _get_unix_permissions(const String &p_path) override;
	Error _set_unix_permissions(const String &p_path, uint32_t p_permissions) override;
	uint64_t _get_modified_time(const String &p_path) override;

public:
	FileAccessNetwork();
	~FileAccessNetwork() override;

	// Defines the project's settings for remote files.
	static void configure();

	Error _open(const String &p_path, int p_mode_flags) override;
	void close() override;
	bool is_open() const override { return opened; }

	void seek(uint64_t p_position) override;
	void seek_end(int64_t p_position) override;
	uint64_t get_position() const override;
	uint64_t get_len() const override;
	bool eof_reached() const override;
	Error get_error() const override;
	bool file_exists(const String &p_path) override;

	uint8_t get_8() const override;
	int get_buffer(uint8_t *p_dst, int p_length) const override;

	void flush() override;
	void store_8(uint8_t p_dest) override;
};
