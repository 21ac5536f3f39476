# Players connected by ENet: over both families of addresses, encrypted, packed, and with handlers that close or leave.
extends SceneTree

var peers = []
# What each has heard, in its order; whose turn comes first among them is open.
var heard = {}

func told(id, who, what):
	heard[who].append("%s %s" % [what, name_of(id)])

func told_alone(who, what):
	heard[who].append(what)

# Ids are random; those of the players here have a place.
func name_of(id):
	for i in peers.size():
		if peers[i].get_connection_status() == NetworkedMultiplayerPeer.CONNECTION_CONNECTED and peers[i].get_unique_id() == id:
			return i
	return "one that left" if id > 1 else id

func make(who):
	var peer = NetworkedMultiplayerENet.new()
	for what in ["peer_connected", "peer_disconnected"]:
		peer.connect(what, self, "told", [who, what])
	for what in ["connection_succeeded", "connection_failed", "server_disconnected"]:
		peer.connect(what, self, "told_alone", [who, what])
	heard[peers.size()] = []
	peers.append(peer)
	return peer

func tell():
	for who in heard:
		print("  ", who, " heard ", heard[who])
		heard[who] = []

func poll_all(until = null, limit = 2000):
	for i in limit:
		if relay:
			pass_on()
		for peer in peers:
			if peer.get_connection_status() != NetworkedMultiplayerPeer.CONNECTION_DISCONNECTED:
				peer.poll()
		if until and call(until):
			return
		OS.delay_msec(1)
	if until:
		print("  waited in vain for ", until)

func all_connected():
	for peer in peers:
		if peer.get_connection_status() == NetworkedMultiplayerPeer.CONNECTION_CONNECTING:
			return false
	return true

func has_packets():
	for peer in peers:
		if peer.get_available_packet_count() > 0:
			return true
	return false

func send(from, target, text):
	peers[from].set_target_peer(target)
	peers[from].put_packet(text.to_utf8())
	poll_all("has_packets")
	poll_all(null, 20)
	for i in peers.size():
		while peers[i].get_available_packet_count() > 0:
			var sender = peers[i].get_packet_peer()
			print("  ", i, " gets ", peers[i].get_packet().get_string_from_utf8().length(), " letters from ", name_of(sender))

func meet(address, mode, secret = false, relay = true):
	print(address, " ", mode)
	peers = []
	var port = 20000 + OS.get_process_id() % 10000
	for i in 3:
		var peer = make(i)
		peer.compression_mode = mode
		peer.use_dtls = secret
		peer.server_relay = relay
		if secret:
			var crypto = Crypto.new()
			var key = crypto.generate_rsa(2048) if i == 0 else null
			peer.dtls_verify = false
			if i == 0:
				peer.set_dtls_key(key)
				peer.set_dtls_certificate(crypto.generate_self_signed_certificate(key, "CN=localhost", "20200101000000", "20990101000000"))
		if i == 0:
			print("  ", peer.create_server(port))
		else:
			peer.create_client(address, port)
			poll_all("all_connected", 8000)
			poll_all(null, 20)
	tell()
	print("  ", peers[0].get_peer_address(peers[1].get_unique_id()))

# Stands between the server and a guest, and loses what first tells him of somebody.
var relay = []
var lost_id = ""

func pass_on():
	while relay[0].get_available_packet_count() > 0:
		var packet = relay[0].get_packet()
		relay[0].set_dest_address(relay[0].get_packet_ip(), relay[0].get_packet_port())
		relay[1].put_packet(packet)
	while relay[1].get_available_packet_count() > 0:
		var packet = relay[1].get_packet()
		if lost_id and lost_id in packet.hex_encode():
			lost_id = ""
		else:
			relay[0].put_packet(packet)

func greet(id):
	peers[1].set_target_peer(id)
	peers[1].put_packet("welcome".to_utf8())

func greet_before_the_news():
	print("greeted before the news")
	peers = []
	var port = 20000 + OS.get_process_id() % 10000
	for i in 3:
		make(i)
	peers[0].create_server(port)
	peers[1].create_client("127.0.0.1", port)
	poll_all("all_connected")
	peers[1].connect("peer_connected", self, "greet")
	var id = StreamPeerBuffer.new()
	id.put_32(peers[1].get_unique_id())
	lost_id = id.data_array.hex_encode()
	relay = [PacketPeerUDP.new(), PacketPeerUDP.new()]
	relay[0].listen(port + 1)
	relay[1].set_dest_address("127.0.0.1", port)
	peers[2].create_client("127.0.0.1", port + 1)
	poll_all("has_packets", 8000)
	tell()
	relay = []
	for i in [2, 1, 0]:
		peers[i].close_connection()

func _init():
	meet("127.0.0.1", NetworkedMultiplayerENet.COMPRESS_NONE)
	send(0, 0, "to all")
	send(1, peers[2].get_unique_id(), "to one")
	send(1, -1, "not to the server")
	var long = ""
	for i in 20000:
		long += "0123456789"
	send(2, 1, long)
	print("  ", peers[1].put_packet("x".to_utf8()))
	peers[1].set_target_peer(77)
	print("  ", peers[1].put_packet("x".to_utf8()))
	print("leaving")
	peers[2].close_connection()
	poll_all(null, 30)
	peers[0].close_connection()
	poll_all(null, 30)
	tell()
	print("  ", peers[1].get_connection_status())
	for mode in [1, 2, 4]:
		meet("::1", mode)
		send(1, 1, long)
		for i in [2, 1, 0]:
			peers[i].close_connection()
	meet("::1", 0, true)
	send(0, 0, "secret")
	for i in [2, 1, 0]:
		peers[i].close_connection()
	for secret in [false, true]:
		meet("127.0.0.1", 0, secret, false)
		print("last words, and a new round")
		for target in [0, 1]:
			peers[1].set_target_peer(target)
			peers[1].put_packet("bye".to_utf8())
		peers[1].close_connection()
		OS.delay_msec(20)
		peers[0].poll()
		peers[0].refuse_new_connections = true
		peers[0].put_packet("game over".to_utf8())
		var port = 20000 + OS.get_process_id() % 10000
		print("  ", peers[0].get_available_packet_count())
		peers[0].close_connection()
		OS.delay_msec(20)
		peers[2].poll()
		print("  ", peers[2].get_available_packet_count(), peers[2].get_connection_status())
		poll_all(null, 2)
		tell()
		peers[0].create_server(port)
		peers[1].create_client("127.0.0.1", port)
		poll_all("all_connected", 8000)
		for i in [1, 0]:
			peers[i].close_connection()
	greet_before_the_news()
	print(peers[0].create_server(1, 5000), peers[0].create_client("::1", 70000))
	peers[0].channel_count = 300
	quit()
