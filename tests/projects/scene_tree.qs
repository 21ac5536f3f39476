extends SceneTree

class Probe extends Node:
	var ticks = 0
	func _enter_tree():
		print(name, " enters")
	func _ready():
		print(name, " is ready")
	func _exit_tree():
		print(name, " leaves")
	func _process(delta):
		ticks += 1
	func hello(word):
		print(name, " hears ", word)

func ring(timer):
	print(timer, " rings")
	if timer != "third":
		idle(0.1)

func _init():
	var a = Probe.new()
	a.name = "A"
	var b = Probe.new()
	b.name = "B"
	a.add_child(b)
	root.add_child(a)
	var c = Probe.new()
	c.name = "B"
	a.add_child(c, true)
	print(c.name, " ", c.get_path(), " ", b.get_path_to(c))
	# A property that may hold no other object.
	b.multiplayer.allow_object_decoding = true
	b.add_to_group("listeners")
	c.add_to_group("listeners")
	call_group("listeners", "hello", "you")
	yield(create_timer(0.05), "timeout")
	print(a.ticks > 0, " ", get_nodes_in_group("listeners").size(), " ", get_node_count())
	b.queue_free()
	yield(self, "idle_frame")
	yield(self, "idle_frame")
	print(a.get_children().size())
	for i in 2:
		a.add_child(Node2D.new(), true)
	root.print_tree_pretty()
	# A handler may take further steps, in which other timers end.
	for name in ["first", "second", "third"]:
		create_timer(0.01).connect("timeout", self, "ring", [name])
	yield(create_timer(0.5), "timeout")
	quit()
