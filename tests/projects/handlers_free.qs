# A call that frees the parent of the object it runs on: the level ends when the player is hit.
extends SceneTree

class Hero extends Node:
	func take_hit(game):
		game.end_level(self)
		return "went on"

class Ghost extends Node:
	func vanish():
		set_script(null)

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
	quit()
