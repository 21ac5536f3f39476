extends SceneTree

# A game is packed, started, modified and brought up to date while it runs.
var folder = OS.get_environment("XDG_DATA_HOME") + "/game/"

const SIGN = "[zb_scene format=2]\n[node name=\"%s\" type=\"Node\"]\n"
const REMAP = "[remap]\npath=\"%s\"\n"
const HERO = "extends Reference\nvar health = %d\n"
const SENT = """[zb_resource type="Resource" load_steps=2 format=2]
[sub_resource type="QNRScript" id=1]
script/source = "extends Resource\nfunc _init():\n\tprint('code runs')"
[resource]
script = SubResource( 1 )
"""
const GAME = """extends SceneTree
const PACKS = "%s"

func get_text(path):
	var file = File.new()
	return file.get_as_text() if file.open(path, File.READ) == OK else null

func list(path):
	var dir = Directory.new()
	dir.open(path)
	dir.list_dir_begin(true)
	var names = []
	var name = dir.get_next()
	while name:
		names.append(name)
		name = dir.get_next()
	return names

func _init():
	print(OS.get_user_data_dir().get_file())
	var levels = "res://levels/"
	var scene = load(levels + "/sign.tscene")
	print(scene.get_state().get_node_name(0), " ", scene == load(levels + "../levels/sign.tscene"))
	TranslationServer.set_locale("zh_CN")
	print(scene.get_state().get_node_name(0))
	print(inst2dict(load("res://hero.qs").new()))
	print(list("res://"))

	# Beside the pack, "res://" finds what others have sent, too. The game may run that, their texts may not.
	print(str2var('Resource("res://hero.qs")').new().health)
	var chat = RichTextLabel.new()
	chat.append_bbcode("[img]res://sent.tresource[/img]")
	chat.free()
	load("res://sent.tresource")

	# Options hold only what the player has changed.
	ProjectSettings.set_setting("display/window/size/fullscreen", false)
	ProjectSettings.save_custom("user://override.cfg")
	print(get_text("user://override.cfg").split("\\n\\n", true, 2)[2].c_escape())

	# The next version comes.
	Directory.new().rename(PACKS + "next.pck", PACKS + "game.pck")
	print(get_text("res://notes.txt"))

	ProjectSettings.load_resource_pack(PACKS + "mod.pck")
	print(load("res://hero.qs").new().health, " ", list("res://"))
	print(get_text("user://save.txt"), " ", get_text(PACKS + "save.txt"))
	quit()
"""

func write(path, content):
	var file = File.new()
	file.open(path, File.WRITE)
	file.store_buffer(content if content is PoolByteArray else content.to_utf8())
	file.close()

func pack(name, files):
	var packer = PCKPacker.new()
	packer.pck_start(folder + name)
	var count = 0
	for path in files:
		count += 1
		var source = folder + "%s.%d" % [name, count]
		write(source, files[path])
		packer.add_file(path, source)
	packer.flush()

func _init():
	Directory.new().make_dir_recursive(folder)
	var script = QNRScript.new()
	script.source_code = HERO % 3
	var settings = {
		"application/config/name": "Delivered",
		"display/window/size/fullscreen": true,
		"locale/translation_remaps": { "res://levels/sign.tscene": ["res://levels/sign_zh.tscene:zh_CN"] },
	}
	for setting in settings:
		ProjectSettings.set_setting(setting, settings[setting])
	ProjectSettings.save_custom(folder + "project.binary")
	var file = File.new()
	file.open(folder + "project.binary", File.READ)
	var files = {
		"res://project.binary": file.get_buffer(file.get_len()),
		"res://game.qs": GAME % folder,
		"res://hero.qs.remap": REMAP % "res://hero.qsc",
		"res://hero.qsc": script.get_as_byte_code(),
		"res://levels/sign.tscene": SIGN % "Welcome",
		"res://levels/sign_zh.tscene.remap": REMAP % "res://levels/zh.tscene",
		"res://levels/zh.tscene": SIGN % "Huanying",
		"res://notes.txt": "The first version.",
	}
	pack("game.pck", files)
	files["res://game.qs"] += "# Longer than before."
	files["res://notes.txt"] = "The second version."
	pack("next.pck", files)
	pack("mod.pck", { "res://hero.qs": HERO % 100, "user://save.txt": "modified", folder + "save.txt": "modified" })
	write(folder + "save.txt", "saved")
	write(folder + "sent.tresource", SENT)

	var output = []
	var options = "--no-window --audio-driver Dummy --language en --main-pack game.pck -s res://game.qs"
	OS.execute("sh", ["-c", "exec $EMULATOR '%s' --path '%s' %s" % [OS.get_executable_path(), folder, options]], true, output, true)
	# Behind the player's name.
	print(output[0].split("\n \n", true, 1)[1])
	quit()
