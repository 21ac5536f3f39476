extends MainLoop

# Pictures become textures: at run time, and from what their import left.
const PICTURE = "res://script_picture.png"
const IMPORTED = "res://script_picture.stex"
const STORED = "res://script_texture.tresource"

func _initialize():
	var image = Image.new()
	image.create(2, 1, false, Image.FORMAT_LA8)
	image.fill(Color(1, 1, 1, 0.2))
	var texture = ImageTexture.new()
	print(ResourceSaver.save(PICTURE, texture) == ERR_INVALID_PARAMETER)
	texture.create_from_image(image, Texture.FLAG_FILTER)
	print(texture.get_size(), " ", texture.has_alpha(), " ", texture.flags)
	print(ResourceSaver.save(PICTURE, texture), " ", ResourceSaver.get_recognized_extensions(texture))
	var read = Image.new()
	print(read.load(PICTURE), " ", read.get_size())

	print(ResourceLoader.load(PICTURE) == null)
	var file = File.new()
	file.open(IMPORTED, File.WRITE)
	file.store_string("ZBST")
	for number in [2, 20, 1, 10]:
		file.store_16(number)
	file.store_32(Texture.FLAG_REPEAT)
	file.store_32(image.get_format())
	file.store_buffer(image.get_data())
	file.close()
	file.open(PICTURE + ".import", File.WRITE)
	file.store_string("[remap]\n\nimporter=\"texture\"\ntype=\"StreamTexture\"\npath=\"" + IMPORTED + "\"\n")
	file.close()
	var imported = ResourceLoader.load(PICTURE)
	print(imported.get_class(), " ", imported.get_size(), " ", imported.flags, " ", imported.get_data().get_data() == image.get_data())
	print(imported == ResourceLoader.load(PICTURE), " ", imported.load_path == IMPORTED)

	print(ResourceSaver.save(STORED, texture))
	var stored = ResourceLoader.load(STORED)
	print(stored.get_class(), " ", stored.get_size(), " ", stored.flags, " ", stored.get_data().get_data() == image.get_data())

	var noise = NoiseTexture.new()
	noise.width = 8
	noise.noise = OpenSimplexNoise.new()
	print(noise.get_data() == null, " ", noise.get_size())

	for path in [PICTURE, PICTURE + ".import", IMPORTED, STORED]:
		Directory.new().remove(path)

func _idle(_delta):
	return true
