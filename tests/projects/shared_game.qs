# Four processes play together over ENet, each with a model for every user: one dies, one lags, one sends rubbish.
extends SceneTree

const ADDRESS = "http://server/hat.gltf.glb"

class Game extends Node:
	var role
	var place = Vector3()
	var players = {}
	var wishes = []
	var reports = []

	func meet(id):
		rpc_id(id, "enter", role)

	func part(id):
		if id in players:
			players[id].get_model().free()
			players.erase(id)

	remote func enter(who):
		var player = Player.new()
		player.set_id(who)
		player.set_url(ADDRESS)
		player.set_viewport(self)
		player.connect("load_file_completed", self, "show", [get_tree().get_rpc_sender_id()])
		players[get_tree().get_rpc_sender_id()] = player
		player.load()

	func show(id):
		if id in players:
			add_child(players[id].get_model())

	remote func move(where):
		var id = get_tree().get_rpc_sender_id()
		if id in players and players[id].get_model():
			players[id].get_model().translation = where

	remote func wish(what):
		wishes.append(what)

	remote func report(text):
		reports.append(text)

	# Who is seen, and where.
	func see():
		var seen = []
		for id in players:
			var model = players[id].get_model()
			if model and model.is_inside_tree():
				seen.append("%s at %d" % [players[id].get_id(), model.translation.x])
		seen.sort()
		return seen

	func _process(_delta):
		if get_tree().has_network_peer() and get_tree().get_network_peer().get_connection_status() == 2:
			rpc_unreliable("move", place)
		OS.delay_msec(2)

var game = Game.new()
var peer = NetworkedMultiplayerENet.new()

func start_game(role):
	game.role = role
	game.name = "Game"
	root.add_child(game)
	connect("network_peer_connected", game, "meet")
	connect("network_peer_disconnected", game, "part")
	set_network_peer(peer)

func start_guest(role, port):
	var line = "ROLE=%s PORT=%d exec $EMULATOR %s --no-window --audio-driver Dummy --quiet -s %s 2>/dev/null" % [
			role, port, OS.get_executable_path(), get_script().resource_path]
	return OS.execute("/bin/sh", ["-c", line], false)

func wait_for_sight(seen):
	yield(self, "idle_frame")
	for _i in 30000:
		if game.see() == seen:
			return print("  host sees ", seen) if game.role == "host" else null
		yield(self, "idle_frame")
	if game.role == "host":
		print("  waited in vain, host sees ", game.see())

func wait_for(list, count):
	yield(self, "idle_frame")
	for _i in 30000:
		if list.size() >= count:
			return
		yield(self, "idle_frame")

func hear_reports(count):
	yield(wait_for(game.reports, count), "completed")
	game.reports.sort()
	for report in game.reports:
		print("  ", report)
	game.reports.clear()

func see_others(seen, role):
	for i in seen.size():
		if seen[i].begins_with(role):
			seen.remove(i)
			break
	yield(wait_for_sight(seen), "completed")
	game.rpc_id(1, "report", role + " sees " + str(game.see()))

func host():
	Directory.new().make_dir_recursive(OS.get_multiplay_dir() + "/server")
	var file = File.new()
	# Otherwise whoever comes first makes it, and the others find it half made.
	file.open(OS.get_multiplay_dir() + "/multi_player_cfg.json", File.WRITE)
	file.store_string("{}")
	file.open(OS.get_multiplay_dir() + "/server/hat.gltf.glb", File.WRITE)
	var text = to_json({"asset": {"version": "2.0"}, "scene": 0, "scenes": [{"nodes": [0]}], "nodes": [{"name": "Hat"}]})
	for number in [0x46546C67, 2, 20 + text.length(), text.length(), 0x4E4F534A]:
		file.store_32(number)
	file.store_string(text)
	file.close()

	var port = 20000 + OS.get_process_id() % 10000
	while peer.create_server(port) != OK:
		port += 1
	start_game("host")
	var guests = {}
	for role in ["mortal", "sleeper", "vandal"]:
		guests[role] = start_guest(role, port)
	yield(wait_for_sight(["mortal at 1", "sleeper at 2", "vandal at 3"]), "completed")
	yield(hear_reports(3), "completed")
	for id in game.players:
		if game.players[id].get_id() == "mortal":
			peer.set_peer_timeout(id, 2, 200, 500)
	OS.kill(guests["mortal"])
	game.rpc("wish", "misbehave")
	yield(wait_for_sight(["sleeper at 2", "vandal at 3"]), "completed")
	game.place.x = 10
	game.rpc("wish", "move on")
	yield(wait_for_sight(["sleeper at 12", "vandal at 13"]), "completed")
	yield(hear_reports(2), "completed")
	game.rpc("wish", "leave")
	yield(wait_for_sight([]), "completed")
	quit()

func guest(role):
	peer.create_client("127.0.0.1", int(OS.get_environment("PORT")))
	start_game(role)
	game.place.x = ["", "mortal", "sleeper", "vandal"].find(role)
	connect("server_disconnected", self, "quit")
	yield(see_others(["host at 0", "mortal at 1", "sleeper at 2", "vandal at 3"], role), "completed")
	yield(wait_for(game.wishes, 1), "completed")
	if role == "sleeper":
		OS.delay_msec(1000)
	if role == "vandal":
		send_rubbish()
	yield(wait_for(game.wishes, 2), "completed")
	game.place.x += 10
	yield(see_others(["host at 10", "sleeper at 12", "vandal at 13"], role), "completed")
	yield(wait_for(game.wishes, 3), "completed")
	quit()

# The host tells what it makes of it; the others get more.
func send_rubbish():
	peer.transfer_mode = NetworkedMultiplayerPeer.TRANSFER_MODE_RELIABLE
	peer.set_target_peer(1)
	for packet in [[0], [0, 0, 0, 0, 0, 0], [7, 255, 255, 255, 255, 1], [3, 1, 2, 3], [255]]:
		peer.put_packet(PoolByteArray(packet))
	peer.set_target_peer(-1)
	seed(1)
	for _i in 300:
		var packet = PoolByteArray()
		for _j in randi() % 40 + 1:
			packet.append(randi() % 256 if packet.size() else randi() % 9)
		peer.put_packet(packet)
	peer.set_target_peer(0)

func _init():
	yield(self, "idle_frame")
	if OS.has_environment("ROLE"):
		guest(OS.get_environment("ROLE"))
	else:
		host()
