# A script that makes its own key and certificate, and both ends of an encrypted connection.
extends SceneTree

func _init():
	var crypto = Crypto.new()
	var key = crypto.generate_rsa(2048)
	var certificate = crypto.generate_self_signed_certificate(key, "CN=player.test,O=players")
	print(crypto.generate_random_bytes(5000).size(), " ", key.get_class(), " ", certificate.get_class())
	print(ResourceSaver.save("user://test.key", key), " ", certificate.save("user://test.crt"))
	key = load("user://test.key")
	certificate = load("user://test.crt")
	print(key is CryptoKey, " ", certificate is X509Certificate)

	var listener = TCP_Server.new()
	var port = 20000 + OS.get_process_id() % 10000
	while listener.listen(port, "127.0.0.1") != OK:
		port += 1
	var tcp = StreamPeerTCP.new()
	tcp.connect_to_host("127.0.0.1", port)
	while !listener.is_connection_available():
		pass
	var server = StreamPeerSSL.new()
	var client = StreamPeerSSL.new()
	server.blocking_handshake = false
	client.blocking_handshake = false
	print(server.accept_stream(listener.take_connection(), key, certificate), " ", server.get_status())
	print(client.connect_to_stream(tcp), " ", client.get_status())
	while client.get_status() == StreamPeerSSL.STATUS_HANDSHAKING:
		server.poll()
		client.poll()
	client.put_var({"a": [1, 2.5]})
	print(client.get_status(), " ", server.get_var())

	print(DTLSServer.new().setup(key, certificate), " ", PacketPeerDTLS.new().get_status())
	quit()
