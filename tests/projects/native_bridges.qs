# Libraries in C connect players, drive a headset and decode a film, and are closed while all of that goes on.
extends SceneTree

class Avatar extends Node:
	remote func greet(text):
		print(text, " for ", custom_multiplayer.get_network_unique_id(), " from ", custom_multiplayer.get_rpc_sender_id())

var network = open("native_network.so")
var devices = open("native_devices.so")
var headset
var player = VideoPlayer.new()
var finished = 0

func open(name, native = ZBNative.new(), library = ZBNativeLibrary.new()):
	native.library = library
	library.load_once = false
	native.library.set("entry/pc", OS.get_executable_path().get_base_dir().plus_file(name))
	native.initialize()
	return native

func use(native, function, arguments = []):
	return native.call_native("standard_varcall", function, arguments)

func add_branch(peer):
	var branch = Node.new()
	root.add_child(branch)
	branch.custom_multiplayer = MultiplayerAPI.new()
	branch.custom_multiplayer.root_node = branch
	branch.custom_multiplayer.network_peer = peer
	var avatar = Avatar.new()
	avatar.name = "Avatar"
	avatar.custom_multiplayer = branch.custom_multiplayer
	branch.add_child(avatar)
	return avatar

func on_peer_connected(id):
	print("connected to ", id)

func close_network(_id):
	print("close: ", network.terminate())

func remote_calls():
	var peers = [MultiplayerPeerZBNative.new(), MultiplayerPeerQNRNative.new()]
	print(peers[0].get_connection_status(), " ", peers[1].is_refusing_new_connections())
	use(network, "connect_players", peers)
	var avatars = [add_branch(peers[0]), add_branch(peers[1])]
	peers[0].connect("peer_connected", self, "on_peer_connected")
	peers[0].poll()
	avatars[0].rpc("greet", "hello")
	avatars[1].custom_multiplayer.poll()
	for avatar in avatars:
		avatar.get_parent().free()

func echoes():
	var stream = StreamPeerZBNative.new()
	var packets = PacketPeerQNRNative.new()
	use(network, "bind_echoes", [stream, packets])
	stream.put_utf8_string("stream")
	print(stream.get_available_bytes(), " ", stream.get_utf8_string(), " ", stream.put_partial_data(PoolByteArray([1])))
	packets.put_var({ "a": [1, 2] })
	print(packets.get_available_packet_count(), " ", packets.get_var())
	print(use(network, "offer_webrtc"), " ", use(network, "offer_webrtc"))
	var connection = WebRTCPeerConnection.new()
	print(connection.initialize({ "iceServers": [] }), " ", connection.set_remote_description("offer", ""), " ", connection.get_connection_state())
	var channel = connection.create_data_channel("chat")
	channel.put_var("by channel")
	print(channel.get_label(), " ", channel.get_var())
	return [packets, connection, channel]

func closed_connections():
	var others = echoes()
	var peers = [MultiplayerPeerZBNative.new(), MultiplayerPeerZBNative.new()]
	use(network, "connect_players", peers)
	# It closes the library in which it runs.
	peers[0].connect("peer_connected", self, "close_network")
	peers[0].poll()
	print(peers[0].get_unique_id(), " ", others[0].put_packet(PoolByteArray([1])), " ", others[1].poll(), " ", others[2].get_ready_state())
	print(WebRTCPeerConnection.new().get_connection_state())
	var twin = open("native_network.so", QNRNative.new(), QNRNativeLibrary.new())
	print(use(twin, "offer_webrtc"))

func _input_event(event):
	if event is InputTrackerMotion:
		print(event.device, " ", event.position)

func start_headset():
	use(devices, "add_headset")
	headset = ARVRServer.find_interface("Cardboard")
	print(headset.initialize(), " ", ARVRServer.primary_interface == headset, " ", headset.get_render_targetsize(), " ", headset.get_camera_feed_id())
	var origin = ARVROrigin.new()
	origin.add_child(ARVRCamera.new())
	root.add_child(origin)
	root.arvr = true
	print("trackers: ", use(devices, "check_trackers"))
	print(Input.is_joy_button_pressed(1, 5), " ", Input.get_joy_axis(1, 1), " ", Input.get_joy_name(1), " ", Input.get_joy_name(0))
	print(ARVRServer.get_tracker_count(), " ", ARVRServer.get_tracker(0).get_position())

func write_film(name):
	var file = File.new()
	file.open(name, File.WRITE)
	file.store_buffer(PoolByteArray([50, 100, 150]))
	file.close()
	return load(name)

func start_film():
	use(devices, "add_decoder")
	var film = write_film("user://film.PLAIN")
	print(film.get_class(), " ", film.file)
	player.stream = film
	root.add_child(player)
	player.connect("finished", self, "on_finished")
	player.play()

func on_finished():
	finished += 1
	var picture = player.get_video_texture().get_data()
	picture.lock()
	print("finished: ", picture.get_size(), " ", picture.get_pixel(3, 1).r8)

func _init():
	remote_calls()
	closed_connections()
	start_headset()
	start_film()

func _idle(_delta):
	if finished == 1:
		finished += 1
		print(use(devices, "describe_headset"), " ", root.get_camera().global_transform.origin)
		# The same file once more: the first goes, and all that it has lent stays.
		var again = open("native_devices.so")
		devices.terminate()
		devices = again
		print(headset.is_initialized(), " ", player.stream_position)
		use(devices, "damage_films")
		player.stream_position = 0
		player.play()
	elif finished == 3:
		player.play()
		print("close: ", devices.terminate())
		print(player.is_playing(), " ", ARVRServer.primary_interface, " ", headset.is_initialized())
		# Nobody knows such films any more.
		player.stream = player.stream
		print(player.get_video_texture())
		quit()
