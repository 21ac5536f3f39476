# What the tree refuses, and the order in which pause, priorities and input-free frames reach nodes.
extends SceneTree

class Worker extends Node:
	var seen = []
	func _init(p_name = "copy", p_seen = []):
		name = p_name
		seen = p_seen
	func _process(_delta):
		seen.append(name)
	func _notification(what):
		if what in [NOTIFICATION_PAUSED, NOTIFICATION_UNPAUSED]:
			seen.append(name + (" pauses" if what == NOTIFICATION_PAUSED else " goes on"))

class Guard extends Node:
	func _notification(what):
		if what == NOTIFICATION_MOVED_IN_PARENT:
			print(name, " is now ", get_index())
	func follow(whom):
		print(name, " follows ", whom)
	func aim(at, strength, _shots = 1):
		print(name, " aims at ", at, " with ", strength)
	func rest():
		print(name, " rests")
	func whistle():
		print(name, " whistles")
		Input.parse_input_event(InputEventAction.new())

class Meddler extends Node:
	func _enter_tree():
		# The parent walks over its children now.
		var late = Node.new()
		get_parent().add_child(late)
		late.free()

func _init():
	var seen = []
	var first = Worker.new("first", seen)
	var second = Worker.new("second", seen)
	var child = Worker.new("child", seen)
	second.process_priority = -1
	first.add_child(child)
	root.add_child(first)
	root.add_child(second)
	yield(self, "idle_frame")
	seen.clear()
	yield(self, "idle_frame")
	print(seen)

	seen.clear()
	paused = true
	# Scripts hear of the tree's pause only, as those of finished games expect.
	child.pause_mode = Node.PAUSE_MODE_PROCESS
	yield(self, "idle_frame")
	print(seen)
	paused = false

	# A node can't be put below itself.
	first.get_parent().remove_child(first)
	child.add_child(first)
	print(first.get_parent())

	var copy = first.duplicate()
	print(copy.get_child_count(), " ", copy.get_child(0).name)
	copy.free()

	# Copies of nodes that got their names by themselves don't pile these up.
	for i in 2:
		var twin = Node.new()
		twin.name = "Twin"
		first.add_child(twin)
	var twin_copy = first.get_child(first.get_child_count() - 1).duplicate()
	print(twin_copy.name.begins_with("Twin"))
	twin_copy.free()

	var holder = Node.new()
	var meddler = Meddler.new()
	holder.add_child(meddler)
	root.add_child(holder)
	print(holder.get_child_count())
	first.free()
	print(has_group("idle_process"))

	# Null is a value for methods that need one, and the end of the values for others.
	var guards = Node.new()
	root.add_child(guards)
	for label in ["Ann", "Bob", "Cid"]:
		var guard = Guard.new()
		guard.name = label
		guards.add_child(guard)
	guards.get_child(0).add_to_group("guards")
	for flags in [GROUP_CALL_DEFAULT, GROUP_CALL_REALTIME]:
		call_group_flags(flags, "guards", "follow", null)
		call_group_flags(flags, "guards", "aim", null, 5)
		call_group_flags(flags, "guards", "rest", null, null, 3)
		yield(self, "idle_frame")
		yield(self, "idle_frame")
	call_group_flags(GROUP_CALL_UNIQUE, "guards", "whistle")
	call_group_flags(GROUP_CALL_UNIQUE, "guards", "follow", null)
	for colour in ["red", "green", "blue", "black"]:
		guards.get_child(0).add_to_group(colour)
		call_group_flags(GROUP_CALL_UNIQUE, colour, "follow", colour)
	yield(self, "idle_frame")
	yield(self, "idle_frame")
	guards.get_child(0).free()
	guards.get_child(0).free()

	# The root stays, but it can be changed.
	root.name = "top"
	print(root.get_path())
	replace_root()
	print(root.get_path())
	# The root goes last, after the script.
	root.connect("tree_exited", self, "replace_root")
	quit()

func replace_root():
	root = null
