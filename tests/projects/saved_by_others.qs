extends SceneTree

# What texts that may come from anybody can do, and what they can't. Nothing in here may say "code ran".
const CODE = "extends Resource\nfunc _init():\n\tprint(\"code ran\")\n"
const ITEM = "res://script_item.qs"

func write(path, text):
	var file = File.new()
	file.open(path, File.WRITE)
	file.store_string(text)
	file.close()

func settings():
	write(ITEM, "extends Resource\nexport var count = 1\nexport(Resource) var more\n")
	write("user://sword.qs", CODE)
	write("user://sword.tresource", """[zb_resource type="Resource" load_steps=3 format=2]

[sub_resource type="QNRScript" id=1]
script/source = "%s"

[sub_resource type="Resource" id=2]
script = SubResource( 1 )

[resource]
""" % CODE.c_escape())
	write("user://sword.tscn", "[zb_scene format=2]\n[ext_resource path=\"user://sword.qs\" type=\"Texture\" id=1]\n[node name=\"Sword\" type=\"Node\"]\n")
	var script = "Object(QNRScript,\"script/source\":\"%s\")" % CODE.c_escape()
	var lines = ["[game]", "script=" + script,
			"holder=Object(Reference,\"script\":%s)" % script,
			"engine=Object(_Engine,\"time_scale\":0.25,\"more\":[%s,Object(Node,\"name\":0)])" % script,
			"file=Resource(\"user://sword.tresource\")",
			"scene=Resource(\"user://sword.tscn\")",
			"script_file=Resource(\"user://sword.qs\")",
			"text=Object(RichTextLabel,\"bbcode_enabled\":true,\"bbcode_text\":\"[img]user://sword.tresource[/img]\")",
			"missing=Resource(\"res://moved.tresource\")",
			"replaced=Object(Resource,\"resource_path\":\"%s\",\"resource_name\":\"theirs\")" % ITEM,
			"last=7"]
	var config = ConfigFile.new()
	print(config.parse(PoolStringArray(lines).join("\n")) == OK, " ", config.get_section_keys("game"))
	print(config.get_value("game", "holder").get_script(), " ", Engine.time_scale, " ", config.get_value("game", "replaced").resource_path)
	config.get_value("game", "text").free()

# The game's own come back, and what it has loaded itself may be named.
func own_things():
	var item = load(ITEM).new()
	item.count = 5
	item.more = InputEventKey.new()
	item.more.scancode = KEY_A
	var copy = str2var(var2str(item))
	print(copy.get_script() == load(ITEM), " ", copy.count, " ", copy.more.as_text())
	write("user://armour.qs", "extends Reference\nvar weight = 3\n")
	var saved = { "@path": "user://armour.qs", "@subpath": "", "weight": 4 }
	var modification = load("user://armour.qs")
	print(dict2inst(saved).weight, " ", str2var("Resource(\"user://armour.qs\")") == modification)

func formulas():
	var formula = Expression.new()
	for text in ["str2var('[1, 2]')", "str2var('[Object(_Directory, \\'a\\':0), Resource(\\'%s\\'), InputEvent(KEY, 65)]')" % ITEM,
			"bytes2var(whole, true)", "bytes2var(ids, false)"]:
		print(formula.parse(text.replace("\\'", "\\\""), ["whole", "ids"]) == OK, " ",
				formula.execute([var2bytes(Resource.new(), true), var2bytes([Resource.new()])], null, false))

func instances():
	dict2inst({ "@path": "user://sword.qs", "@subpath": "" })

# Chat and fonts get pictures.
func markup():
	var picture = Image.new()
	picture.create(3, 2, false, Image.FORMAT_RGB8)
	picture.save_png("user://smile.png")
	write("user://letters.fnt", "page id=0 file=\"sword.tresource\"\npage id=1 file=\"smile.png\"\n")
	var label = RichTextLabel.new()
	label.set_use_bbcode(true)
	root.add_child(label)
	label.append_bbcode("a[img]user://sword.tresource[/img]b[img]user://smile.png[/img]c[img]res://no.png[/img]d[font=user://letters.fnt]e[/font]")
	print(label.text)
	var font = BitmapFont.new()
	font.create_from_fnt("user://letters.fnt")
	print(font.get_texture_count(), " ", font.get_texture(0).get_size())

func _init():
	settings()
	own_things()
	formulas()
	instances()
	markup()
	for path in [ITEM, "user://sword.qs", "user://sword.tresource", "user://sword.tscn", "user://armour.qs", "user://smile.png", "user://letters.fnt"]:
		Directory.new().remove(path)
	quit()
