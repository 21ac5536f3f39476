# Uses classes of a library in C, and scripts in a language that another library brings.
extends Node

func on_hurt(amount):
	print("hurt by ", amount)

func names(list):
	var result = []
	for item in list:
		result.push_back(item.name)
	return result

func wolves():
	var wolf = $Wolf
	print(wolf.health, " ", wolf.mood, " ", wolf.describe(), " ", wolf.get("size"))
	wolf.mood = "sleepy"
	var script = wolf.get_script()
	print(script.get_instance_base_type(), " ", script.is_tool(), " ", script.instance_has(wolf), " ", script.instance_has(self))
	print(names(script.get_script_method_list()), names(script.get_script_property_list()), script.get_script_signal_list())
	print(script.get_property_default_value("health"), " ", script.get_class_documentation())
	script.get_method_documentation("howl")
	script.library = null
	var base = script.get_base_script()
	print(base.get_class_name(), " ", base.can_instance(), " ", base.get_base_script().can_instance())
	var creature = base.new()
	print(creature.describe(), " ", creature.get("mood"))
	print(creature.vanish(), " ", is_instance_valid(creature))
	print(wolf.bind(self), " ", wolf.bind(self))
	# It dies, and its script goes while it still runs.
	print(wolf.hit(3), " ", wolf.hit(9), " ", wolf.get_script(), " ", "health" in wolf)

func make(name, library):
	var script = NativeScript.new()
	script.set_class_name(name)
	script.library = library
	return script

func make_on_thread(library):
	var script = make("Spirit", library)
	print("on a thread: ", script.can_instance())
	return script

func make_scene(path):
	return load(path).instance()

func reloaded():
	var library = load("res://creatures.zbnlib")
	# The scene's scripts still need it.
	var spirit = make("Spirit", library).new()
	print(spirit.count_alive(), " ", spirit is Reference)
	var bubble = Node.new()
	bubble.set_script(make("Bubble", library))
	print(is_instance_valid(bubble), " ", make("Bubble", library).new(), " ", spirit.count_alive())
	var stone = Reference.new()
	stone.set_script(make("Wolf", library))
	print(stone.has_method("describe"), " ", spirit.count_alive())
	stone = null
	$Wolf.free()
	spirit = null
	print("reload")
	var thread = Thread.new()
	thread.start(self, "make_scene", "res://den.tscn")
	var den = thread.wait_to_finish()
	print(den.health, " ", den.get_node("Wolf").health, " ", den.get_node("Lost").get("health"))
	den.free()
	thread.start(self, "make_on_thread", library)
	var script = thread.wait_to_finish()
	yield(get_tree(), "idle_frame")
	yield(get_tree(), "idle_frame")
	print("a frame later: ", script.can_instance())
	print(ResourceSaver.save("user://spirit.zbns", script), " ", load("user://spirit.zbns").new().count_alive())
	# It lives on when the player closes the library.
	Engine.set_meta("spirit", script.new())

func create(script):
	return script.new()

func faults():
	var library = ZBNativeLibrary.new()
	print(make("Wolf", library).can_instance())
	for path in ["nowhere.so", "res://native_language.so"]:
		library.set("entry/pc", path)
		print(make("Wolf", library).can_instance())
	library = ZBNativeLibrary.new()
	library.symbol_prefix = "faulty_"
	library.set("entry/pc", OS.get_executable_path().get_base_dir().plus_file("native_scripts.so"))
	var egg = make("Egg", library)
	print(egg.get_instance_base_type(), " ", make("Hen", library).get_instance_base_type())
	create(make("Ghost", library))

# The other module has the same classes in tables of its own.
func twin():
	var library = QNRNativeLibrary.new()
	library.set("entry/pc", "res://native_scripts_twin.so")
	var script = QNRNativeScript.new()
	script.set_class_name("Wolf")
	script.library = library
	script.library = library
	var wolf = script.new()
	print(wolf.describe(), " ", script.get_base_script().get_class(), " ", ResourceSaver.save("user://wolf.qnns", script))
	wolf.free()
	print(load("user://wolf.qnns").get_class_documentation())

func tallies():
	var basket = $Basket
	print(basket.apples, " ", basket.pears, " ", basket.add(1, 2), " ", basket.get("nuts"), " ", basket.has_method("add"))
	basket.apples = 10
	print(basket.add(), " ", names(basket.get_script().get_script_property_list()))
	print(basket.get_script().reload())
	basket.get_script().source_code += "plums = 1\n"
	print(basket.get_script().reload(true), " ", "plums" in basket)
	var full = load("res://full.tally")
	print(full.get_base_script() == basket.get_script(), " ", full.get_instance_base_type())
	var node = full.new(1)
	print(node.add(1))
	node.free()
	for path in ["broken", "orphan", "empty"]:
		var script = load("res://" + path + ".tally")
		print(path, ": ", script.can_instance())
	create(load("res://empty.tally"))
	var reference = Reference.new()
	reference.set_script(full)
	print(PluginScript.new().can_instance())
	print(ResourceSaver.save("user://full.tally", full), " ", load("user://full.tally").source_code == full.source_code)
	Engine.set_meta("seeds", load("res://loose.tally").new())

func _ready():
	wolves()
	tallies()
	yield(reloaded(), "completed")
	faults()
	twin()
	get_tree().quit()
