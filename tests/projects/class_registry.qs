# What scripts learn about classes by name.
extends MainLoop

func names(infos):
	var result = []
	for info in infos:
		result.append(info.name)
	return result

func create_and_drop():
	return weakref(ClassDB.instance("Reference"))

func _initialize():
	print(ClassDB.class_exists("Node"), " ", ClassDB.class_exists("Nothing"), " ", "Node" in ClassDB.get_class_list())
	print(ClassDB.get_parent_class("Node"), " [", ClassDB.get_parent_class("Object"), "]")
	print(ClassDB.is_parent_class("Node", "Object"), " ", ClassDB.is_parent_class("Object", "Node"), " ", ClassDB.is_parent_class("Node", "Node"))
	print("AStar" in ClassDB.get_inheriters_from_class("Reference"), " ", "Reference" in ClassDB.get_inheriters_from_class("Reference"))
	print(ClassDB.can_instance("Node"), " ", ClassDB.can_instance("InputEvent"), " ", ClassDB.is_class_enabled("Node"))

	# What is created is owned as everywhere: counted objects by their users, others by the script.
	print(create_and_drop().get_ref())
	var node = ClassDB.instance("Node")
	print(node.get_class(), " ", ClassDB.instance("Nothing"))

	# A second one of what the engine has one of is nobody's.
	for name in ["ProjectSettings", "TranslationServer", "Performance"]:
		ClassDB.instance(name).free()
	print(ProjectSettings.has_setting("application/config/name"), " ", TranslationServer.translate("Node"), " ", is_instance_valid(Performance))

	print(ClassDB.class_set_property(node, "name", "Renamed"), " ", ClassDB.class_get_property(node, "name"))
	print(ClassDB.class_set_property(node, "nothing", 1) == ERR_UNAVAILABLE, " ", ClassDB.class_get_property(node, "nothing"))
	print(ClassDB.class_get_property(node, "PAUSE_MODE_STOP"))
	node.free()

	print(ClassDB.class_has_signal("Node", "script_changed"), " ", ClassDB.class_get_signal("Node", "nothing"))
	print(ClassDB.class_get_signal("Object", "script_changed"))
	print(names(ClassDB.class_get_signal_list("Reference", true)), " ", names(ClassDB.class_get_signal_list("Reference")))
	print(names(ClassDB.class_get_property_list("FuncRef", true)))
	print(ClassDB.class_has_method("FuncRef", "free", true), " ", ClassDB.class_has_method("FuncRef", "get_class"))
	print(names(ClassDB.class_get_method_list("FuncRef", true)))
	for method in ClassDB.class_get_method_list("_Thread", true):
		if method.name == "start":
			print(names(method.args), " ", method.default_args, " ", method["return"]["class_name"])

	print(ClassDB.class_get_integer_constant_list("_Thread", true), " ", ClassDB.class_get_integer_constant("_Thread", "PRIORITY_HIGH"))
	print(ClassDB.class_has_integer_constant("_Thread", "NOTHING"), " ", ClassDB.class_get_integer_constant("_Thread", "NOTHING"))

func _idle(_delta):
	return true
