# Opens libraries in C as a project does, and tells what goes wrong with broken ones.
extends Node

func open(library, type = ZBNative):
	var native = type.new()
	native.library = library
	print("initialize: ", native.initialize())
	return native

func describe(library):
	print(library.current_library_path if "current_library_path" in library else library.get_current_library_path(), " ",
			library.get_current_dependencies(), " ", library.load_once, " ", library.singleton, " ", library.symbol_prefix, " ",
			library.reloadable)

func descriptions():
	var library = load("res://singleton.zbnlib")
	describe(library)
	library.set("entry/debug", "res://debug.so")
	library.set("entry/Windows.64", "res://changed.so")
	library.symbol_prefix = "my_"
	describe(library)
	for property in library.get_property_list():
		if "/" in property.name:
			print(property.name, " = ", library.get(property.name))
	print(ResourceSaver.save("user://changed.zbnlib", library))
	var file = File.new()
	file.open("user://changed.zbnlib", File.READ)
	print(file.get_as_text())
	describe(load("user://changed.zbnlib"))
	print(library.get("dependency/none"))
	library.set_config_file(null)

func calls():
	var library = ZBNativeLibrary.new()
	library.set("entry/pc", OS.get_executable_path().get_base_dir().plus_file("native_core.so"))
	library.symbol_prefix = "quenra_"
	var first = open(library)
	var second = open(library)
	print(first.call_native("standard_varcall", "count_openings", []))
	for check in ["check_tables", "check_strings", "check_variants"]:
		print(check, ": ", first.call_native("standard_varcall", check, [Transform(Basis(), Vector3(1, 2, 3))]))
	var thing = Reference.new()
	var held = second.call_native("standard_varcall", "hold_object", [thing])
	print(held == thing, " ", weakref(thing).get_ref() == thing)
	var weak = weakref(thing)
	held = null
	thing = null
	print(weak.get_ref())
	# The library is closed while its own code runs.
	print(first.terminate())
	print(second.call_native("standard_varcall", "call_method", [second, "terminate"]))
	print(second.terminate())
	print(second.call_native("standard_varcall", "count_openings", []))
	# A new life: what the library counted is forgotten.
	print(first.initialize(), " ", first.call_native("standard_varcall", "count_openings", []))
	print(first.call_native("fast", "count_openings", []), first.call_native("standard_varcall", "none", []))
	first.library = library
	first.terminate()

func twin():
	var library = QNRNativeLibrary.new()
	library.set("entry/pc", OS.get_executable_path().get_base_dir().plus_file("native_core.so"))
	var native = open(library, QNRNative)
	print(native.call_native("standard_varcall", "check_tables", []))
	native.terminate()

func broken_libraries():
	open(null)
	open(ZBNativeLibrary.new())
	var library = ZBNativeLibrary.new()
	library.set("entry/pc", "none.so")
	open(library)
	library.set("entry/pc", OS.get_executable_path().get_base_dir().plus_file("native_core.so"))
	library.symbol_prefix = "wrong_"
	open(library)

func _ready():
	descriptions()
	calls()
	twin()
	broken_libraries()
	get_tree().quit()
