# Models that come from web servers while the game goes on: several at once, from servers that dawdle, break off and lie.
extends SceneTree

# What the server says about the file's size, what it sends of it, and how much a frame.
const ROADS = {
	"good.glb": [0, 0, 100000],
	"slow.glb": [0, 0, 50],
	"cut.glb": [0, -200, 100000],
	"huge.glb": [2000000000, 0, 100000],
}

class Starter extends Node:
	var players
	func _init(all):
		players = all
	func _ready():
		for player in players:
			player.load()

var server = TCP_Server.new()
var site
var requests = []
var connections = []
var heard = {}

# One triangle below a node of this name.
func make_model(name):
	var vertices = StreamPeerBuffer.new()
	for number in [0, 0, 0, 1, 0, 0, 0, 1, 0]:
		vertices.put_float(number)
	var text = to_json({
		"asset": {"version": "2.0"}, "scenes": [{"nodes": [0], "name": name}], "scene": 0,
		"nodes": [{"name": "Body", "mesh": 0}],
		"meshes": [{"primitives": [{"attributes": {"POSITION": 0}}]}],
		"accessors": [{"bufferView": 0, "componentType": 5126, "count": 3, "type": "VEC3"}],
		"bufferViews": [{"buffer": 0, "byteLength": 36}], "buffers": [{"byteLength": 36}],
	})
	while text.length() % 4:
		text += " "
	var file = StreamPeerBuffer.new()
	for number in [0x46546C67, 2, 20 + text.length() + 8 + 36, text.length(), 0x4E4F534A]:
		file.put_u32(number)
	file.put_data(text.to_ascii())
	file.put_u32(36)
	file.put_u32(0x004E4942)
	file.put_data(vertices.data_array)
	return file.data_array

# It hops within a second.
func write_moving_model():
	var numbers = StreamPeerBuffer.new()
	for number in [0, 0.5, 1, 0, 0, 0, 0, 3, 0, 0, 0, 0]:
		numbers.put_float(number)
	var file = File.new()
	file.open("user://moving.gltf", File.WRITE)
	file.store_string(to_json({
		"asset": {"version": "2.0"}, "scenes": [{"nodes": [0]}], "scene": 0, "nodes": [{"name": "Ball"}],
		"animations": [{"name": "Hop", "samplers": [{"input": 0, "output": 1}],
			"channels": [{"sampler": 0, "target": {"node": 0, "path": "translation"}}]}],
		"accessors": [{"bufferView": 0, "componentType": 5126, "count": 3, "type": "SCALAR"},
			{"bufferView": 1, "componentType": 5126, "count": 3, "type": "VEC3"}],
		"bufferViews": [{"buffer": 0, "byteLength": 12}, {"buffer": 0, "byteOffset": 12, "byteLength": 36}],
		"buffers": [{"byteLength": 48, "uri": "data:application/octet-stream;base64," + Marshalls.raw_to_base64(numbers.data_array)}],
	}))
	file.close()
	return "user://moving.gltf"

func serve():
	if server.is_connection_available():
		connections.append({"peer": server.take_connection(), "heard": "", "answer": null})
	for connection in connections.duplicate():
		var peer = connection.peer
		if connection.answer == null:
			connection.heard += peer.get_string(peer.get_available_bytes())
			if "\r\n\r\n" in connection.heard:
				answer(connection)
			continue
		var part = min(connection.step, connection.answer.size())
		if part > 0:
			peer.put_data(connection.answer.subarray(0, part - 1))
		if part < connection.answer.size():
			connection.answer = connection.answer.subarray(part, -1)
		else:
			connections.erase(connection)

func answer(connection):
	var name = connection.heard.split(" ")[1].get_file()
	requests.append(name)
	var file = make_model(name.get_basename())
	if not name in ROADS:
		connection.answer = "HTTP/1.1 404 Not Found\r\nContent-Length: 4\r\n\r\nnone".to_ascii()
		connection.step = 1000
		return
	var road = ROADS[name]
	var size = file.size() + road[0]
	file.resize(file.size() + road[1])
	connection.answer = ("HTTP/1.1 200 OK\r\nContent-Length: %d\r\n\r\n" % size).to_ascii() + file
	connection.step = road[2]

func make_player(id, address):
	var player = Player.new()
	player.set_id(id)
	player.set_name(id)
	player.set_url(address)
	player.set_viewport(root)
	heard[id] = []
	player.connect("load_file_completed", self, "hear", [id, "a model"])
	player.connect("exception", self, "hear_error", [id])
	return player

func hear(id, what):
	heard[id].append(what)

func hear_error(code, id):
	heard[id].append(code)

func load_in_vain(event, name):
	var place = Node.new()
	root.add_child(place)
	var player = make_player(event, site + name)
	player.set_viewport(place)
	player.connect(event, self, "drop" if event == "load_file_completed" else "drop_with", [event, place])
	player.load()

func drop_with(_value, event, place):
	drop(event, place)

# Nobody else has the player or its viewport.
func drop(event, place):
	var players = MultiPlayerLoader.new().get_multi_player()
	if players.get_player(event).get_model():
		players.get_player(event).get_model().free()
	players.remove_player(event)
	place.free()
	hear(event, "the end")

func wait_for(ids, frames = 20000):
	while frames > 0:
		frames -= 1
		serve()
		OS.delay_usec(200)
		yield(self, "idle_frame")
		var missing = false
		for id in ids:
			missing = missing or heard[id].empty()
		if not missing:
			return
	print("  waited in vain: ", heard)

func tell(players):
	for player in players:
		var model = player.get_model()
		print("  ", player.get_id(), " heard ", heard[player.get_id()], " and has ", model.name if model else null)
		heard[player.get_id()] = []

func _init():
	var port = 20000 + OS.get_process_id() % 10000
	while server.listen(port, "127.0.0.1") != OK:
		port += 1
	site = "http://127.0.0.1:%d/" % port
	yield(self, "idle_frame")

	print("several at once")
	var players = [make_player("good", site + "good.glb"), make_player("twin", site + "good.glb"),
			make_player("slow", site + "slow.glb"), make_player("without a thread", site + "good.glb")]
	players[3].set_use_thread(false)
	# Its children are being set up just then.
	root.add_child(Starter.new(players))
	yield(wait_for(heard), "completed")
	tell(players)
	print("  ", players[0].get_model().get_child(0).name, " ", players[0].get_model() != players[1].get_model())
	Directory.new().make_dir_recursive(OS.get_multiplay_dir() + "/server")
	var broken = File.new()
	broken.open(OS.get_multiplay_dir() + "/server/broken.glb", File.WRITE)
	broken.store_string("no model at all")
	broken.close()
	for name in ["cut", "huge", "missing", "broken"]:
		var player = make_player(name, ("http://server/" if name == "broken" else site) + name + ".glb")
		player.load()
		yield(wait_for([name]), "completed")
		tell([player])

	print("again, from the folder")
	requests.clear()
	var good = players[0]
	var model = good.get_model()
	good.load()
	yield(wait_for(["good"]), "completed")
	print("  ", model == good.get_model(), " ", requests)
	heard["good"] = []
	good.refresh()
	yield(wait_for(["good"]), "completed")
	print("  ", model == good.get_model(), " ", requests)
	heard["good"] = []

	print("another address while one is on its way")
	good.set_url(site + "slow.glb")
	good.refresh()
	good.set_url(site + "good.glb")
	good.load()
	yield(wait_for(["good"]), "completed")
	tell([good])

	print("viewports and players that go")
	var stage = Node.new()
	root.add_child(stage)
	var lost = make_player("lost", site + "slow.glb")
	lost.set_viewport(stage)
	lost.refresh()
	var dropped = make_player("dropped", site + "slow.glb")
	dropped.load()
	MultiPlayerLoader.new().get_multi_player().remove_player("dropped")
	dropped = null
	yield(self, "idle_frame")
	stage.free()
	good.get_model().free()
	print("  ", good.get_model(), " ", lost.get_viewport())
	good.load()
	yield(wait_for(["good"]), "completed")
	tell([good, lost])

	print("handlers that free what calls them")
	load_in_vain("progress_status", "slow.glb")
	load_in_vain("load_file_completed", "good.glb")
	load_in_vain("exception", "missing.glb")
	yield(wait_for(["progress_status", "load_file_completed", "exception"]), "completed")
	# Two handlers of one object are called in any order.
	for event in ["progress_status", "load_file_completed", "exception"]:
		print("  ", event, " ", "the end" in heard[event], " ", heard[event].size())

	print("addresses")
	for address in ["http://a/../../x.glb", "http://a/..\\x.glb", "x.glb", "http://a//x.glb", "http://a/x.gltf", "http://a/x"]:
		var stranger = make_player("stranger", address)
		stranger.load()
		print("  ", address, " ", heard["stranger"], " ", MultiPlayerLoader.new().get_multi_player().delete_file(address))

	print("an importer")
	var importer = GltfImporter.new()
	heard["importer"] = []
	importer.connect("load_model_completed", self, "hear", ["importer", "a model"])
	importer.import_model(site + "good.glb")
	print("  ", importer.get_model())
	yield(wait_for(["importer"]), "completed")
	print("  ", importer.get_model().name)
	importer.get_model().free()
	importer.import_model(OS.get_download_dir() + "/models/127.0.0.1:%d/good.glb" % port)
	print("  ", importer.get_model().name, " ", heard["importer"].size())
	importer.get_model().free()
	importer.import_model("nowhere.glb")
	importer.import_model(write_moving_model())
	print("  ", importer.get_model().get_node("AnimationPlayer").get_animation("Hop").transform_track_interpolate(0, 0.5)[0])
	importer.get_model().free()
	print("leaving in the middle")
	players[0].refresh()
	players[1].load()
	for player in players:
		player.get_model().free()
	importer.import_model(site + "slow.glb")
	quit()
