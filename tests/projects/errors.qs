extends MainLoop

# Every error ends only the function that it happens in, with a report of its place.
class Thing:
	var number = 1
	func takes_two(a, b: int):
		return a + b

var thing = Thing.new()

func bad_operands():
	var text = "a"
	return 1 + text

func bad_division():
	return 1 / (thing.number - 1)

func bad_index():
	var array = [1]
	return array[3]

func bad_member():
	return thing.missing

func member_is_method():
	return thing.takes_two

func bad_set():
	thing.missing = 3

func bad_method():
	return thing.fly(1)

func bad_argument():
	return thing.takes_two(1, "x")

func too_few_arguments():
	thing = thing.takes_two(1) # and stays what it is

func on_null():
	var nothing = null
	return nothing.act()

func bad_builtin():
	var text = "ab"
	return ord(text)

func bad_builtin_argument():
	return sin(get_text())

func get_text():
	return "x"

func free_reference():
	thing.free()

func free_engine_object():
	OS.free()

# The function stands in the base's file.
func in_inherited_function():
	var file = File.new()
	for name in ["base", "child"]:
		file.open("user://errors_%s.qs" % name, File.WRITE)
		file.store_string("extends \"user://errors_base.qs\"" if name == "child" else "\nfunc f():\n\tvar nothing = null\n\treturn nothing.x\n")
		file.close()
	return load("user://errors_child.qs").new().f()

func failed_assertion():
	assert(thing.number == 2, "two expected")

func bad_typed_value():
	var number: int = 0
	number = thing
	return number

func bad_cast():
	return thing.number as Resource

func bad_iteration():
	for i in true:
		print(i)

func bad_compound():
	thing.number += "x"

func endless(n):
	return endless(n + 1) + 1

func nested():
	print("inner gave ", bad_operands())
	return "outer goes on"

func compile(source):
	var script = QNRScript.new()
	script.set("script/source", source)
	return script.new() if script.can_instance() else null

func _initialize():
	for name in ["bad_operands", "bad_division", "bad_index", "bad_member", "member_is_method", "bad_set", "bad_method", "bad_argument",
			"too_few_arguments", "on_null", "bad_builtin", "bad_builtin_argument", "free_reference",
			"free_engine_object", "in_inherited_function", "failed_assertion", "bad_typed_value",
			"bad_cast", "bad_iteration", "bad_compound"]:
		print(name, ": ", call(name))
	print(nested())
	compile("var a = 1 +\n")
	compile("func f():\n\tbreak\n")
	compile("func f():\n\treturn missing_name\n")
	print(compile("var a = 1\nfunc _init():\n\ta += 1\n").a)

func _idle(_delta):
	return true
