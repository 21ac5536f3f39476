extends MainLoop

# Resources are saved, found in the cache, and loaded anew.
const PATH = "res://script_resource.translation"

class Note extends Resource:
	export(Resource) var reply

func _initialize():
	var resource = Translation.new()
	resource.add_message("tree", "Baum")
	print(ResourceSaver.save(PATH, resource, ResourceSaver.FLAG_COMPRESS | ResourceSaver.FLAG_CHANGE_PATH))
	print("translation" in ResourceSaver.get_recognized_extensions(resource), " ", "translation" in ResourceLoader.get_recognized_extensions_for_type(""))
	print(ResourceLoader.exists(PATH), " ", ResourceLoader.has_cached(PATH), " ", ResourceLoader.get_dependencies(PATH).size())

	var loaded = ResourceLoader.load(PATH)
	print(loaded.get_message("tree"), " ", ResourceLoader.has(PATH), " ", loaded == ResourceLoader.load(PATH))
	print(loaded == ResourceLoader.load(PATH, "", true))
	var steps = ResourceLoader.load_interactive(PATH, "Translation")
	print(steps.wait() == ERR_FILE_EOF, " ", steps.get_resource() == loaded)

	Directory.new().remove(PATH)
	print(ResourceLoader.load("res://missing.translation") == null)
	var note = Note.new()
	note.reply = Note.new()
	var copy = note.duplicate(true)
	print(copy is Note, " ", copy.reply is Note, " ", copy.reply == note.reply)
	print(ResourceSaver.save("res://note.tresource", note))
	Directory.new().remove("res://note.tresource")
	print(ResourceSaver.save(PATH, null) == ERR_INVALID_PARAMETER, " ", ResourceSaver.get_recognized_extensions(null).size())

func _idle(_delta):
	return true
