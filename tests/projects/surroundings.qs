# What worlds get from their surroundings: environments and reflections.
extends SceneTree

func sky_of(environment):
	return environment.background_sky.get_class() if environment and environment.background_sky else "none"

func _init():
	print("environments")
	var world = root.world
	var first = WorldEnvironment.new()
	var second = WorldEnvironment.new()
	first.environment = Environment.new()
	second.environment = Environment.new()
	root.add_child(first)
	print("  ", world.environment == first.environment, " ", sky_of(first.environment), " ", first.get_groups().size())
	root.add_child(second)
	root.remove_child(first)
	print("  ", world.environment == second.environment)
	root.remove_child(second)
	print("  ", world.environment)
	# The next level is there with the same one before the last level goes.
	var next = WorldEnvironment.new()
	next.environment = first.environment
	root.add_child(first)
	root.add_child(next)
	root.remove_child(first)
	print("  ", world.environment == next.environment)
	next.free()
	print("  ", world.environment)
	root.add_child(second)
	second.environment = second.environment
	print("  ", world.environment == second.environment, " ", sky_of(world.environment))
	second.environment = null
	print("  ", world.environment, " ", second.get_groups().size())
	# Another viewport with a world of its own.
	var view = Viewport.new()
	view.own_world = true
	view.add_child(first)
	root.add_child(view)
	print("  ", world.environment, " ", view.find_world().environment == first.environment)
	view.world = World.new()
	print("  ", view.find_world().environment == first.environment)
	view.free()
	second.notification(28)
	print("  ", world.environment == second.environment, " ", sky_of(world.environment))
	second.free()

	print("reflections")
	var probe = ReflectionProbe.new()
	root.add_child(probe)
	print("  ", probe.get_transformed_aabb(), " ", probe.cull_mask)
	for offset in [Vector3(5, -5, 0.5), Vector3(0.9, 0, 0)]:
		probe.origin_offset = offset
		print("  ", probe.origin_offset)
	probe.extents = Vector3(0.5, 1, 1)
	print("  ", probe.origin_offset, " ", probe.get_transformed_aabb())
	probe.extents = Vector3(0, -5, 2)
	print("  ", probe.extents, " ", probe.origin_offset.snapped(Vector3(0.001, 0.001, 0.001)))
	for is_interior in [false, true]:
		probe.interior_enable = is_interior
		var shown = []
		for property in probe.get_property_list():
			if property.name.begins_with("interior_") and property.usage & PROPERTY_USAGE_EDITOR:
				shown.append(property.name)
		print("  ", shown)
	quit()
