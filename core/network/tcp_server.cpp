#include "core/network/tcp_server.h"

#include "core/object/class_db.h"

TCP_Server::TCP_Server() : _sock(NetSocket::create()) {}

Error TCP_Server::listen(uint16_t p_port, const IP_Address &p_bind_address) {
	FAIL_IF_V(!_sock.is_valid(), ERR_UNAVAILABLE);
	FAIL_IF_V(_sock->is_open(), ERR_ALREADY_IN_USE);
	FAIL_IF_V(!p_bind_address.is_valid() && !p_bind_address.is_wildcard(), ERR_INVALID_PARAMETER);

	IP::Type ip_type = p_bind_address.is_wildcard() ? IP::TYPE_ANY : p_bind_address.is_ipv4() ? IP::TYPE_IPV4 : IP::TYPE_IPV6;
	const Error err = _sock->open(NetSocket::TYPE_TCP, ip_type);
	FAIL_IF_V(err != OK, ERR_CANT_CREATE);
	_sock->set_blocking_enabled(false);
	_sock->set_reuse_address_enabled(true);
	if (_sock->bind(p_bind_address, p_port) != OK) {
		_sock->close();
		return ERR_ALREADY_IN_USE;
	}
	if (_sock->listen(MAX_PENDING_CONNECTIONS) != OK) {
		_sock->close();
		return FAILED;
	}
	return OK;
}

bool TCP_Server::is_listening() const {
	FAIL_IF_V(!_sock.is_valid(), false);
	return _sock->is_open();
}

bool TCP_Server::is_connection_available() const {
	FAIL_IF_V(!_sock.is_valid(), false);
	return _sock->is_open() && _sock->poll(NetSocket::POLL_TYPE_IN, 0) == OK;
}

Ref<StreamPeerTCP> TCP_Server::take_connection() {
	Ref<StreamPeerTCP> connection;
	if (!is_connection_available()) {
		return connection;
	}
	IP_Address ip;
	uint16_t port = 0;
	const Ref<NetSocket> accepted = _sock->accept(ip, port);
	if (accepted.is_valid()) {
		connection.instance();
		connection->accept_socket(accepted, ip, port);
	}
	return connection;
}

void TCP_Server::stop() {
	if (_sock.is_valid()) {
		_sock->close();
	}
}

void TCP_Server::_bind_methods() {
	ClassDB::bind_method({ "listen", "port", "bind_address" }, &TCP_Server::listen, "*");
	ClassDB::bind_method({ "is_connection_available" }, &TCP_Server::is_connection_available);
	ClassDB::bind_method({ "is_listening" }, &TCP_Server::is_listening);
	ClassDB::bind_method({ "take_connection" }, &TCP_Server::take_connection);
	ClassDB::bind_method({ "stop" }, &TCP_Server::stop);
}
