# WebSockets between players of one process: plain messages, encryption, the multiplayer mode, and handlers that leave.
extends SceneTree

var port = 20000 + OS.get_process_id() % 10000
var server
var clients = []
var heard = []
var ids = []

func hear(a, b = null, c = null, d = null):
	heard.append([a, b, c, d])

# Ids are random.
func name_of(word):
	return "#%d" % ids.find(word) if typeof(word) == TYPE_INT and word in ids else str(word)

func listen_to(object, signals):
	for what in signals:
		object.connect(what, self, "hear", [what])
	return object

func make_server():
	server = WebSocketServer.new()
	server.connect("client_connected", self, "came")
	server.connect("peer_connected", self, "came", [""])
	listen_to(server, ["client_connected", "client_disconnected", "client_close_request", "peer_connected", "peer_disconnected"])

func came(id, _protocol):
	ids.append(id)

func make_client():
	var client = listen_to(WebSocketClient.new(), ["connection_established", "connection_closed", "connection_error",
			"server_close_request", "connection_succeeded", "connection_failed"])
	clients.append(client)
	return client

# Without a rest at first: the server gives clients a second to introduce themselves, which may be short on a busy machine.
func poll(until, limit = 6000):
	var done = false
	for i in limit:
		server.poll()
		for client in clients:
			client.poll()
		# Once more for what follows from it.
		if done:
			return
		done = call(until)
		if i > 2000:
			OS.delay_msec(1)
	print("  waited in vain for ", until)

# Each with the signal's name at the end; in which order different players hear is open.
func tell():
	var lines = []
	for words in heard:
		var line = ""
		for word in words:
			line += "" if word == null else name_of(word) + " "
		lines.append(line.strip_edges())
	lines.sort()
	print("  ", PoolStringArray(lines).join("; "))
	heard = []

func all_settled():
	for client in clients:
		if client.get_connection_status() == NetworkedMultiplayerPeer.CONNECTION_CONNECTING:
			return false
	return true

func has_server_heard():
	for id in ids:
		if server.has_peer(id) and server.get_peer(id).get_available_packet_count() > 0:
			return true
	return false

func has_client_heard():
	return clients[0].get_peer(1).get_available_packet_count() > 0

func has_client_read():
	if has_client_heard():
		print("  ", clients[0].get_peer(1).get_packet().get_string_from_utf8())
		return true
	return false

func are_all_gone():
	for id in ids:
		if server.has_peer(id):
			return false
	return true

func reset():
	server.stop()
	clients = []
	ids = []
	heard = []

func talk(scheme):
	var client = clients[0]
	print(scheme, " ", client.connect_to_url("%s://localhost:%d/room?id=7" % [scheme, port], ["chat", " play "]))
	print("  ", client.connect_to_url("ws://localhost") == ERR_ALREADY_IN_USE)
	poll("all_settled")
	var there = client.get_peer(1)
	var here = server.get_peer(ids[0])
	print("  ", client.get_connected_port() == port, " ", server.get_peer_address(ids[0]))
	there.put_var({"x": [1, 2.5]})
	poll("has_server_heard")
	print("  ", here.get_var(), " ", here.was_string_packet(), " ", here.get_available_packet_count())
	here.set_write_mode(WebSocketPeer.WRITE_MODE_TEXT)
	here.put_packet("grüße".to_utf8())
	poll("has_client_heard")
	print("  ", there.get_packet().get_string_from_utf8(), " ", there.was_string_packet())
	var large = PoolByteArray()
	large.resize(65536)
	large[65535] = 7
	there.put_packet(large)
	poll("has_server_heard")
	print("  ", here.get_packet() == large)
	client.disconnect_from_host(4001, "enough")
	poll("are_all_gone")
	tell()

func plain():
	var client = make_client()
	make_server()
	print(server.listen(port, ["play"]), " ", server.get_connection_status(), " ", server.get_unique_id())
	talk("ws")
	print("refused")
	client.connect_to_url("ws://127.0.0.1:%d" % port)
	poll("all_settled")
	tell()
	print("told to go")
	client.connect_to_url("ws://[::ffff:127.0.0.1]:%d?id=7#top" % port, ["play"])
	poll("all_settled")
	server.get_peer(ids[1]).put_packet("time to go".to_utf8())
	server.disconnect_peer(ids[1], 4002, "ü".repeat(100))
	poll("has_client_read")
	poll("are_all_gone")
	tell()
	reset()

func encrypted():
	var crypto = Crypto.new()
	var key = crypto.generate_rsa(2048)
	var certificate = crypto.generate_self_signed_certificate(key, "CN=localhost", "20200101000000", "20990101000000")
	var client = make_client()
	client.set_trusted_ssl_certificate(certificate)
	make_server()
	server.set_private_key(key)
	server.set_ssl_certificate(certificate)
	server.listen(port, ["play"])
	talk("wss")
	reset()

func has_packets():
	for player in [server] + clients:
		if player.get_available_packet_count() > 0:
			return true
	return false

func send(from, target, text):
	var players = [server] + clients
	players[from].set_target_peer(target)
	players[from].put_packet(text.to_utf8())
	poll("has_packets")
	for i in 30:
		server.poll()
		for client in clients:
			client.poll()
		OS.delay_msec(1)
	for i in players.size():
		while players[i].get_available_packet_count() > 0:
			var sender = players[i].get_packet_peer()
			print("  ", i, " gets ", players[i].get_packet().get_string_from_utf8(), " from ", name_of(sender))

func together():
	print("together")
	make_server()
	server.listen(port, [], true)
	for i in 3:
		make_client().connect_to_url("ws://127.0.0.1:%d" % port, [], true)
		poll("are_all_named")
	tell()
	send(0, 0, "to all")
	send(1, ids[1], "to one")
	send(2, -ids[0], "to all but one")
	send(3, -1, "to all but the server")
	# Everybody who is left hears it from a handler.
	server.connect("peer_disconnected", self, "say_farewell")
	clients[2].disconnect_from_host()
	poll("has_last_left")
	tell()
	# Whoever notices while sending hears of it, too.
	server.stop()
	clients = [clients[0]]
	for i in 2000:
		if clients[0].put_packet("x".to_utf8()) != OK:
			break
		OS.delay_msec(1)
	print("  ", clients[0].get_connection_status())
	poll("all_settled")
	tell()

func say_farewell(_id):
	server.set_target_peer(0)
	print("  ", server.put_packet("farewell".to_utf8()))

func are_all_named():
	for client in clients:
		if client.get_unique_id() == 0:
			return false
	return true

func has_last_left():
	return not server.has_peer(ids[2])

func leave(_a = null, _b = null):
	heard.append("leaves")
	server.stop()
	clients = []

func handlers_leave():
	print("handlers leave")
	for what in ["client_connected", "data_received", "client_disconnected"]:
		reset()
		make_server()
		server.listen(port)
		server.connect(what, self, "leave")
		var client = make_client()
		client.connect_to_url("ws://127.0.0.1:%d" % port)
		client = null
		for i in 4000:
			server.poll()
			for other in clients.duplicate():
				other.poll()
				if other.get_connection_status() == NetworkedMultiplayerPeer.CONNECTION_CONNECTED:
					other.get_peer(1).put_packet("x".to_utf8())
					if i > 50:
						other.disconnect_from_host()
			if "leaves" in heard:
				break
			if i > 2000:
				OS.delay_msec(1)
		print("  ", what, " ", "leaves" in heard, " ", server.is_listening())

# The server sends it away; it is back before the old connection has ended.
func dial_anew(_code, _reason, client):
	client.disconnect("server_close_request", self, "dial_anew")
	client.disconnect_from_host()
	client.connect_to_url("ws://127.0.0.1:%d" % port)

func client_comes_back():
	reset()
	make_server()
	server.listen(port)
	var client = make_client()
	client.connect("server_close_request", self, "dial_anew", [client])
	client.connect_to_url("ws://127.0.0.1:%d" % port)
	poll("all_settled")
	server.disconnect_peer(ids[0])
	poll("is_back")
	print("  ", client.get_connection_status(), " ", server.has_peer(ids[0]), " ", server.has_peer(ids[1]))
	tell()

func is_back():
	return ids.size() == 2 and not server.has_peer(ids[0]) and all_settled()

func _init():
	plain()
	encrypted()
	together()
	handlers_leave()
	client_comes_back()
	quit()
