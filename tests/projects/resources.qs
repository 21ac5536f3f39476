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
	# What is switched off is kept for when it is switched on again.
	for row in [[SpatialMaterial, "params_grow_amount", 2], [ParticlesMaterial, "orbit_velocity", 3], [CanvasItemMaterial, "particles_anim_h_frames", 4],
			[NavigationMesh, "geometry/collision_mask", 5], [CPUParticles, "emission_sphere_radius", 6], [CPUParticles2D, "emission_sphere_radius", 7],
			[BakedLightmap, "environment_custom_energy", 8], [CSGPolygon, "spin_sides", 9]]:
		var thing = row[0].new()
		thing.set(row[1], row[2])
		var twin = thing.duplicate()
		print(twin.get(row[1]))
		if thing is Node:
			thing.free()
			twin.free()
	print(ResourceSaver.save(PATH, null) == ERR_INVALID_PARAMETER, " ", ResourceSaver.get_recognized_extensions(null).size())

func _idle(_delta):
	return true
