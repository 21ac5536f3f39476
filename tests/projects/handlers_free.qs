# A call that frees the parent of the object it runs on: the level ends when the player is hit.
extends SceneTree

class Hero extends Node:
	func take_hit(game):
		game.end_level(self)
		return "went on"

class Ghost extends Node:
	func vanish():
		set_script(null)

class Crate extends Object:
	export(Array) var content
	export var weight = 2

class Thief extends Object:
	var crate_id
	export var loot = "" setget , take_loot
	func take_loot():
		instance_from_id(crate_id).free()
		return "gold"

func make_crate():
	var crate = Crate.new()
	crate.content = [Thief.new()]
	crate.content[0].crate_id = crate.get_instance_id()
	return crate

func end_level(player):
	player.get_parent().free()

func _init():
	var background = root.get_child_count()
	for i in 2:
		var level = Node.new()
		root.add_child(level)
		var player = Hero.new()
		level.add_child(player)
		print(player.call("take_hit", self), ", levels left: ", root.get_child_count() - background)
	# What is made where the player was is not taken for an object that runs a call.
	var nodes = []
	for i in 100:
		nodes.append(Node.new())
	for node in nodes:
		node.free()
	print("freed: ", not is_instance_valid(nodes[0]))
	var ghost = Ghost.new()
	ghost.vanish()
	ghost.free()
	print("freed without its script: ", not is_instance_valid(ghost))
	# Objects that go while they are written: their values are asked for one after the other.
	var crate = make_crate()
	var thief = crate.content[0]
	print("written: ", "gold" in var2str(crate), ", freed: ", not is_instance_valid(crate))
	thief.free()
	crate = make_crate()
	thief = crate.content[0]
	print("packed: ", var2bytes(crate, true).size() > 0, ", freed: ", not is_instance_valid(crate))
	thief.free()
	quit()
