extends MainLoop

signal born(dog)

# Classes inside this file: inheritance, constructors, constants, static functions and what dies when.
class Animal:
	const LEGS = 4
	var name
	var sound = "..."

	func _init(p_name):
		name = p_name

	func speak():
		return name + " says " + sound

	func legs():
		return LEGS

	func _to_string():
		return "<" + name + ">"

class Dog extends Animal:
	var age: int

	func _init(p_name, p_age = 3).(p_name + "!"):
		sound = "woof"
		age = p_age

	func speak():
		return .speak() + " at " + str(age)

	static func kind(number):
		return "dog " + str(number)

	# Classes that hold each other go all the same.
	class Puppy extends Dog:
		func _init().("pup"):
			pass

		func follow(other):
			var leader: Puppy = other
			return speak() + " behind " + (leader as Animal).name

class Bird extends Animal:
	const WINGS = 2

	func _init().("bird"):
		pass

class Noisy:
	var label

	func _notification(what):
		if what == 1:
			print("gone: ", label)

	func drop_holder(holder):
		holder.clear()
		return "still here: " + label

class Dynamic:
	var stored = {}

	func _set(name, value):
		stored[name] = value
		return true

	func _get(name):
		return stored.get(name)

	func _get_property_list():
		return [{"name": "made_up", "type": TYPE_INT}]

func make(label):
	var noisy = Noisy.new()
	noisy.label = label
	return noisy

func _initialize():
	var dog = Dog.new("rex")
	print(dog.speak(), " ", dog, " ", dog.legs(), " ", Dog.kind(3))
	print(dog is Animal, dog is Dog, dog is Bird, " ", Bird.new().legs(), " ", Bird.WINGS, " ", Bird.LEGS, " ", dog.LEGS)
	print(Dog.Puppy.new().follow(Dog.Puppy.new()))
	print(dog.has_method("speak"), dog.has_method("fly"), " ", dog.get("age"), " ", dog.call("legs"))
	dog.age = 4.7
	dog.set("name", "max")
	print(dog.speak())

	make("first")
	var noisy = make("second")
	print("replacing")
	noisy = make("third")
	var holder = [make("fourth")]
	print(holder[0].drop_holder(holder))
	noisy = null
	print("end")

	for entry in get_script().get_script_signal_list():
		print(entry.name, " ", entry.args[0].name)
	for entry in Dog.get_script_property_list():
		printraw(entry.name, " ")
	print(get_script().get_script_constant_map().has("Dog"))
	# As they stand there.
	var listed = QNRScript.new()
	listed.source_code = "const Z = 1\nconst A = 2\nenum { M, B }\nsignal late\nsignal early\nfunc z(): pass\nstatic func a(): pass\nfunc m(): pass"
	listed.reload()
	for list in [listed.get_script_method_list(), listed.get_script_signal_list()]:
		for entry in list:
			printraw(entry.name, " ")
	print(listed.get_script_constant_map().keys())

	var dynamic = Dynamic.new()
	dynamic.anything = 5
	print(dynamic.anything, " ", dynamic.get_property_list().back().name)

	var copy = dict2inst(inst2dict(dog)) if false else weakref(dog)
	print(copy.get_ref() == dog)
	dog = null
	print(copy.get_ref())

func _idle(_delta):
	return true
