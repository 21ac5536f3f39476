extends MainLoop

# Two threads load the same scripts and scenes in any order: both get the same ones, whole, and nothing is reported.
const SCRIPTS = 6
const ROUNDS = 25

var start = Semaphore.new()

func write_file(path, text):
	var file = File.new()
	file.open(path, File.WRITE)
	file.store_string(text)
	file.close()

# Each script extends the one before it, each scene shows the next script and holds the one before it.
func write_project(folder):
	for i in SCRIPTS:
		var text = "extends Node\n" if i == 0 else "extends \"%s/s%d.qs\"\n" % [folder, i - 1]
		if i > 1:
			text += "const OTHER_%d = preload(\"%s/s%d.qs\")\n" % [i, folder, i - 2]
		for j in 40:
			text += "func f%d_%d(a):\n\treturn a + %d\n" % [i, j, i + j]
		write_file("%s/s%d.qs" % [folder, i], text)
		var scene = "[zb_scene load_steps=4 format=2]\n\n[ext_resource path=\"%s/s%d.qs\" type=\"Script\" id=1]\n" % [folder, i]
		if i > 0:
			scene += "[ext_resource path=\"%s/n%d.tscn\" type=\"PackedScene\" id=2]\n" % [folder, i - 1]
		scene += "\n[sub_resource type=\"QNRScript\" id=1]\nscript/source = \"extends Node\nfunc get_number():\n\treturn %d\n\"\n" % i
		scene += "\n[node name=\"Root\" type=\"Node\"]\nscript = ExtResource( 1 )\n"
		scene += "\n[node name=\"Built\" type=\"Node\" parent=\".\"]\nscript = SubResource( 1 )\n"
		if i > 0:
			scene += "\n[node name=\"Inner\" parent=\".\" instance=ExtResource( 2 )]\n"
		write_file("%s/n%d.tscn" % [folder, i], scene)

func remove_project(folder):
	var directory = Directory.new()
	for i in SCRIPTS:
		directory.remove("%s/s%d.qs" % [folder, i])
		directory.remove("%s/n%d.tscn" % [folder, i])
	directory.remove(folder)

func load_all(work):
	var random = RandomNumberGenerator.new()
	random.seed = work[1]
	var loaded = {}
	start.wait()
	while loaded.size() < 2 * SCRIPTS:
		var i = random.randi() % SCRIPTS
		var path = work[0] + ("/s%d.qs" if random.randi() % 2 else "/n%d.tscn") % i
		if loaded.has(path):
			continue
		loaded[path] = load(path)
		if path.ends_with(".qs"):
			if not loaded[path].can_instance():
				return "half a script: " + path
			continue
		var node = loaded[path].instance()
		if node.get_script() == null or not node.has_method("f%d_1" % i) or node.get_node("Built").get_number() != i:
			return "half a scene: " + path
		node.free()
	return loaded

func _initialize():
	var faults = {}
	for round_number in ROUNDS:
		var folder = "user://round%d" % round_number
		Directory.new().make_dir_recursive(folder)
		write_project(folder)
		var threads = [Thread.new(), Thread.new()]
		for i in 2:
			threads[i].start(self, "load_all", [folder, round_number * 2 + i])
		for _i in 2:
			start.post()
		var first = threads[0].wait_to_finish()
		var second = threads[1].wait_to_finish()
		remove_project(folder)
		if first is String or second is String:
			faults[first if first is String else second] = true
			continue
		for path in first:
			if first[path] != second[path]:
				faults["two of " + path] = true
	print(faults.keys())

func _idle(_delta):
	return true
