# A walker finds its way around a lake, over grounds that a scene brings, until a bridge comes and goes.
extends SceneTree

func add(node, parent, place = Vector2()):
	node.position = place
	parent.add_child(node)
	return node

func square(from, to):
	return PoolVector2Array([from, Vector2(to.x, from.y), to, Vector2(from.x, to.y)])

func make_ground(outlines):
	var ground = NavigationPolygon.new()
	for outline in outlines:
		ground.add_outline(outline)
	ground.make_polygons_from_outlines()
	return ground

func _init():
	var navigation = Navigation2D.new()
	root.add_child(navigation)
	var island = add(NavigationPolygonInstance.new(), navigation)
	island.navpoly = make_ground([square(Vector2(0, 0), Vector2(100, 100)), square(Vector2(40, 20), Vector2(60, 80))])
	print("around ", navigation.get_simple_path(Vector2(10, 45), Vector2(90, 45)))
	print("in the lake ", navigation.get_closest_point(Vector2(45, 50)))

	var shore = add(NavigationPolygonInstance.new(), navigation, Vector2(120, 0))
	shore.navpoly = make_ground([square(Vector2(0, 0), Vector2(50, 100))])
	print("without a bridge ", navigation.get_simple_path(Vector2(90, 45), Vector2(150, 45)))
	var bridge = add(NavigationPolygonInstance.new(), navigation, Vector2(100, 0))
	bridge.navpoly = make_ground([square(Vector2(0, 0), Vector2(20, 100))])
	print("over the bridge ", navigation.get_simple_path(Vector2(90, 45), Vector2(150, 45)))
	print("edge by edge ", navigation.get_simple_path(Vector2(90, 45), Vector2(150, 45), false))
	print(navigation.get_closest_point_owner(Vector2(110, 10)) == bridge)
	bridge.enabled = false
	print("closed ", navigation.get_simple_path(Vector2(90, 45), Vector2(150, 45)))
	bridge.enabled = true

	# Saved and loaded, the ways are the same.
	for node in [island, shore, bridge]:
		node.owner = navigation
	var scene = PackedScene.new()
	scene.pack(navigation)
	ResourceSaver.save("user://ways.tscene", scene)
	navigation.free()
	var copy = ResourceLoader.load("user://ways.tscene", "", true).instance()
	root.add_child(copy)
	print("loaded ", copy.get_simple_path(Vector2(10, 45), Vector2(150, 45)))
	Directory.new().remove("user://ways.tscene")
	copy.get_child(2).free()
	print("fallen ", copy.get_simple_path(Vector2(10, 45), Vector2(150, 45)))
	quit()
