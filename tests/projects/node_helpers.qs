# Resources that wait in a scene, the searches of the node helper, and what the engine tells about itself.
extends SceneTree

func names_of(resources):
	var names = []
	for resource in resources:
		names.append(resource.resource_name)
	return names

func create(title):
	var resource = Resource.new()
	resource.resource_name = title
	return resource

func add_node(parent, title):
	var node = Node.new()
	node.name = title
	parent.add_child(node)
	return node

func show(preloader):
	print(preloader.resources[0], " ", names_of(preloader.resources[1]))

func _init():
	var preloader = ResourcePreloader.new()
	var icon = create("an icon")
	for title in ["icon", "icon", "icon", "Coin"]:
		preloader.add_resource(title, icon)
	preloader.add_resource("icon 2", create("another"))
	show(preloader)
	preloader.rename_resource("icon 3", "Coin")
	preloader.rename_resource("icon", "icon")
	preloader.remove_resource("icon 2")
	show(preloader)
	print(preloader.has_resource("icon 2"), " ", preloader.get_resource_list().size(), " ", preloader.get_resource("icon") == icon)

	print("-- refused")
	preloader.add_resource("nothing", null)
	preloader.remove_resource("icon 2")
	preloader.rename_resource("icon 2", "icon")
	print(preloader.get_resource("icon 2"))
	show(preloader)

	print("-- stored")
	var packed = PackedScene.new()
	packed.pack(preloader)
	var copy = packed.instance()
	show(copy)
	copy.resources = [["a", "b", "a"], [icon, null, create("the last")]]
	show(copy)
	copy.resources = [["a", "b"], [icon]]
	print(copy.get_resource_list().size())
	copy.resources = [["a"], [icon]]
	copy.resources = []
	print(copy.get_resource_list().size())
	copy.free()
	preloader.free()

	print("-- found")
	var help = HvkNodeHelp.new()
	var house = add_node(root, "House")
	var deep = add_node(add_node(house, "Cellar"), "Lamp")
	var near = add_node(house, "Lamp")
	print(help.get_root_node(deep) == deep, " ", help.find_node(house, "Lamp") == near, " ", help.find_node(house, "House") == house)
	print(help.find_node(house, "lamp"), " ", help.find_node(null, "Lamp"), " ", help.get_root_node(null))
	for path in ["res://images/logo.png", "res://"]:
		print(help.to_res_path(ProjectSettings.globalize_path(path)))
	print(help.to_res_path("/elsewhere/logo.png"))

	print("-- measured")
	print(Performance.get_monitor(Performance.TIME_FPS), " ", Performance.get_monitor(Performance.TIME_PROCESS))
	print(Performance.get_monitor(Performance.MONITOR_MAX), " ", Performance.get_monitor(-1))
	var nodes = Performance.get_monitor(Performance.OBJECT_NODE_COUNT)
	var orphans = Performance.get_monitor(Performance.OBJECT_ORPHAN_NODE_COUNT)
	root.remove_child(house)
	print(nodes - Performance.get_monitor(Performance.OBJECT_NODE_COUNT), " ", Performance.get_monitor(Performance.OBJECT_ORPHAN_NODE_COUNT) - orphans)
	house.free()
	print(Performance.get_monitor(Performance.MEMORY_STATIC) > 0, " ", Performance.get_monitor(Performance.OBJECT_COUNT) > 0)
	quit()
