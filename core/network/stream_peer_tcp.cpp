#include "core/network/stream_peer_tcp.h"

#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "core/object/class_db.h"

StreamPeerTCP::StreamPeerTCP() : _sock(NetSocket::create()) {}

StreamPeerTCP::~StreamPeerTCP() { disconnect_from_host(); }

void StreamPeerTCP::_start_timeout() {
	const uint64_t seconds = global_def("network/limits/tcp/connect_timeout_seconds", 30);
	timeout = OS::get_singleton()->get_ticks_msec() + seconds * 1000;
}

Error StreamPeerTCP::connect_to_host(const IP_Address &p_host, uint16_t p_port) {
	FAIL_IF_V(!_sock.is_valid(), ERR_UNAVAILABLE);
	FAIL_IF_V(_sock->is_open(), ERR_ALREADY_IN_USE);
	FAIL_IF_V(!p_host.is_valid(), ERR_INVALID_PARAMETER);

	IP::Type ip_type = p_host.is_ipv4() ? IP::TYPE_IPV4 : IP::TYPE_IPV6;
	Error err = _sock->open(NetSocket::TYPE_TCP, ip_type);
	FAIL_IF_V(err != OK, FAILED);
	_sock->set_blocking_enabled(false);

	_start_timeout();
	err = _sock->connect_to_host(p_host, p_port);
	if (err != OK && err != ERR_BUSY) {
		PRINT_ERROR("Connection to remote host failed!");
		disconnect_from_host();
		return FAILED;
	}
	status = err == OK ? STATUS_CONNECTED : STATUS_CONNECTING;
	peer_host = p_host;
	peer_port = p_port;
	return OK;
}

void StreamPeerTCP::accept_socket(const Ref<NetSocket> &p_sock, const IP_Address &p_host, uint16_t p_port) {
	_sock = p_sock;
	_sock->set_blocking_enabled(false);
	_start_timeout();
	status = STATUS_CONNECTING;
	peer_host = p_host;
	peer_port = p_port;
}

void StreamPeerTCP::disconnect_from_host() {
	if (_sock.is_valid() && _sock->is_open()) {
		_sock->close();
	}
	timeout = 0;
	status = STATUS_NONE;
	peer_host = IP_Address();
	peer_port = 0;
}

bool StreamPeerTCP::is_connected_to_host() const {
	return _sock.is_valid() && _sock->is_open() && (status == STATUS_CONNECTING || status == STATUS_CONNECTED);
}

// To ask the socket to connect again is to ask how the first attempt stands.
Error StreamPeerTCP::_poll_connection() {
	FAIL_IF_V(status != STATUS_CONNECTING || !_sock.is_valid() || !_sock->is_open(), FAILED);
	const Error err = _sock->connect_to_host(peer_host, peer_port);
	if (err == OK) {
		status = STATUS_CONNECTED;
		return OK;
	}
	if (err == ERR_BUSY && OS::get_singleton()->get_ticks_msec() <= timeout) {
		return OK;
	}
	disconnect_from_host();
	status = STATUS_ERROR;
	return ERR_CONNECTION_ERROR;
}

StreamPeerTCP::Status StreamPeerTCP::get_status() {
	if (status == STATUS_CONNECTING) {
		_poll_connection();
	} else if (status == STATUS_CONNECTED) {
		// Readable without a byte to read: the other side has closed the connection.
		if (_sock->poll(NetSocket::POLL_TYPE_IN, 0) == OK && _sock->get_available_bytes() == 0) {
			disconnect_from_host();
			return status;
		}
		const Error err = _sock->poll(NetSocket::POLL_TYPE_IN_OUT, 0);
		if (err != OK && err != ERR_BUSY) {
			disconnect_from_host();
			status = STATUS_ERROR;
		}
	}
	return status;
}

void StreamPeerTCP::set_no_delay(bool p_enabled) {
	FAIL_IF(!is_connected_to_host());
	_sock->set_tcp_no_delay_enabled(p_enabled);
}

Error StreamPeerTCP::wait(NetSocket::PollType p_type, int p_timeout) const {
	FAIL_IF_V(!is_connected_to_host(), ERR_UNCONFIGURED);
	return _sock->poll(p_type, p_timeout);
}

Error StreamPeerTCP::_prepare_transfer(bool &r_connected) {
	if (status == STATUS_CONNECTING && _poll_connection() != OK) {
		return FAILED;
	}
	r_connected = status == STATUS_CONNECTED;
	return OK;
}

Error StreamPeerTCP::_wait_to_transfer(NetSocket::PollType p_type) {
	if (wait(p_type) != OK) {
		disconnect_from_host();
		return FAILED;
	}
	return OK;
}

Error StreamPeerTCP::_write(const uint8_t *p_data, int p_bytes, int &r_sent, bool p_block) {
	r_sent = 0;
	FAIL_IF_V(!_sock.is_valid(), ERR_UNAVAILABLE);
	bool connected = false;
	if (!is_connected_to_host() || _prepare_transfer(connected) != OK) {
		return FAILED;
	}
	while (connected && r_sent < p_bytes) {
		int sent = 0;
		const Error err = _sock->send(p_data + r_sent, p_bytes - r_sent, sent);
		if (err == OK) {
			r_sent += sent;
		} else if (err != ERR_BUSY) {
			disconnect_from_host();
			return FAILED;
		} else if (!p_block) {
			break;
		} else if (_wait_to_transfer(NetSocket::POLL_TYPE_OUT) != OK) {
			return FAILED;
		}
	}
	return OK;
}

Error StreamPeerTCP::_read(uint8_t *p_buffer, int p_bytes, int &r_received, bool p_block) {
	r_received = 0;
	bool connected = false;
	if (!is_connected_to_host() || _prepare_transfer(connected) != OK) {
		return FAILED;
	}
	while (connected && r_received < p_bytes) {
		int read = 0;
		const Error err = _sock->recv(p_buffer + r_received, p_bytes - r_received, read);
		if (err == OK && read == 0) {
			disconnect_from_host();
			return ERR_FILE_EOF;
		}
		if (err == OK) {
			r_received += read;
		} else if (err != ERR_BUSY) {
			disconnect_from_host();
			return FAILED;
		}
		if (!p_block) {
			break;
		}
		if (err == ERR_BUSY && _wait_to_transfer(NetSocket::POLL_TYPE_IN) != OK) {
			return FAILED;
		}
	}
	return OK;
}

Error StreamPeerTCP::put_data(const uint8_t *p_data, int p_bytes) {
	int sent;
	return _write(p_data, p_bytes, sent, true);
}

Error StreamPeerTCP::put_partial_data(const uint8_t *p_data, int p_bytes, int &r_sent) { return _write(p_data, p_bytes, r_sent, false); }

Error StreamPeerTCP::get_data(uint8_t *p_buffer, int p_bytes) {
	int received;
	return _read(p_buffer, p_bytes, received, true);
}

Error StreamPeerTCP::get_partial_data(uint8_t *p_buffer, int p_bytes, int &r_received) {
	return _read(p_buffer, p_bytes, r_received, false);
}

int StreamPeerTCP::get_available_bytes() const {
	FAIL_IF_V(!_sock.is_valid(), -1);
	return _sock->get_available_bytes();
}

Error StreamPeerTCP::_connect_bind(const String &p_address, int p_port) {
	const IP_Address ip = p_address.is_valid_ip_address() ? IP_Address(p_address) : IP::get_singleton()->resolve_hostname(p_address);
	return ip.is_valid() ? connect_to_host(ip, uint16_t(p_port)) : ERR_CANT_RESOLVE;
}

void StreamPeerTCP::_bind_methods() {
	ClassDB::bind_method({ "connect_to_host", "host", "port" }, &StreamPeerTCP::_connect_bind);
	ClassDB::bind_method({ "is_connected_to_host" }, &StreamPeerTCP::is_connected_to_host);
	ClassDB::bind_method({ "get_status" }, &StreamPeerTCP::get_status);
	ClassDB::bind_method({ "get_connected_host" }, &StreamPeerTCP::_get_connected_host_bind);
	ClassDB::bind_method({ "get_connected_port" }, &StreamPeerTCP::get_connected_port);
	ClassDB::bind_method({ "disconnect_from_host" }, &StreamPeerTCP::disconnect_from_host);
	ClassDB::bind_method({ "set_no_delay", "enabled" }, &StreamPeerTCP::set_no_delay);

	BIND_ENUM_CONSTANT(STATUS_NONE);
	BIND_ENUM_CONSTANT(STATUS_CONNECTING);
	BIND_ENUM_CONSTANT(STATUS_CONNECTED);
	BIND_ENUM_CONSTANT(STATUS_ERROR);
}
