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

class Guest extends Node:
	var heard = []
	var turning_point
	var turning_node
	func hear(what):
		heard.append(what)
		if what == turning_point:
			turning_point = null
			var home = turning_node.get_parent()
			home.remove_child(turning_node)
			home.add_child(turning_node)
	func _enter_tree():
		hear("enter")
	func _ready():
		hear("ready")
	func _exit_tree():
		hear("exit")
	func _notification(what):
		if what == NOTIFICATION_ENTER_TREE:
			hear("arrive")
		elif what == NOTIFICATION_EXIT_TREE:
			hear("leave")

class Vanishing extends Node:
	func leave():
		if get_parent():
			get_parent().free()
	func _get(property):
		if property == "door":
			leave()
	func _set(property, value):
		if property == "door":
			leave()
		return false
	func _get_property_list():
		leave()
		return []

class Steady extends Node:
	func _set(_name, _value):
		return false
	func _get(_name):
		return null
	func _get_property_list():
		return []

# Loses its script when it is asked for anything.
class Fickle extends Steady:
	func _set(_name, _value):
		set_script(null)
		return false
	func _get(_name):
		set_script(null)
	func _get_property_list():
		set_script(null)
		return []

class Banner extends Control:
	func _notification(what):
		if what == NOTIFICATION_EXIT_CANVAS:
			set_as_toplevel(not is_set_as_toplevel())

class Pennant extends Control:
	func _notification(what):
		if what == NOTIFICATION_EXIT_CANVAS:
			get_parent().free()

# Wants another camera to have the view that it loses, or takes the place of the new one away.
class Watcher extends Camera:
	const BECAME_CURRENT = 50
	const LOST_CURRENT = 51
	var heir
	var doomed
	func _notification(what):
		if what == BECAME_CURRENT:
			print(name, " sees")
		elif what == LOST_CURRENT and doomed:
			doomed.free()
		elif what == LOST_CURRENT and heir:
			heir.make_current()

# Takes in whoever has left the place before it, and closes at once.
class Neighbour extends Node:
	var guest
	func _notification(what):
		if what == NOTIFICATION_MOVED_IN_PARENT:
			var hut = Node.new()
			hut.add_child(guest)
			hut.free()

class Parent extends Reference:
	func _notification(what):
		if what == NOTIFICATION_PREDELETE:
			print("told last")

class Child extends Parent:
	func _notification(what):
		if what == NOTIFICATION_PREDELETE:
			print("told first")

class Clinging extends Node:
	var home
	func _notification(what):
		if what == NOTIFICATION_PREDELETE:
			home.add_child(self)
			add_child(home)

class Eraser extends Reference:
	var animation
	func erase():
		animation.clear()

# Takes the focus while it leaves the tree.
class Field extends LineEdit:
	func _notification(what):
		if what == NOTIFICATION_EXIT_TREE:
			grab_focus()
			grab_click_focus()

# A part of a control that closes the page when it gets another size.
class Closing extends Control:
	func _notification(what):
		if what == NOTIFICATION_RESIZED:
			find_parent("Page").free()

# Takes its row away when that comes into a container with another theme.
class Fussy extends Label:
	var has_heard = false
	func _notification(what):
		if what == NOTIFICATION_THEME_CHANGED and not has_heard:
			has_heard = true
			get_parent().free()

# Take away whom they are tied to when they hear where they are.
class Jealous extends RigidBody:
	func _notification(what):
		if what == NOTIFICATION_TRANSFORM_CHANGED and has_node("../Rival"):
			get_node("../Rival").free()

class Jealous2D extends RigidBody2D:
	func _notification(what):
		if what == NOTIFICATION_TRANSFORM_CHANGED and has_node("../Rival"):
			get_node("../Rival").free()

func close_with(part):
	part.rect_size = Vector2(500, 500)
	part.set_script(Closing)

func close_page(_value, bar):
	var page = bar.find_parent("Page")
	bar.get_parent().remove_child(bar)
	bar.queue_free()
	page.free()

func open_page(control):
	var page = Control.new()
	page.name = "Page"
	control.rect_size = Vector2(200, 100)
	page.add_child(control)
	root.add_child(page)
	return control

func press(control, event):
	event.pressed = true
	control.call("_gui_input", event)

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
	for question in [["set", ["mood", 1]], ["get", ["mood"]], ["get_property_list", []]]:
		var fickle = Fickle.new()
		fickle.callv(question[0], question[1])
		print(question[0], ", has a script: ", fickle.get_script() != null)
		fickle.free()
	var child = Child.new()
	child = null
	# Objects that go while they are written: their values are asked for one after the other.
	var crate = make_crate()
	var thief = crate.content[0]
	print("written: ", "gold" in var2str(crate), ", freed: ", not is_instance_valid(crate))
	thief.free()
	crate = make_crate()
	thief = crate.content[0]
	print("packed: ", var2bytes(crate, true).size() > 0, ", freed: ", not is_instance_valid(crate))
	thief.free()
	var animation = Animation.new()
	animation.add_track(Animation.TYPE_VALUE)
	animation.track_set_path(0, "Door:open")
	animation.track_insert_key(0, 0.5, [1])
	var track_copy = Animation.new()
	var eraser = Eraser.new()
	eraser.animation = animation
	track_copy.connect("tracks_changed", eraser, "erase")
	animation.copy_track(0, track_copy)
	print("copied: ", track_copy.track_get_path(0), " ", track_copy.track_get_key_value(0, 0), ", left: ", animation.get_track_count())
	# Nodes above that leave and come back in the middle: each coming and going is heard once.
	for point in ["arrive", "enter", "ready", "exit", "leave"]:
		var street = Node.new()
		var house = Node.new()
		var guest = Guest.new()
		house.add_child(guest)
		house.add_child(Node.new())
		street.add_child(house)
		guest.turning_point = point
		guest.turning_node = street
		root.add_child(street)
		street.remove_child(house)
		print(point, ": ", guest.heard, ", inside: ", guest.is_inside_tree(), " ", house.get_child(1).is_inside_tree())
		house.free()
		street.free()
	print("nodes left: ", get_node_count() - background)
	# A property's function that frees the node above, and this one with it.
	for question in ["get", "set", "get_property_list"]:
		var frame = Node.new()
		var door = Vanishing.new()
		frame.add_child(door)
		match question:
			"get":
				door.get("door")
			"set":
				door.set("door", 1)
			"get_property_list":
				door.get_property_list()
		print(question, " frees: ", not is_instance_valid(door))
	# Nobody takes in a node that dies, nor does that take in others.
	var shelter = Node.new()
	var clinging = Clinging.new()
	clinging.home = shelter
	clinging.free()
	print("taken in: ", shelter.get_child_count(), " ", shelter.get_parent())
	shelter.free()
	# The mouse finds nothing of a control that went to the top level while it left.
	var banner = Banner.new()
	root.add_child(banner)
	root.remove_child(banner)
	print("at the top level: ", banner.is_set_as_toplevel())
	banner.free()
	root.input(InputEventMouseMotion.new())
	var mast = Node2D.new()
	var pennant = Pennant.new()
	mast.add_child(pennant)
	root.add_child(mast)
	pennant.set_as_toplevel(true)
	print("freed on its way to the top level: ", not is_instance_valid(pennant))
	# A node that goes to another parent before the first has told its other children. It outlives both.
	var row = Node.new()
	var neighbour = Neighbour.new()
	neighbour.guest = Node.new()
	neighbour.guest.name = "Guest"
	row.add_child(neighbour.guest)
	row.add_child(neighbour)
	row.remove_child(neighbour.guest)
	print("left alone: ", neighbour.guest.get_parent())
	neighbour.guest.free()
	row.free()
	var watchers = []
	for title in ["First", "Second", "Third"]:
		watchers.append(Watcher.new())
		watchers.back().name = title
		var tower = Spatial.new()
		tower.add_child(watchers.back())
		root.add_child(tower)
	watchers[0].heir = watchers[1]
	watchers[2].make_current()
	watchers[2].doomed = watchers[1].get_parent()
	watchers[1].make_current()
	print("has the view: ", root.get_camera().name)
	for i in [0, 2]:
		watchers[i].heir = null
		watchers[i].doomed = null
		watchers[i].get_parent().free()
	var field = Field.new()
	root.add_child(field)
	field.free()
	var button = Button.new()
	root.add_child(button)
	button.grab_focus()
	print("has the focus: ", button.has_focus())
	button.free()
	# What a control does to its parts may close the page that it belongs to.
	var wheel = InputEventMouseButton.new()
	wheel.button_index = BUTTON_WHEEL_DOWN
	var accept = InputEventAction.new()
	accept.action = "ui_accept"
	for part_class in [VScrollBar, LineEdit, PopupMenu]:
		var tree = open_page(Tree.new())
		var item = tree.create_item()
		for i in 30:
			tree.create_item()
		tree.scroll_to_item(item)
		item.set_editable(0, true)
		if part_class == PopupMenu:
			item.set_cell_mode(0, TreeItem.CELL_MODE_RANGE)
			item.set_text(0, "small,large", "")
		item.select(0)
		for part in tree.get_children():
			if part is VScrollBar:
				part.connect("value_changed", self, "close_page", [part])
			elif part is part_class:
				close_with(part)
		press(tree, wheel if part_class == VScrollBar else accept)
		print("closed: ", not is_instance_valid(tree))
	var name_field = open_page(LineEdit.new())
	close_with(name_field.get_menu())
	var right_click = InputEventMouseButton.new()
	right_click.button_index = BUTTON_RIGHT
	press(name_field, right_click)
	print("closed: ", not is_instance_valid(name_field))
	for container in [VBoxContainer, TabContainer, ViewportContainer, GraphEdit]:
		var themed = container.new()
		themed.theme = Theme.new()
		var label_row = GraphNode.new()
		label_row.add_child(Fussy.new())
		themed.add_child(label_row)
		print("closed: ", not is_instance_valid(label_row))
		themed.free()
	for pair in [[Jealous.new(), RigidBody.new(), PinJoint.new()], [Jealous2D.new(), RigidBody2D.new(), PinJoint2D.new()]]:
		var ring = Node.new()
		root.add_child(ring)
		pair[0].name = "Jealous"
		pair[1].name = "Rival"
		pair[0].set_notify_transform(true)
		for node in pair:
			ring.add_child(node)
		var prefix = "nodes/" if pair[2] is Joint else ""
		pair[2].set(prefix + "node_b", NodePath("../Rival"))
		pair[2].set(prefix + "node_a", NodePath("../Jealous"))
		print("tied to nobody: ", not is_instance_valid(pair[1]))
		ring.free()
	# What only the tree tells its nodes, said by somebody else.
	var list = ScrollContainer.new()
	for message in [Node.NOTIFICATION_ENTER_TREE, Node.NOTIFICATION_EXIT_TREE, CanvasItem.NOTIFICATION_ENTER_CANVAS]:
		list.notification(message)
	root.add_child(list)
	list.notification(CanvasItem.NOTIFICATION_ENTER_CANVAS)
	list.free()
	root.input(InputEventMouseMotion.new())
	# Only the tree's own background takes the focus, and goes back behind the others.
	var own = root.get_child(0)
	root.add_child(own.duplicate())
	root.move_child(own, 1)
	yield(self, "idle_frame")
	print("behind the others: ", own.get_index() == 0, " of ", root.get_child_count(), ", has the focus: ", is_background_control_focus())
	quit()
