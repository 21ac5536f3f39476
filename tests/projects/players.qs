# The users of a shared scene: models in packs, those that the project brings along, settings, and slides to show each other.
extends SceneTree

var players = MultiPlayerLoader.new().get_multi_player()
var folder = OS.get_multiplay_dir()
var heard = []

func hear(id):
	heard.append(id)

func hear_error(code, id):
	heard.append("%s %d" % [id, code])

func write(path, text):
	var file = File.new()
	file.open(path, File.WRITE)
	file.store_string(text)
	file.close()

# A box of this size that knows its pack. All packs have the same names inside.
func make_pack(name, size, is_whole = true):
	var mesh = CubeMesh.new()
	mesh.size = Vector3(size, size, size)
	ResourceSaver.save(folder + "/look.resource", mesh)
	mesh.take_over_path("res://look.resource")
	var box = MeshInstance.new()
	box.name = "Box"
	box.mesh = mesh
	write(folder + "/brain.qs", "extends MeshInstance\nfunc think():\n\treturn \"%s\"\n" % name)
	var brain = load(folder + "/brain.qs")
	brain.take_over_path("res://brain.qs")
	box.set_script(brain)
	var scene = PackedScene.new()
	scene.pack(box)
	box.free()
	ResourceSaver.save(folder + "/model.scene", scene)
	write(folder + "/project.quenra", "config_version=4\n[application]\nconfig/name=\"Other\"\nconfig/name.debug=\"Other\"\n[packs]\nlast=\"%s\"\n" % name)
	var packer = PCKPacker.new()
	packer.pck_start(folder + "/server/" + name)
	packer.add_file("res://look.resource", folder + "/look.resource")
	packer.add_file("res://brain.qs", folder + "/brain.qs")
	packer.add_file("res://model.scene", folder + "/model.scene")
	packer.add_file("res://own.txt", folder + "/brain.qs")
	if is_whole:
		packer.add_file("res://project.quenra", folder + "/project.quenra")
	packer.flush()

func make_player(id, name):
	var player = Player.new()
	player.set_id(id)
	player.set_url("http://server/" + name)
	player.set_viewport(root)
	player.connect("load_file_completed", self, "hear", [id])
	player.connect("exception", self, "hear_error", [id])
	return player

func wait_for(count):
	for i in 20000:
		if heard.size() >= count:
			break
		OS.delay_usec(200)
		yield(self, "idle_frame")
	yield(self, "idle_frame")
	heard.sort()
	print("  ", heard)
	heard = []

func _init():
	yield(self, "idle_frame")
	print("packs")
	write("res://own.txt", "The project's own")
	var own_data = [OS.get_user_data_dir(), File.new().get_md5("res://own.txt")]
	Directory.new().make_dir_recursive(folder + "/server")
	make_pack("bare.pck", 9, false)
	var bare = make_player("bare", "bare.pck")
	bare.load()
	yield(wait_for(1), "completed")
	print("  ", bare.get_model())
	make_pack("small.pck", 1)
	make_pack("large.pck", 5)
	var small = make_player("10", "small.pck")
	var large = make_player("9", "large.pck")
	var twin = make_player("twin", "small.pck")
	twin.set_use_thread(false)
	for player in [small, large, twin, make_player("missing", "missing.pck")]:
		player.load()
	yield(wait_for(4), "completed")
	for player in [small, large, twin]:
		print("  ", player.get_model().name, " ", player.get_model().mesh.size, " ", player.get_model().think())
	print("  ", ProjectSettings.get_setting("packs/last"), " ", ResourceLoader.has_cached("res://look.resource"))
	print("  ", own_data == [OS.get_user_data_dir(), File.new().get_md5("res://own.txt")])
	Directory.new().remove("res://own.txt")

	print("who is here")
	print("  ", players.get_current_player() == bare, " ", players.get_player("9") == large, " ", players.get_player("x"))
	for player in players.get_players():
		print("  ", player.get_id())
	var heir = make_player("bare", "small.pck")
	heir.load()
	yield(wait_for(1), "completed")
	print("  ", players.get_current_player() == heir)
	var model = heir.get_model()
	players.remove_player("bare")
	players.remove_player("9")
	players.remove_player("9")
	print("  ", players.get_current_player() == heir, " ", heir.get_model(), heir.get_md5_code(), " ", players.get_player("9"))
	for node in [model, small.get_model(), large.get_model(), twin.get_model()]:
		node.free()

	print("models that the project brings along")
	print("  ", players.get_builtin_players())
	write(folder + "/orvane_player.json", to_json({"datas": [
		{"model_url": "http://server/robot.glb", "png_url": "http://server/robot.png", "role_name": "Robot"},
		{"model_url": "http://server/robot.glb", "png_url": "", "role_name": "Second robot"},
		{"model_url": "http://../../robot.glb", "png_url": "", "role_name": "Thief"},
		{"model_url": "http://server/cat.pck", "png_url": "none.png", "role_name": "Cat"},
		{"role_name": "Nobody"},
	]}))
	var picture = Image.new()
	picture.create(4, 2, false, Image.FORMAT_RGB8)
	picture.save_png(folder + "/server/robot.png")
	for player in players.get_builtin_players():
		print("  ", player.get_role_name(), " ", player.get_full_file_path().trim_prefix(folder), " ",
				player.get_img_tex().get_size() if player.get_img_tex() else null)
	print("  ", players.get_builtin_players_pck().size(), " ", players.url_is_builtin("http://server/cat.pck"))

	print("settings")
	players.config_set_value("b", "2")
	players.config_set_value("a", "1")
	players.config_save()
	var file = File.new()
	file.open(folder + "/multi_player_cfg.json", File.READ)
	print("  ", file.get_as_text(), " ", players.config_get_value("b"), players.config_get_value("c"))
	var device = MultiPlayerLoader.new().get_device_id()
	print("  ", device.right(device.rfind("-") + 1).length(), " ", device == players.config_get_value("device_id"))

	print("slides")
	file.open(folder + "/server/robot.png", File.READ)
	var page = file.get_buffer(file.get_len())
	file.open(folder + "/talk.ippt", File.WRITE)
	for number in [3, page.size(), 5, 1000000]:
		file.store_32(number)
	file.store_buffer(page)
	file.store_string("slide")
	file.close()
	var talk = load(folder + "/talk.ippt")
	print("  ", talk.get_page_count(), " ", talk.get_page(1).get_size())
	for number in [0, 2, 3, 4]:
		print("  ", talk.get_page(number) != null)
	ResourceSaver.save(folder + "/copy.ippt", talk)
	print("  ", file.get_md5(folder + "/copy.ippt") == file.get_md5(folder + "/talk.ippt"))
	file.open(folder + "/broken.ippt", File.WRITE)
	file.store_32(4000000000)
	file.close()
	print("  ", load(folder + "/broken.ippt"))
	quit()
