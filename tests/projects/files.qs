extends MainLoop

# Files and folders as scripts use them. Everything lies in one folder, which is gone at the end.
const ROOT = "res://script_files"

func path(name):
	return ROOT.plus_file(name)

func write_text(name, text):
	var file = File.new()
	file.open(path(name), File.WRITE)
	file.store_string(text)
	file.close()

func numbers():
	var file = File.new()
	file.endian_swap = true
	print(file.open(path("numbers"), File.WRITE_READ), " ", file.is_open())
	file.store_16(0x1234)
	file.endian_swap = false
	file.store_16(0x1234)
	file.store_64(-2)
	file.store_double(0.1)
	file.store_pascal_string("Grüße")
	file.seek(0)
	print(Array(file.get_buffer(4)), " ", file.get_64(), " ", file.get_double(), " ", file.get_pascal_string())
	file.seek_end(-5)
	print(file.get_buffer(10).size(), " ", file.eof_reached(), " ", file.get_error() == ERR_FILE_EOF, " ", file.get_len())
	# Opening another file closes this one.
	print(file.open(path("missing"), File.READ) == ERR_FILE_NOT_FOUND, " ", file.is_open(), " ", file.get_error() == ERR_UNCONFIGURED)
	print(file.open(ROOT, File.READ) == OK, " ", file.file_exists(ROOT), " ", file.file_exists(path("numbers")))

func text():
	write_text("text", "a\r\nb\n")
	var file: File = File.new()
	file.open(path("text"), File.READ)
	file.get_8()
	print(file.get_as_text().c_escape(), " ", file.get_position(), " ", file.get_md5(path("text")))
	file.open(path("text"), File.WRITE)
	file.store_csv_line(["x", "y \"z\"", "two\nlines", "w"])
	file.store_csv_line(["a,b", "c"], ";")
	# It can't be read, and must not be waited for.
	print(file.get_as_text() == "")
	file.open(path("text"), File.READ)
	print(file.get_csv_line(), " ", file.get_csv_line(";"))

func values():
	var value = { "list": [1, 2.5, "three", null], "at": Vector2(1, 2) }
	var file = File.new()
	file.open(path("values"), File.WRITE_READ)
	file.store_var(value)
	file.store_var(Reference.new(), true)
	# A length that the file doesn't hold.
	file.store_32(0x7fffffff)
	file.seek(0)
	print(file.get_var())
	print(file.get_var())
	print(file.get_var(), " ", file.eof_reached())

func layers():
	var key = PoolByteArray()
	for i in 32:
		key.append(i)
	var file = File.new()
	print(file.open_encrypted(path("secret"), File.WRITE, key))
	file.store_line("hidden")
	print(file.open_encrypted(path("secret"), File.READ, key), " ", file.get_line())
	# Neither a wrong key nor a wrong mode costs what is there.
	key.remove(0)
	print(file.open_encrypted(path("secret"), File.WRITE, key) == ERR_INVALID_PARAMETER, " ", file.is_open())
	print(file.open_encrypted_with_pass(path("secret"), File.WRITE_READ, "word") == ERR_UNAVAILABLE)
	print(file.open_encrypted_with_pass(path("secret"), File.READ, "word") == ERR_FILE_CORRUPT)
	file.open_encrypted_with_pass(path("other"), File.WRITE, "word")
	file.store_line("by word")
	file.open_encrypted_with_pass(path("other"), File.READ, "word")
	print(file.get_line())
	file.seek_end(~(1 << 63))
	print(file.get_position())
	# The byte order is also that of the header, not of what is inside.
	file.endian_swap = true
	print(file.open_encrypted_with_pass(path("other"), File.READ, "word") == ERR_FILE_UNRECOGNIZED)
	file.endian_swap = false

	for mode in [File.COMPRESSION_FASTLZ, File.COMPRESSION_DEFLATE, File.COMPRESSION_ZSTD, File.COMPRESSION_GZIP]:
		file.open_compressed(path("packed"), File.WRITE, mode)
		file.store_string("again ".repeat(2000))
		file.open_compressed(path("packed"), File.READ)
		var content = file.get_as_text()
		file.open(path("packed"), File.READ)
		print(content == "again ".repeat(2000), " ", file.get_len() < 1000, " ", file.get_buffer(4).get_string_from_ascii())
	print(file.open_compressed(path("packed"), File.READ_WRITE) == ERR_UNAVAILABLE)
	print(file.open_compressed(path("packed"), File.WRITE, 9) == ERR_INVALID_PARAMETER)
	print(file.open_compressed(path("text"), File.READ) == ERR_FILE_UNRECOGNIZED)

func closed():
	var file = File.new()
	file.close()
	print(file.get_8(), " ", file.get_csv_line().size(), " ", file.get_var())
	file.flush()
	file.open(path("text"), File.READ)
	print(file.get_buffer(-1).size(), " ", file.get_buffer(0).size())

func list(dir: Directory, skip_navigational = false, skip_hidden = false):
	var names = []
	dir.list_dir_begin(skip_navigational, skip_hidden)
	var name = dir.get_next()
	while name != "":
		names.append(name + "/" if dir.current_is_dir() else name)
		name = dir.get_next()
	dir.list_dir_end()
	names.sort()
	return names

func folders():
	var dir = Directory.new()
	print(dir.get_current_dir(), " ", dir.open(ROOT), " ", dir.get_current_dir())
	print(dir.open(path("nowhere")) == OK, " ", dir.get_current_dir())
	print(dir.make_dir_recursive("deep/deeper"), " ", dir.dir_exists("deep/deeper"), " ", dir.dir_exists("res://deep"))
	print(dir.make_dir(path("side")), " ", dir.get_current_dir())
	write_text("deep/.hidden", "")
	print(dir.copy(path("text"), path("deep/copy")), " ", dir.rename(path("deep/copy"), path("deep/renamed")))
	print(dir.rename(path("side"), path("elsewhere")) == ERR_DOES_NOT_EXIST)
	print(dir.change_dir("deep"), " ", list(dir), " ", list(dir, true), " ", list(dir, true, true))
	print(dir.copy("renamed", "again"), " ", dir.file_exists("again"))
	print(dir.file_exists("renamed"), " ", dir.file_exists(path("text")), " ", dir.get_space_left() > 0)
	print(dir.remove(path("deep")) == OK)

func remove_all(folder):
	var dir = Directory.new()
	dir.open(folder)
	for name in list(dir, true):
		if name.ends_with("/"):
			remove_all(folder.plus_file(name.trim_suffix("/")))
		else:
			dir.remove(name)
	dir.remove(folder)

func _initialize():
	Directory.new().make_dir_recursive(ROOT)
	numbers()
	text()
	values()
	layers()
	closed()
	folders()
	remove_all(ROOT)
	print(Directory.new().dir_exists(ROOT))

func _idle(_delta):
	return true
