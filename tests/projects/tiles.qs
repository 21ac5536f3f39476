# A level of tiles: a ball falls on it, somebody finds a way through it, and it is saved and loaded. Scripts that choose subtiles
# change and free the map that asks them.
extends SceneTree

class Gardener extends TileSet:
	var map
	var victim

	func _is_tile_bound(drawn, neighbour):
		return drawn == 1 and neighbour == 0

	func _forward_subtile_selection(id, mask, node, position):
		if victim:
			victim.free()
			victim = null
			return Vector2(7, 7)
		# The cell that is asked for is gone when the answer comes.
		if position == Vector2(1, 0):
			node.set_cellv(position, -1)
		return Vector2(mask & 1, position.x)

func make_texture():
	var image = Image.new()
	image.create(32, 32, false, Image.FORMAT_RGBA8)
	image.fill(Color(0.5, 0.5, 0.5))
	var texture = ImageTexture.new()
	texture.create_from_image(image)
	return texture

func make_tiles(tiles):
	var square = PoolVector2Array([Vector2(), Vector2(32, 0), Vector2(32, 32), Vector2(0, 32)])
	# Rock, which is concave and has to be split, and floor.
	var rock = ConvexPolygonShape2D.new()
	rock.points = PoolVector2Array([Vector2(), Vector2(16, 8), Vector2(32, 0), Vector2(32, 32), Vector2(0, 32)])
	var floor_polygon = NavigationPolygon.new()
	floor_polygon.vertices = square
	floor_polygon.add_polygon(PoolIntArray([0, 1, 2, 3]))
	for id in 2:
		tiles.create_tile(id)
		tiles.tile_set_name(id, ["rock", "floor"][id])
		tiles.tile_set_texture(id, make_texture())
	tiles.tile_set_shape(0, 0, rock)
	tiles.tile_set_navigation_polygon(1, floor_polygon)
	return tiles

func add_map(parent, tiles):
	var map = TileMap.new()
	map.tile_set = tiles
	map.cell_size = Vector2(32, 32)
	parent.add_child(map)
	return map

func drop_ball(at):
	var ball = KinematicBody2D.new()
	var shape = CollisionShape2D.new()
	shape.shape = CircleShape2D.new()
	shape.shape.radius = 4
	ball.add_child(shape)
	ball.position = at
	root.add_child(ball)
	yield(self, "physics_frame")
	var hit = ball.move_and_collide(Vector2(0, 200))
	print("ball at ", at, " ", "lands at %s on %s, cell %s" % [ball.position.round(), hit.collider.name, hit.collider_metadata] if hit
			else "falls")
	ball.free()

func _init():
	var tiles = make_tiles(TileSet.new())
	var ways = Navigation2D.new()
	root.add_child(ways)
	var map = add_map(ways, tiles)
	map.name = "Cave"
	for x in 20:
		for y in 5:
			map.set_cell(x, y, 0 if x == 17 and y != 4 else 1)
	map.update_dirty_quadrants()
	print("around the wall: ", ways.get_simple_path(Vector2(16, 20), Vector2(624, 20)))
	map.set_cell(17, 0, 1)
	yield(self, "idle_frame")
	print("through the gap: ", ways.get_simple_path(Vector2(16, 20), Vector2(624, 20)))

	yield(drop_ball(Vector2(17 * 32 + 16, -20)), "completed")
	map.position.x = 100
	yield(drop_ball(Vector2(17 * 32 + 116, -20)), "completed")
	yield(drop_ball(Vector2(17 * 32 + 16, -20)), "completed")

	# The parent collides for a second map, which shares the tiles.
	var body = StaticBody2D.new()
	body.name = "Ship"
	body.position = Vector2(1000, 100)
	root.add_child(body)
	var deck = add_map(body, tiles)
	deck.collision_use_parent = true
	deck.set_cell(0, 0, 0, false, true)
	deck.position.y = 10
	yield(drop_ball(Vector2(1016, 0)), "completed")
	tiles.tile_set_shape(0, 0, null)
	yield(drop_ball(Vector2(1016, 0)), "completed")

	# A scene with its tiles in text form.
	tiles.tile_set_tile_mode(1, TileSet.AUTO_TILE)
	tiles.autotile_set_bitmask(1, Vector2(2, 0), 16)
	map.set_cell(-3, -2, -5, true, false, true, Vector2(-1, 3))
	var scene = PackedScene.new()
	scene.pack(map)
	print("saved: ", ResourceSaver.save("user://tiles.tscn", scene))
	var copy = load("user://tiles.tscn").instance()
	print("loaded alike: ", copy.get("tile_data") == map.get("tile_data"), " ", copy.tile_set.get("1/autotile/bitmask_flags"), " ",
			copy.get_cell(-3, -2), copy.get_cell_autotile_coord(-3, -2), copy.is_cell_y_flipped(-3, -2))
	Directory.new().remove("user://tiles.tscn")
	copy.set("format", 7)
	copy.set("tile_data", PoolIntArray([0, 1]))
	copy.set("format", 0)
	copy.set("tile_data", PoolIntArray([65536, 1, 7]))
	print("damaged data: ", copy.get_used_cells())
	copy.free()

	var gardener = make_tiles(Gardener.new())
	gardener.tile_set_tile_mode(1, TileSet.AUTO_TILE)
	map = add_map(root, gardener)
	for x in 3:
		map.set_cell(x, 0, 1)
	map.set_cell(1, -1, 0)
	map.set_cell(2, -1, 0)
	map.update_bitmask_region()
	print("chosen: ", map.get_used_cells(), " ", map.get_cell_autotile_coord(0, 0), " ", map.get_cell_autotile_coord(2, 0))
	gardener.victim = Node2D.new()
	root.add_child(gardener.victim)
	map = add_map(gardener.victim, gardener)
	map.set_cell(0, 0, 1)
	map.update_bitmask_region()
	print("map lives: ", is_instance_valid(map))
	quit()
