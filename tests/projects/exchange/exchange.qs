# Two players, each built for another kind of machine, read what the other one has stored and call each other. GUEST is the command
# that starts the second one; FOLDER has room for the files of both.
extends SceneTree

const SCENES = ["level.scene", "packed.scene", "level.tscn"]

var is_guest = OS.has_environment("PORT")
var folder = OS.get_environment("FOLDER")
var values = [null, true, 5, -9000000000, 0.5, 0.1, 1e300, "Grüße\n", Vector2(1, 0.1), Rect2(1, 2, 3, 4), Vector3(1, 2, 0.3),
	Transform2D(0.5, Vector2(1, 2)), Plane(0, 1, 0, 2), Quat(0, 0.6, 0, 0.8), AABB(Vector3(1, 2, 3), Vector3(4, 5, 6)),
	Basis(Vector3(0.1, 0.2, 0.3)), Transform(Basis(), Vector3(1, 2, 3)), Color(0.1, 0.2, 0.3), NodePath("/root/a:b"),
	{ "a": [1, {}], 2: "b", Vector2(3, 4): null }, PoolByteArray([1, 255, 3]), PoolIntArray([-1, 2]), PoolRealArray([0.1]),
	PoolStringArray(["a", "ü"]), PoolVector2Array([Vector2(1, 2)]), PoolVector3Array([Vector3(1, 2, 3)]), PoolColorArray([Color(1, 0, 0)])]

class Line extends Node:
	signal heard(what)
	remote func say(what):
		emit_signal("heard", what)

var line = Line.new()

func add(parent, node, name, properties = {}):
	node.name = name
	for property in properties:
		node.set(property, properties[property])
	parent.add_child(node)
	node.owner = parent
	return node

func make_level():
	var level = Spatial.new()
	level.name = "Level"
	level.set_meta("values", values)
	var block = ArrayMesh.new()
	block.add_surface_from_arrays(Mesh.PRIMITIVE_TRIANGLES, SphereMesh.new().get_mesh_arrays())
	var wall = add(level, MeshInstance.new(), "Wall", { "mesh": block, "use_in_baked_light": true })

	var probe = add(level, GIProbe.new(), "Probe", { "subdiv": GIProbe.SUBDIV_64, "extents": Vector3(2, 2, 2) })
	root.add_child(level)
	probe.bake()
	root.remove_child(level)
	var light = BakedLightmapData.new()
	light.bounds = AABB(Vector3(), Vector3(1, 2, 3))
	light.octree = PoolByteArray(range(72))
	light.add_user("Wall", ImageTexture.new(), -1, Rect2(0, 0, 1, 0.5), -1)
	add(level, BakedLightmap.new(), "Light", { "light_data": light })

	var ground = NavigationMesh.new()
	ground.create_from_mesh(block)
	add(level, NavigationMeshInstance.new(), "Ground", { "navmesh": ground })
	var floor_2d = NavigationPolygon.new()
	floor_2d.add_outline(PoolVector2Array([Vector2(), Vector2(9, 0), Vector2(9, 9), Vector2(5, 3)]))
	floor_2d.make_polygons_from_outlines()
	add(level, NavigationPolygonInstance.new(), "Floor", { "navpoly": floor_2d })
	add(level, TileMap.new(), "Tiles").set_cell(-3, 40000, 70000, true, false, true, Vector2(-1, 3))
	add(level, GridMap.new(), "Cells").set_cell_item(-3, 200, 5, 7, 9)

	var image = Image.new()
	image.create(3, 2, true, Image.FORMAT_RGBA8)
	image.fill(Color(0.1, 0.2, 0.3))
	var texture = ImageTexture.new()
	texture.create_from_image(image)
	add(level, Sprite.new(), "Picture", { "texture": texture })
	var sound = AudioStreamSample.new()
	sound.data = PoolByteArray(range(100))
	add(level, AudioStreamPlayer.new(), "Sound", { "stream": sound })
	var animation = Animation.new()
	animation.track_insert_key(animation.add_track(Animation.TYPE_TRANSFORM), 0.1, { "location": Vector3(1, 2, 3), "rotation": Quat(), "scale": Vector3() })
	animation.bezier_track_insert_key(animation.add_track(Animation.TYPE_BEZIER), 0.3, 7)
	add(level, AnimationPlayer.new(), "Moves").add_animation("move", animation)
	level.set_meta("resources", make_resources())
	return level

# One of every kind but those that can't be empty, with other numbers than new ones have.
func make_resources():
	var kinds = Array(ClassDB.get_inheriters_from_class("Resource"))
	for parent in ["Image", "BitMap", "Texture", "TextureLayered", "Script"]:
		kinds.erase(parent)
		for kind in ClassDB.get_inheriters_from_class(parent):
			kinds.erase(kind)
	var made = []
	for kind in kinds:
		if not ClassDB.can_instance(kind):
			continue
		var resource = ClassDB.instance(kind)
		made.append(resource)
		for property in resource.get_property_list():
			var value = resource.get(property.name) if property.usage & PROPERTY_USAGE_STORAGE else null
			if value is float:
				resource.set(property.name, value + 0.1)
			elif value is Vector2 or value is Vector3 or value is Color:
				resource.set(property.name, value * 0.7)
	return made

# What games work out on each machine from a seed that they share.
func make_seeded():
	var numbers = RandomNumberGenerator.new()
	numbers.seed = -9000000000
	var noise = OpenSimplexNoise.new()
	noise.seed = 5
	return [numbers.randi(), numbers.randf(), numbers.randfn(), numbers.randi_range(-5, 70000), numbers.state, noise.get_noise_3d(0.1, 20, -3),
		rand_seed(7), hash(values), "ü".hash(), noise.get_noise_1d(5000)]

# What is stored of an object and of those that it leads to.
func flat(value):
	if is_instance_valid(value):
		var stored = {}
		for property in value.get_property_list():
			if property.usage & PROPERTY_USAGE_STORAGE and not property.name in ["resource_path", "resource_name"]:
				stored[property.name] = flat(value.get(property.name))
		return [value.get_class(), stored, flat(value.get_children()) if value is Node else []]
	if value is Array:
		var copy = []
		for element in value:
			copy.append(flat(element))
		return copy
	return value

func write(file, content):
	file.store_string(content) if content is String else file.store_buffer(content)
	file.close()

func make_key():
	var key = PoolByteArray()
	key.resize(32)
	for i in 32:
		key[i] = 0
	return key

func store(to):
	Directory.new().make_dir_recursive(to)
	var level = make_level()
	var scene = PackedScene.new()
	scene.pack(level)
	level.free()
	for name in SCENES:
		ResourceSaver.save(to + name, scene, ResourceSaver.FLAG_COMPRESS | ResourceSaver.FLAG_SAVE_BIG_ENDIAN if name == "packed.scene" else 0)
	var words = Translation.new()
	words.add_message("tree", "Baum")
	ResourceSaver.save(to + "words.translation", words)
	var container = PackedDataContainer.new()
	container.pack({ "a": 1, 2: "b", "c": [1, 2], 0.5: null })
	ResourceSaver.save(to + "container.resource", container)

	var config = ConfigFile.new()
	config.set_value("a", "values", values)
	config.save(to + "plain.cfg")
	config.save_encrypted_pass(to + "secret.cfg", "word")
	var file = File.new()
	file.open(to + "values", File.WRITE)
	file.store_var(values)
	file.store_var(make_seeded())
	file.close()
	ProjectSettings.set_setting("game/values", values)
	for name in ["settings.quenra", "settings.binary"]:
		ProjectSettings.save_custom(to + name)
	for mode in 4:
		file.open_compressed(to + "compressed%d" % mode, File.WRITE, mode)
		write(file, "again ".repeat(2000))
	var script = QNRScript.new()
	script.source_code = "const BIG = -9000000000\nfunc f(a = 0.1):\n\tfor i in [1, \"ü\", Vector2(1, 2)]:\n\t\ta = str(a, i)\n\treturn str(a, BIG)\n"
	file.open(to + "script.qsc", File.WRITE)
	write(file, script.get_as_byte_code())
	file.open_encrypted(to + "script.qse", File.WRITE, make_key())
	write(file, script.get_as_byte_code())
	var packer = PCKPacker.new()
	packer.pck_start(to + "all.pck", 16)
	packer.add_file("res://packed.cfg", to + "plain.cfg")
	packer.flush()

func read(from):
	var found = []
	var level = make_level()
	var expected = var2str(flat(level))
	level.free()
	for name in SCENES:
		var copy = load(from + name).instance()
		found.append(var2str(flat(copy)) == expected)
		copy.free()
	found.append(load(from + "words.translation").get_message("tree"))
	var container = load(from + "container.resource")
	found.append([container["a"], container[2], container["c"][1], container[0.5]])
	for name in ["plain.cfg", "secret.cfg"]:
		var config = ConfigFile.new()
		config.load(from + name) if name == "plain.cfg" else config.load_encrypted_pass(from + name, "word")
		found.append(var2str(config.get_value("a", "values")) == var2str(values))
	var file = File.new()
	file.open(from + "values", File.READ)
	found.append(var2bytes(file.get_var()) == var2bytes(values))
	for mode in 4:
		file.open_compressed(from + "compressed%d" % mode, File.READ, mode)
		found.append(file.get_as_text().length())
	for name in ["script.qsc", "script.qse"]:
		found.append(load(from + name).new().f())
	ProjectSettings.load_resource_pack(from + "all.pck")
	found.append(file.get_md5("res://packed.cfg") == file.get_md5(from + "plain.cfg"))
	return found

func find_differences():
	var different = []
	var dir = Directory.new()
	dir.open(folder + "/host")
	dir.list_dir_begin(true)
	var name = dir.get_next()
	while name:
		if File.new().get_md5(folder + "/host/" + name) != File.new().get_md5(folder + "/guest/" + name):
			different.append(name)
		name = dir.get_next()
	return different

func make_peer():
	var peer = NetworkedMultiplayerENet.new()
	peer.compression_mode = NetworkedMultiplayerENet.COMPRESS_RANGE_CODER
	return peer

func host():
	store(folder + "/host/")
	var peer = make_peer()
	var port = 24000 + OS.get_process_id() % 20000
	while peer.create_server(port) != OK:
		port += 1
	set_network_peer(peer)
	OS.execute("/bin/sh", ["-c", "PORT=%d exec %s" % [port, OS.get_environment("GUEST")]], false)
	print("guest reads ", yield(line, "heard"))
	line.rpc("say", values)
	port = yield(line, "heard")
	print("guest hears ", port is int)
	# Now the guest is the server.
	peer.close_connection()
	peer = WebSocketClient.new()
	peer.connect_to_url("ws://127.0.0.1:%d" % port, [], true)
	set_network_peer(peer)
	yield(self, "connected_to_server")
	line.rpc("say", values)
	print("host hears ", var2bytes(yield(line, "heard")) == var2bytes(values))
	print("host reads ", read(folder + "/guest/"))
	print("written differently: ", find_differences())
	quit()

func guest():
	store(folder + "/guest/")
	# Nobody waits for peers that read for long.
	var found = read(folder + "/host/")
	var peer = make_peer()
	peer.create_client("127.0.0.1", int(OS.get_environment("PORT")))
	set_network_peer(peer)
	yield(self, "connected_to_server")
	line.rpc("say", found)
	var heard = yield(line, "heard")
	var server = WebSocketServer.new()
	var port = 24000 + OS.get_process_id() % 20000
	while server.listen(port, [], true) != OK:
		port += 1
	line.rpc("say", port if var2bytes(heard) == var2bytes(values) else "something else")
	yield(self, "server_disconnected")
	set_network_peer(server)
	line.rpc("say", yield(line, "heard"))
	yield(self, "network_peer_disconnected")
	quit()

func _init():
	yield(self, "idle_frame")
	line.name = "Line"
	root.add_child(line)
	guest() if is_guest else host()
