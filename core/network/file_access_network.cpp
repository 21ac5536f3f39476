/*
 * Gives the program read access to resource files that lie on a server, over one TCP connection.
 * `mount` logs in, starts the reader thread and then puts `FileAccessNetwork` behind resource
 * files. Questions about a path are sent by the asking thread, which sleeps until the reader
 * thread delivers the answer; page requests are queued, and the reader thread sends them in
 * batches. Answers find their file by its identifier. Locks are taken in the order `socket_lock`,
 * `page_lock`, `pending_lock`, and a thread that holds a later one must not ask for an earlier
 * one.
 */
#include "core/network/file_access_network.h"

#include "core/engine/os.h"
#include "core/engine/project_settings.h"

FileAccessNetworkClient::FileAccessNetworkClient() {
	singleton = this;
	connection.instance();
}

FileAccessNetworkClient::~FileAccessNetworkClient() {
	// Set before the post, so that the thread sees it on waking. A thread in the middle of an
	// answer looks at it between its short waits.
	stop_requested = true;
	wake_signal.post();
	if (reader_thread.is_started()) {
		reader_thread.wait_to_finish();
	}
	if (former_create_func) {
		FileAccess::set_create_func(FileAccess::ACCESS_RESOURCES, former_create_func);
	}
	singleton = nullptr;
}

Error FileAccessNetworkClient::mount(const String &p_address, const String &p_password) {
	FAIL_IF_V(singleton, ERR_ALREADY_IN_USE);
	// An address in brackets has colons of its own.
	const int colon = p_address.find_char(':', MAX(p_address.find_char(']'), 0));
	const String host = p_address.substr(0, colon);
	// `host:7000` gives port 7000; without a colon the default port is used.
	const int port = colon >= 0 ? p_address.substr(colon + 1).get_slicec(':', 0).to_int() : DEFAULT_PORT;
	// Has to precede the first file, whose constructor reads these settings.
	FileAccessNetwork::configure();
	FileAccessNetworkClient *client = memnew(FileAccessNetworkClient);
	const Error err = client->connect(host, port, p_password);
	if (err != OK) {
		OS::get_singleton()->printerr("Could not connect to remotefs: %s:%i.\n", host.utf8().get_data(), port);
		// Deleting resets `singleton`, so a later `mount` can try again.
		memdelete(client);
		return err;
	}
	// Taken over only once the connection works; the destructor puts the former function back.
	client->former_create_func = FileAccess::get_create_func(FileAccess::ACCESS_RESOURCES);
	FileAccess::set_create_func(FileAccess::ACCESS_RESOURCES, []() -> FileAccess * { return memnew(FileAccessNetwork); });
	return OK;
}

Error FileAccessNetworkClient::connect(const String &p_host, int p_port, const String &p_password) {
	const IP_Address ip = p_host.is_valid_ip_address() ? IP_Address(p_host) : IP::get_singleton()->resolve_hostname(p_host);
	const Error err = connection->connect_to_host(ip, uint16_t(p_port));
	FAIL_IF_V(err != OK, err, "Cannot connect to host with IP: " + String(ip) + " and port: " + itos(p_port));
	while (connection->get_status() == StreamPeerTCP::STATUS_CONNECTING) {
		connection->wait(NetSocket::POLL_TYPE_OUT, 1);
	}
	if (connection->get_status() != StreamPeerTCP::STATUS_CONNECTED) {
		return ERR_CANT_CONNECT;
	}
	connection->set_no_delay(true);

	// The password goes first, and the server answers with a number: 0 lets the client in.
	connection->put_utf8_string(p_password);
	const int patience = ProjectSettings::get_singleton()->get_setting("network/limits/tcp/connect_timeout_seconds");
	FAIL_IF_V(connection->wait(NetSocket::POLL_TYPE_IN, patience) != OK, ERR_TIMEOUT, "The file server doesn't answer.");
	uint32_t refusal = 0;
	if (_receive_number(refusal) != OK) {
		return ERR_CANT_CONNECT;
	}
	if (refusal != 0) {
		return ERR_INVALID_PARAMETER;
	}
	// Started last: until here the calling thread reads the socket itself.
	reader_thread.start([](void *p_client) { static_cast<FileAccessNetworkClient *>(p_client)->_thread_func(); }, this);
	return OK;
}

// Waits in short turns: a silent server must not keep the program from ending.
Error FileAccessNetworkClient::_receive(uint8_t *r_bytes, int p_count) {
	for (int done = 0; done < p_count;) {
		int received = 0;
		const Error err = connection->get_partial_data(r_bytes + done, p_count - done, received);
		if (err != OK) {
			return err;
		}
		if (stop_requested) {
			return ERR_SKIP;
		}
		if (received == 0) {
			connection->wait(NetSocket::POLL_TYPE_IN, 1);
		}
		done += received;
	}
	return OK;
}

template <typename T>
Error FileAccessNetworkClient::_receive_number(T &r_number) {
	// Fills the number's own bytes, so it has to arrive in this machine's byte order.
	return _receive(reinterpret_cast<uint8_t *>(&r_number), sizeof(r_number));
}

void FileAccessNetworkClient::_thread_func() {
	// A request gives one post, and a round reads at most one answer. Three queued blocks can go
	// out together in one round, which reads the first answer; two more rounds read the others.
	for (wake_signal.wait(); !stop_requested; wake_signal.wait()) {
		const MutexLock lock(socket_lock);
		_send_pending_blocks();
		// A file that was closed has taken back its requests, but not their posts.
		if (unanswered_count == 0) {
			continue;
		}
		--unanswered_count;
		if (_handle_response() != OK) {
			_fail_all();
			return;
		}
	}
}

void FileAccessNetworkClient::_send_pending_blocks() {
	List<BlockRequest> blocks;
	pending_lock.lock();
	// Emptied in one step, so that a thread queuing a block doesn't wait for the sending.
	blocks.swap(pending_blocks);
	pending_lock.unlock();
	if (blocks.empty()) {
		return;
	}
	Ref<StreamPeerBuffer> requests;
	requests.instance();
	for (const BlockRequest &block : blocks) {
		requests->put_32(block.id);
		requests->put_32(COMMAND_READ_BLOCK);
		requests->put_64(block.offset);
		requests->put_32(block.size);
		largest_block = MAX(largest_block, block.size);
	}
	// A failure shows when the answer is read.
	connection->put_data(requests->get_data_array().read().ptr(), requests->get_size());
	unanswered_count += blocks.size();
}

// Any failure means that nothing can be read after it.
Error FileAccessNetworkClient::_handle_response() {
	// An answer is the identifier, the kind, then fields that depend on the kind. All of them have
	// to be read, or the next answer would start at the wrong byte.
	int32_t id = 0;
	int32_t response = 0;
	Error err = _receive_number(id);
	err = err == OK ? _receive_number(response) : err;
	if (err != OK) {
		return err;
	}
	const auto *access = accesses.find(id);
	// Null when the file was destroyed or reopened under a new identifier while its pages were on
	// their way. Their bytes are still read, then dropped.
	FileAccessNetwork *file = access ? access->value() : nullptr;

	if (response == RESPONSE_DATA) {
		uint64_t offset = 0;
		uint32_t length = 0;
		err = _receive_number(offset);
		err = err == OK ? _receive_number(length) : err;
		if (err != OK) {
			return err;
		}
		FAIL_IF_V(length > uint32_t(largest_block), ERR_INVALID_DATA, "The remote file server sent more than it was asked for.");
		Vector<uint8_t> block;
		err = block.resize(int(length));
		err = err == OK ? _receive(block.ptrw(), int(length)) : err;
		if (err == OK && file) {
			file->_set_block(offset, block);
		}
		return err;
	}

	FAIL_IF_V(!file, ERR_INVALID_DATA, "The remote file server answered for a file that is not open.");
	int32_t status = OK;
	uint64_t answer = 0;
	if (response == RESPONSE_GET_MODTIME) {
		err = _receive_number(answer);
	} else if (response == RESPONSE_OPEN) {
		err = _receive_number(status);
		// The size follows only when the server could open the file.
		if (err == OK && status == OK) {
			err = _receive_number(answer);
		}
	} else if (response == RESPONSE_FILE_EXISTS) {
		uint32_t exists = 0;
		err = _receive_number(exists);
		answer = exists != 0;
	} else {
		FAIL_NOW_V(ERR_INVALID_DATA, "Unknown answer from the remote file server.");
	}
	if (err == OK) {
		file->_answer(Error(status), answer);
	}
	return err;
}

// Wakes everyone who waits for an answer that won't come.
void FileAccessNetworkClient::_fail_all() {
	// `socket_lock` is held here, so a file added later sees the flag in `_add_access`.
	is_lost = true;
	connection->disconnect_from_host();
	for (const auto &[id, file] : accesses) {
		file->_set_lost();
	}
	if (!stop_requested) {
		PRINT_ERROR("The connection to the remote file server is lost.");
	}
}

// The caller holds `socket_lock`.
Error FileAccessNetworkClient::_send(int p_id, Command p_command, const String *p_path) {
	if (is_lost) {
		return ERR_CONNECTION_ERROR;
	}
	Ref<StreamPeerBuffer> request;
	request.instance();
	request->put_32(p_id);
	request->put_32(p_command);
	if (p_path) {
		request->put_utf8_string(*p_path);
	}
	return connection->put_data(request->get_data_array().read().ptr(), request->get_size());
}

void FileAccessNetworkClient::_add_access(FileAccessNetwork *p_file) {
	const MutexLock lock(socket_lock);
	// Counts up instead of reusing numbers, which keeps late answers from reaching the wrong file.
	p_file->id = next_id++;
	accesses.insert(p_file->id, p_file);
	if (is_lost) {
		p_file->_set_lost();
	}
}

void FileAccessNetworkClient::_remove_access(const FileAccessNetwork *p_file) {
	// The reader thread handles answers under this lock: after the removal it can't be using the
	// file.
	const MutexLock lock(socket_lock);
	accesses.erase(p_file->id);
}

void FileAccessNetworkClient::_close(int p_id) {
	const MutexLock lock(socket_lock);
	// The server no longer knows the file when these would reach it.
	pending_lock.lock();
	for (auto *request = pending_blocks.front(); request;) {
		auto *next = request->next();
		if (request->get().id == p_id) {
			pending_blocks.erase(request);
		}
		request = next;
	}
	pending_lock.unlock();
	// No answer is expected, so `unanswered_count` stays as it is.
	_send(p_id, COMMAND_CLOSE);
}

void FileAccessNetworkClient::_queue_block(const BlockRequest &p_request) {
	// The caller holds `page_lock`, and the reader thread may hold `socket_lock` while it waits
	// for `page_lock`. Taking `socket_lock` here could block both forever.
	pending_lock.lock();
	pending_blocks.push_back(p_request);
	pending_lock.unlock();
	wake_signal.post();
}

void FileAccessNetwork::configure() {
	const struct {
		const char *name;
		int value;
		const char *range;
	} settings[] = {
		{ "network/remote_fs/page_size", 65536, "1,65536,1,or_greater" },
		{ "network/remote_fs/page_read_ahead", 4, "0,8,1,or_greater" },
	};
	for (const auto &s : settings) {
		global_def(s.name, s.value);
		ProjectSettings::get_singleton()->set_custom_property_info(
				s.name, PropertyInfo(Variant::INT, s.name, PROPERTY_HINT_RANGE, s.range));
	}
}

FileAccessNetwork::FileAccessNetwork() {
	// At least 1, because positions are divided by it.
	page_size = MAX(int(ProjectSettings::get_singleton()->get_setting("network/remote_fs/page_size")), 1);
	pages_ahead = ProjectSettings::get_singleton()->get_setting("network/remote_fs/page_read_ahead");
	FileAccessNetworkClient::get_singleton()->_add_access(this);
}

FileAccessNetwork::~FileAccessNetwork() {
	close();
	FileAccessNetworkClient::get_singleton()->_remove_access(this);
}

// Sends a question about a path and waits for the answer.
Error FileAccessNetwork::_ask(FileAccessNetworkClient::Command p_command, const String &p_path) {
	FileAccessNetworkClient *client = FileAccessNetworkClient::get_singleton();
	{
		// The lock spans the sending and `is_waiting`, so the answer can't be handled before the
		// file is marked as waiting.
		const MutexLock lock(client->socket_lock);
		const Error err = client->_send(id, p_command, &p_path);
		if (err != OK) {
			return err;
		}
		++client->unanswered_count;
		is_waiting = true;
	}
	client->wake_signal.post();
	response_signal.wait();
	return open_result;
}

// The caller holds `socket_lock`. Without a question the answers belong to the file's own thread.
void FileAccessNetwork::_answer(Error p_result, uint64_t p_answer) {
	// Clearing the flag gives one post for one question; the post of a stray answer would satisfy
	// a later wait.
	if (std::exchange(is_waiting, false)) {
		open_result = p_result;
		query_answer = p_answer;
		response_signal.post();
	}
}

void FileAccessNetwork::_set_lost() {
	_answer(ERR_CONNECTION_ERROR, 0);
	const MutexLock lock(page_lock);
	is_lost = true;
	// Posts only if a reader is waiting for a page, and once.
	if (std::exchange(awaited_page, -1) >= 0) {
		page_signal.post();
	}
}

Error FileAccessNetwork::_open(const String &p_path, int p_mode_flags) {
	FAIL_IF_V(p_mode_flags != READ, ERR_UNAVAILABLE);
	if (opened) {
		close();
		// A new identifier: pages of the old file may still be on their way.
		FileAccessNetworkClient::get_singleton()->_remove_access(this);
		FileAccessNetworkClient::get_singleton()->_add_access(this);
	}
	read_position = 0;
	past_end = false;
	has_read_failed = false;
	const Error err = _ask(FileAccessNetworkClient::COMMAND_OPEN_FILE, p_path);
	if (err != OK) {
		return err;
	}
	// Leaves room to add a page to the size within a signed 64-bit number.
	FAIL_IF_V(query_answer > uint64_t(INT64_MAX) - page_size, ERR_FILE_CORRUPT);
	total_size = query_answer;
	opened = true;
	return OK;
}

void FileAccessNetwork::close() {
	if (!opened) {
		return;
	}
	// Comes before `page_lock`, since it takes `socket_lock`.
	FileAccessNetworkClient::get_singleton()->_close(id);
	const MutexLock lock(page_lock);
	pages.clear();
	current_page = -1;
	current_page_bytes.clear();
	total_size = 0;
	read_position = 0;
	opened = false;
}

// A page of the wrong size wakes its reader, too, who then finds nothing.
void FileAccessNetwork::_set_block(uint64_t p_offset, const Vector<uint8_t> &p_block) {
	const MutexLock lock(page_lock);
	const int64_t page = int64_t(p_offset / page_size);
	auto *entry = pages.find(page);
	if (!entry) {
		// Not asked for, or the file was closed meanwhile.
		return;
	}
	// Cleared for a page of the wrong size as well, so that a later read asks again.
	entry->value().requested = false;
	if (awaited_page == page) {
		awaited_page = -1;
		// The woken reader still needs `page_lock`, which is free only after the bytes are stored.
		page_signal.post();
	}
	// The last page is shorter: 150000 bytes in pages of 65536 leave 150000 - 131072 = 18928 for
	// page 2.
	const uint64_t expected_size = MIN(uint64_t(page_size), total_size - page * page_size);
	FAIL_IF(uint64_t(p_block.size()) != expected_size);
	entry->value().bytes = p_block;
}

// The caller holds `page_lock`.
void FileAccessNetwork::_request_pages(int64_t p_first) const {
	// Includes the wanted page itself, even if the setting is 0. Page 5 with a setting of 4 asks
	// for pages 5 to 8, as far as the file has them.
	const int64_t end = MIN(p_first + MAX(pages_ahead, 1), _get_page_count());
	for (int64_t i = p_first; i < end; ++i) {
		Page &page = pages[i];
		if (page.bytes.empty() && !page.requested) {
			page.requested = true;
			FileAccessNetworkClient::get_singleton()->_queue_block({ id, uint64_t(i) * page_size, page_size });
		}
	}
}

bool FileAccessNetwork::_load_page(int64_t p_page) const {
	page_lock.lock();
	bool has_page = !pages[p_page].bytes.empty();
	if (!is_lost) {
		// Done even when the page is already here, to keep the following ones coming.
		_request_pages(p_page);
		if (!has_page) {
			// Set under the same lock as the request, so the answer can't pass unnoticed.
			awaited_page = p_page;
			page_lock.unlock();
			page_signal.wait();
			page_lock.lock();
			// Still empty after a page of the wrong size or a lost connection.
			has_page = !pages[p_page].bytes.empty();
		}
	}
	if (has_page) {
		current_page = p_page;
		// Kept apart from `pages`, so that `get_buffer` can read it without the lock.
		current_page_bytes = pages[p_page].bytes;
	}
	page_lock.unlock();
	return has_page;
}

int FileAccessNetwork::get_buffer(uint8_t *p_dst, int p_length) const {
	FAIL_IF_V(!p_dst && p_length > 0, -1);
	FAIL_IF_V(p_length < 0, -1);
	// `read_position` never exceeds `total_size`, so the difference can't wrap.
	if (uint64_t(p_length) > total_size - read_position) {
		past_end = true;
		p_length = int(total_size - read_position);
	}
	int done = 0;
	while (done < p_length) {
		const int64_t page = int64_t(read_position / page_size);
		if (page != current_page && !_load_page(page)) {
			has_read_failed = true;
			FAIL_NOW_V(done, "A part of a remote file could not be read.");
		}
		const int offset = int(read_position % page_size);
		// Up to the page's end at most: 10 bytes from position 65530 with pages of 65536 take 6,
		// then 4 from the next page.
		const int count = MIN(p_length - done, current_page_bytes.size() - offset);
		std::copy_n(current_page_bytes.ptr() + offset, count, p_dst + done);
		done += count;
		read_position += count;
	}
	return done;
}

uint8_t FileAccessNetwork::get_8() const {
	uint8_t byte = 0;
	get_buffer(&byte, 1);
	return byte;
}

void FileAccessNetwork::seek(uint64_t p_position) {
	FAIL_IF(!opened, "File must be opened before use.");
	// A position beyond the end is moved back to it and counts as having passed it; a later seek
	// within the file clears the mark.
	past_end = p_position > total_size;
	read_position = MIN(p_position, total_size);
}

void FileAccessNetwork::seek_end(int64_t p_position) { seek(total_size + p_position); }

uint64_t FileAccessNetwork::get_position() const {
	FAIL_IF_V(!opened, 0, "File must be opened before use.");
	return read_position;
}

uint64_t FileAccessNetwork::get_len() const {
	FAIL_IF_V(!opened, 0, "File must be opened before use.");
	return total_size;
}

bool FileAccessNetwork::eof_reached() const {
	FAIL_IF_V(!opened, false, "File must be opened before use.");
	// Set by reading or seeking beyond the end; reading exactly up to it is not enough.
	return past_end;
}

Error FileAccessNetwork::get_error() const {
	if (has_read_failed) {
		return ERR_FILE_CANT_READ;
	}
	// Reports the end as soon as it is reached, earlier than `eof_reached`.
	return read_position == total_size ? ERR_FILE_EOF : OK;
}

bool FileAccessNetwork::file_exists(const String &p_path) {
	return _ask(FileAccessNetworkClient::COMMAND_FILE_EXISTS, p_path) == OK && query_answer != 0;
}

uint64_t FileAccessNetwork::_get_modified_time(const String &p_path) {
	return _ask(FileAccessNetworkClient::COMMAND_GET_MODTIME, p_path) == OK ? query_answer : 0;
}

uint32_t FileAccessNetwork::_get_unix_permissions(const String &p_path) {
	PRINT_ERROR("Getting UNIX permissions from network drives is not implemented yet");
	return 0;
}

Error FileAccessNetwork::_set_unix_permissions(const String &p_path, uint32_t p_permissions) {
	PRINT_ERROR("Setting UNIX permissions on network drives is not implemented yet");
	return ERR_UNAVAILABLE;
}

// `_open` accepts reading only, so flushing and storing just report an error.
void FileAccessNetwork::flush() { FAIL_NOW(); }

void FileAccessNetwork::store_8(uint8_t p_dest) { FAIL_NOW(); }
