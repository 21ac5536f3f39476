# A part of the copy frees what is above it, and others free the originals.
extends SceneTree

class Bomb extends Node:
	export var fuse = 1 setget burn
	func burn(rest):
		fuse = rest
		if rest == 0 and get_parent():
			get_parent().free()

class Wrecker extends Node:
	export var victim = 0 setget aim
	func aim(id):
		victim = id
		if not get_parent() and instance_from_id(id):
			instance_from_id(id).free()

func _init():
	var ship = Node.new()
	var bomb = Bomb.new()
	ship.add_child(bomb)
	bomb.owner = ship
	var ships = PackedScene.new()
	ships.pack(ship)
	ships.resource_path = "res://ship.tscn"
	ship.free()
	ship = ships.instance()
	bomb = ship.get_child(0)
	ship.remove_child(bomb)
	bomb.fuse = 0
	ship.add_child(bomb)
	bomb.owner = ship
	var copy = ship.duplicate()
	print(copy.get_child(0).fuse)
	copy.free()
	ship.free()

	for is_all_gone in [true, false]:
		var room = Node.new()
		var desk = Node.new()
		var wrecker = Wrecker.new()
		room.add_child(desk)
		desk.add_child(wrecker)
		wrecker.victim = (room if is_all_gone else wrecker).get_instance_id()
		print(desk.duplicate(), ", gone: ", not is_instance_valid(desk), " ", not is_instance_valid(wrecker))
		if not is_all_gone:
			room.free()
	quit()
