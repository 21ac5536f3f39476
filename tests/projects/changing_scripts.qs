# Scripts that are saved, replaced or let go of while their functions run.
extends SceneTree

class Man extends Node:
	const WORDS = ["kept"]
	var beard = [1]
	func change():
		set_script(Wolf)
		set_process(true)
		name = "Wolf"
		.set_process_priority(3)
		return [is_processing(), name, process_priority, self.teeth, howl(), beard, WORDS[0]]
	func howl():
		return "hello"
	func leave():
		set_script(null)
		return howl()

class Wolf extends Node:
	var teeth = 42
	func howl():
		return "howl"

class Shelf:
	func _get(name):
		return "nothing" + name

class Holder:
	var held

func compile(source, path = ""):
	var script = QNRScript.new()
	if path:
		script.resource_path = path
	script.source_code = source
	script.reload()
	return script

func save(script, source):
	script.source_code = source
	print("saved: ", script.reload(true) == OK)

func other_scripts():
	var man = Man.new()
	print(man.change())
	man.set_script(Man)
	man.leave()
	man.free()
	print(Shelf.new()[""])

	var shy = compile("extends Node\nfunc _init():\n\tset_script(null)\n")
	var plain = compile("extends Node\nfunc tell():\n\treturn 'plain'\n")
	var picky = compile("extends Node\nfunc _init():\n\tset_script(get_meta('choice'))\n")
	var node = Node.new()
	node.set_meta("choice", plain)
	node.set_script(shy)
	print(node.get_script())
	node.set_script(picky)
	print(node.tell())
	node.free()

func bases():
	var animal = compile("var legs = 4\nfunc tell():\n\treturn legs\n", "res://animal.qs")
	var dog = compile("extends 'res://animal.qs'\nvar tail = ['wags']\nfunc run():\n\treturn [legs, tail]\n", "res://dog.qs")
	var puppy = compile("extends 'res://dog.qs'\nvar toy = 'ball'\nfunc play():\n\treturn [toy, run()]\n", "res://puppy.qs")
	var cat = compile("extends 'res://animal.qs'\nconst Dog = preload('res://dog.qs')\n", "res://cat.qs")
	var dogs = [dog.new(), puppy.new()]
	dogs[0].legs = 3
	save(animal, "var name\nvar feet\nvar eyes\nfunc tell():\n\teyes = [2]\n\treturn [name, feet, eyes]\n")
	for thing in dogs:
		thing.feet = 5
		print(thing.tell(), " ", thing.tail, " ", thing.has_method("run"))
	print(puppy.can_instance(), " ", cat.can_instance())
	save(dog, "extends 'res://animal.qs'\nvar tail\nvar legs\nfunc run():\n\treturn [feet, eyes, legs, tail]\n")
	print(dogs[0].run(), " ", dogs[1].play())
	# A slip stops nothing that still fits.
	save(dog, "extends 'res://animal.qs'\nfunc (")
	save(animal, "var name\nvar feet\nvar eyes\nfunc tell():\n\treturn 'new'\n")
	print(dogs[0].run(), " ", dogs[0].tell())

func inner_classes():
	var outer = compile("const WORD = 'outer'\nclass Inner:\n\tfunc f():\n\t\treturn [WORD]\n")
	var thing = outer.Inner.new()
	print(thing.f())
	save(outer, "const WORD = 'changed'\n")
	print(thing.f())

# Both lose the class that the running function belongs to; what it has begun goes on.
func former_bases():
	var first = compile("var a = 1\nfunc get_a():\n\treturn a\n", "res://first.qs")
	var second = compile("""extends 'res://first.qs'
var b = [1]
var c = [2]
func wait():
	yield(Engine.get_main_loop(), "idle_frame")
	print("wrong: ", c)
func change(script):
	script.source_code = "func tell():\\n\\treturn 'third'"
	script.reload(true)
	c.append(b)
	print(c, " ", tell())
	return .get_a()
func tell():
	return "second"
""", "res://second.qs")
	var third = compile("extends 'res://second.qs'\n")
	first = null
	second = null
	var thing = third.new()
	thing.wait()
	thing.change(third)
	print(thing.tell())
	return thing

func waiting():
	var script = compile("""var words = ['a']
func f():
	get_script().source_code = "func f():\\n\\treturn 'new'"
	get_script().reload(true)
	yield(Engine.get_main_loop(), "idle_frame")
	return words
""")
	var thing = script.new()
	thing.f()
	return thing

func last_holders():
	var holder = Holder.new()
	holder.held = compile("""const WORDS = ['a', 'static']
static func work(holder):
	yield(Engine.get_main_loop(), 'idle_frame')
	holder.held = null
	var kept = []
	for i in 300:
		kept.append([i, Reference.new()])
	print(WORDS[1])
""")
	holder.held.work(holder)

	var dialog = Node.new()
	var button = Node.new()
	dialog.add_child(button)
	button.set_script(compile("""extends Node
const WORDS = ['a', 'closed']
func close():
	get_parent().free()
	var kept = []
	for i in 300:
		kept.append([i, Reference.new()])
	print(WORDS[1])
	yield(Engine.get_main_loop(), 'idle_frame')
"""))
	connect("idle_frame", button, "close", [], CONNECT_ONESHOT)

func _initialize():
	other_scripts()
	bases()
	inner_classes()
	var things = [former_bases(), waiting()]
	yield(self, "idle_frame")
	yield(self, "idle_frame")
	print(things[0].tell(), " ", things[1].f())
	last_holders()
	for i in 3:
		yield(self, "idle_frame")
	quit()
