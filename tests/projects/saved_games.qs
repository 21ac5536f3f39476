# What a player has saved comes back as it was, and so do copies.
extends SceneTree

func add(title, parent, owner, node = Node2D.new()):
	node.name = title
	parent.add_child(node)
	node.owner = owner
	return node

func pack(level):
	var scene = PackedScene.new()
	scene.pack(level)
	return scene

func save(level, path, flags = 0):
	var error = ResourceSaver.save(path, pack(level), flags)
	level.free()
	return error

func write(path, text):
	var file = File.new()
	file.open(path, File.WRITE)
	file.store_string(text)
	file.close()

func remove(path):
	Directory.new().remove(path)

# While the level from it still runs.
func last_save(format):
	var path = "user://save." + format
	var level = Path2D.new()
	level.curve.add_point(Vector2(1, 2))
	save(level, path)
	var running = load(path).instance()
	running.curve.set_point_position(0, Vector2(7, 7))
	var again = load(path).instance()
	print(format, " ", again.curve.get_point_position(0), " ", running.curve.resource_path == path + "::1")
	# Another level in the same file has another thing under that number.
	var carried = running.curve
	level = CollisionShape2D.new()
	level.shape = CircleShape2D.new()
	save(level, path)
	var other = load(path).instance()
	print(other.shape is CircleShape2D, " ", other.shape.resource_path == path + "::1")
	for node in [running, again, other]:
		node.free()

# Files of the project are shared, unless they are read past the cache.
func shared():
	var path = "res://script_level.tscn"
	var level = Path2D.new()
	level.curve.add_point(Vector2(1, 2))
	save(level, path)
	var first = load(path).instance()
	var second = load(path).instance()
	var fresh = ResourceLoader.load(path, "", true).instance()
	print(first.curve == second.curve, " ", first.curve == fresh.curve)
	remove(path)
	for node in [first, second, fresh]:
		node.free()

func hero():
	var hero = Node2D.new()
	hero.name = "Hero"
	add("Body", hero, hero)
	add("Hand", hero, hero)
	var scene = pack(hero)
	hero.free()
	return scene

func things_of_the_level():
	var from_memory = hero()
	ResourceSaver.save("user://hero.tscn", from_memory)
	var level = Node2D.new()
	for from in [load("user://hero.tscn"), from_memory]:
		var hero = add("Hero" if from.resource_path else "Stranger", level, level, from.instance())
		hero.move_child(add("Smoke", hero, null), 0)
		hero.move_child(add("Shadow", hero, level), 1)
		add("Sword", hero.get_node("Hand"), level)
		add("Hat", hero, level)
	save(level, "user://level.tscn")
	level = load("user://level.tscn").instance()
	level.print_tree()
	print(level.get_node("Stranger/Hand").owner.name)
	level.free()

# The next version of the game has no such scene.
func missing_scene(format):
	ResourceSaver.save("user://bat.tscn", hero())
	var level = Node2D.new()
	var bat = add("Bat", level, level, load("user://bat.tscn").instance())
	bat.position.x = 3
	bat.add_to_group("enemies", true)
	add("Chest", level, level)
	save(level, "user://cave." + format)
	remove("user://bat.tscn")
	level = load("user://cave." + format).instance()
	level.print_tree()
	print(level.get_child(0).position, level.get_child(0).get_groups())
	level.free()

# As scripts lie in delivered games.
func compiled_script():
	write("res://script_item.qs", "extends Resource\nexport var count = 1\n")
	var code = load("res://script_item.qs").get_as_byte_code()
	remove("res://script_item.qs")
	var file = File.new()
	file.open("res://script_item.qsc", File.WRITE)
	file.store_buffer(code)
	file.close()
	write("res://script_item.qs.remap", "[remap]\npath=\"res://script_item.qsc\"\n")
	var item = load("res://script_item.qs").new()
	item.count = 7
	var copies = [bytes2var(var2bytes(item, true), true)]
	for path in ["user://item.tresource", "user://item.resource"]:
		ResourceSaver.save(path, item, ResourceSaver.FLAG_BUNDLE_RESOURCES)
		copies.append(load(path))
	for copy in copies:
		print(copy.get_script() == item.get_script(), " ", copy.count)
	remove("res://script_item.qs.remap")
	remove("res://script_item.qsc")

func clocks_and_pickers():
	var level = add("Level", root, null)
	for title in ["Running", "Stopped"]:
		add(title, level, level, Timer.new()).autostart = true
		level.get_node(title).request_ready()
	root.remove_child(level)
	root.add_child(level)
	level.get_node("Stopped").stop()
	var picker = add("Picker", level, level, ColorPicker.new())
	picker.margin_left = 10
	var copies = [level.duplicate(), pack(level).instance()]
	copies.append(pack(copies[1]).instance())
	for copy in copies:
		root.add_child(copy)
		print(copy.get_node("Running").is_stopped(), " ", copy.get_node("Stopped").is_stopped(), " ", copy.get_node("Picker").margin_left)

func _init():
	last_save("tscn")
	last_save("scene")
	shared()
	things_of_the_level()
	missing_scene("tscn")
	missing_scene("scene")
	compiled_script()
	clocks_and_pickers()
	quit()
