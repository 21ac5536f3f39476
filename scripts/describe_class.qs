# Prints what a class offers beyond its parent: ./run --no-window -s scripts/describe_class.qs Timer
extends SceneTree

func _init():
	var type = OS.get_cmdline_args()[-1]
	# Scripts leave out the underscore with which some names begin, like _File.
	if ClassDB.class_exists("_" + type):
		type = "_" + type
	if not ClassDB.class_exists(type):
		printerr("There is no class '", type, "'.")
		quit(1)
		return
	print(type, " extends ", ClassDB.get_parent_class(type))
	for property in ClassDB.class_get_property_list(type, true):
		if not property.usage & PROPERTY_USAGE_GROUP:
			print("var ", property.name)
	print_callable("func ", ClassDB.class_get_method_list(type, true))
	print_callable("signal ", ClassDB.class_get_signal_list(type, true))
	for constant in ClassDB.class_get_integer_constant_list(type, true):
		print("const ", constant, " = ", ClassDB.class_get_integer_constant(type, constant))
	quit()

func print_callable(kind, members):
	for member in members:
		var arguments = PoolStringArray()
		for argument in member.args:
			arguments.push_back(argument.name)
		print(kind, member.name, "(", arguments.join(", "), ")")
