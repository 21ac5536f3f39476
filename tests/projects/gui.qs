# Controls worked with the mouse and with keys: layout, focus, popups, drags, tooltips, and handlers that free what calls them.
extends SceneTree

var pointer = Vector2()
var mask = 0

class Tile extends Control:
	func _gui_input(event):
		if event is InputEventMouseButton:
			print("  ", name, " ", "press " if event.pressed else "release ", event.position)
		elif event is InputEventKey:
			print("  ", name, " key ", event.pressed)
	func _get_minimum_size():
		return Vector2(40, 20)
	func get_drag_data(position):
		set_drag_preview(Control.new())
		return name
	func can_drop_data(position, data):
		return data != name
	func drop_data(position, data):
		print("  ", name, " gets ", data, " at ", position)

class Killer extends Control:
	var moments = {
		NOTIFICATION_MOUSE_ENTER: "enter", NOTIFICATION_FOCUS_ENTER: "focus", NOTIFICATION_MOUSE_EXIT: "exit",
		NOTIFICATION_RESIZED: "resize", NOTIFICATION_VISIBILITY_CHANGED: "hide", NOTIFICATION_MODAL_CLOSE: "close",
	}
	var moment = ""
	func kill_at(now):
		if now == moment:
			moment = ""
			get_parent().free()
	func _notification(what):
		if moments.has(what):
			kill_at(moments[what])
	func _gui_input(event):
		if event is InputEventMouseButton:
			kill_at("press")
	func get_drag_data(position):
		kill_at("drag")

func send(event):
	event.position = pointer
	event.button_mask = mask
	Input.parse_input_event(event)

func button(pressed):
	mask = 1 if pressed else 0
	var event = InputEventMouseButton.new()
	event.button_index = BUTTON_LEFT
	event.pressed = pressed
	send(event)

func move(position):
	var event = InputEventMouseMotion.new()
	event.relative = position - pointer
	pointer = position
	send(event)

func click(position):
	move(position)
	button(true)
	button(false)

func press_key(scancode):
	for pressed in [true, false]:
		var event = InputEventKey.new()
		event.scancode = scancode
		event.pressed = pressed
		Input.parse_input_event(event)
	yield(self, "idle_frame")

func add_tile(parent, title, position):
	var tile = Tile.new()
	tile.name = title
	tile.rect_position = position
	tile.focus_mode = Control.FOCUS_ALL
	parent.add_child(tile)
	return tile

func turn(control, times):
	control.size_flags_horizontal = Control.SIZE_SHRINK_END if times % 2 else Control.SIZE_FILL
	if times > 0:
		call_deferred("turn", control, times - 1)

func focused():
	var owner = root.get_child(0).get_focus_owner()
	return owner.name if owner else "nobody"

func _init():
	yield(self, "idle_frame")
	var page = Control.new()
	page.name = "page"
	page.set_anchors_and_margins_preset(Control.PRESET_WIDE)
	root.add_child(page)
	print(page.rect_size == root.get_visible_rect().size, " ", is_background_control_focus())

	print("-- layout")
	var panel = PanelContainer.new()
	panel.add_stylebox_override("panel", StyleBoxEmpty.new())
	page.add_child(panel)
	var first = add_tile(panel, "first", Vector2())
	first.size_flags_horizontal = Control.SIZE_SHRINK_END
	panel.rect_size = Vector2(100, 50)
	yield(self, "idle_frame")
	print(panel.rect_size, " ", first.get_rect())
	# The last one counts, however many come in one frame.
	turn(first, 250)
	yield(self, "idle_frame")
	yield(self, "idle_frame")
	print(first.get_rect())
	first.rect_min_size = Vector2(120, 0)
	yield(self, "idle_frame")
	print(panel.rect_size, " ", first.get_rect())
	panel.free()

	print("-- focus")
	var a = add_tile(page, "a", Vector2(0, 0))
	var b = add_tile(page, "b", Vector2(100, 0))
	var c = add_tile(page, "c", Vector2(0, 100))
	click(Vector2(110, 5))
	print(focused(), " ", is_background_control_focus())
	Input.action_press("ui_left")
	print(Input.is_action_pressed("ui_left"), " ", Input.is_action_pressed("ui_left", true))
	Input.action_release("ui_left")
	for key in [KEY_TAB, KEY_TAB, KEY_RIGHT]:
		yield(press_key(key), "completed")
		print(focused())

	# Beside the tiles the scene takes the keys back.
	page.mouse_filter = Control.MOUSE_FILTER_IGNORE
	click(Vector2(300, 300))
	print(is_background_control_focus())
	root.move_child(page, 0)
	yield(self, "idle_frame")
	print(root.get_child(1) == page)

	print("-- drag")
	move(Vector2(5, 5))
	button(true)
	move(Vector2(20, 5))
	print(root.gui_is_dragging(), " ", root.gui_get_drag_data())
	move(Vector2(110, 5))
	button(false)
	print(root.gui_is_dragging())

	print("-- popup")
	var popup = add_tile(c, "popup", Vector2(200, 200))
	popup.set_as_toplevel(true)
	popup.hide()
	c.grab_focus()
	popup.show_modal()
	popup.grab_focus()
	yield(self, "idle_frame")
	yield(self, "idle_frame")
	click(Vector2(210, 210))
	yield(press_key(KEY_ESCAPE), "completed")
	print(popup.visible, " ", focused())
	popup.show_modal()
	yield(self, "idle_frame")
	yield(self, "idle_frame")
	click(Vector2(110, 5))
	print(popup.visible, " ", focused())

	print("-- tooltip")
	b.hint_tooltip = "A tile"
	move(Vector2(111, 6))
	for i in 40:
		yield(self, "idle_frame")
	for child in b.get_children():
		print(child.get_class(), " ", child.get_child(0).text, " ", child.rect_position)
	# It covers what a click is meant for, also while it waits to be deleted.
	for i in 2:
		click(Vector2(122, 17))
	move(Vector2(300, 300))
	yield(self, "idle_frame")
	yield(self, "idle_frame")
	print(b.get_child_count())
	# In a pause only what goes on has one.
	paused = true
	for mode in [Node.PAUSE_MODE_STOP, Node.PAUSE_MODE_PROCESS]:
		b.pause_mode = mode
		move(Vector2(111, 6))
		for i in 40:
			yield(self, "idle_frame")
		print(b.get_child_count())
	paused = false
	b.pause_mode = Node.PAUSE_MODE_INHERIT
	move(Vector2(300, 300))
	yield(self, "idle_frame")

	print("-- at the pointer, on a canvas that is moved and scaled")
	root.canvas_transform = Transform2D(Vector2(2, 0), Vector2(0, 2), Vector2(-100, 40))
	move(b.get_global_transform_with_canvas().xform(Vector2(5, 5)))
	for i in 40:
		yield(self, "idle_frame")
	print(b.get_child(0).get_global_transform_with_canvas().origin - pointer)
	button(true)
	for distance in [20, 1]:
		move(pointer + Vector2(distance, 0))
		print(page.get_child(page.get_child_count() - 1).get_global_transform_with_canvas().origin - pointer)
	button(false)
	root.canvas_transform = Transform2D()
	move(Vector2(300, 300))
	yield(self, "idle_frame")

	print("-- handlers that free their parent")
	for moment in ["enter", "focus", "press", "drag", "exit", "resize", "hide", "close"]:
		var parent = Control.new()
		page.add_child(parent)
		var child = Killer.new()
		child.rect_position = Vector2(200, 200)
		child.rect_size = Vector2(50, 50)
		child.focus_mode = Control.FOCUS_ALL
		parent.add_child(child)
		child.moment = moment
		move(Vector2(210, 210))
		button(true)
		move(Vector2(230, 210))
		button(false)
		move(Vector2(300, 300))
		if is_instance_valid(child):
			child.rect_size = Vector2(70, 70)
		if is_instance_valid(child):
			child.hide()
		if is_instance_valid(child):
			child.set_as_toplevel(true)
			child.show_modal()
			yield(self, "idle_frame")
			yield(self, "idle_frame")
			click(Vector2(300, 300))
		print(moment, " ", is_instance_valid(child))
		yield(self, "idle_frame")

	print("-- a number that is dragged while its tree goes away")
	var tree = Tree.new()
	tree.rect_size = Vector2(300, 200)
	page.add_child(tree)
	var row = tree.create_item()
	row.set_cell_mode(0, TreeItem.CELL_MODE_RANGE)
	row.set_editable(0, true)
	row.select(0)
	yield(self, "idle_frame")
	move(Vector2(60, 12))
	button(true)
	move(Vector2(60, 18))
	print(Input.get_mouse_mode() == Input.MOUSE_MODE_CAPTURED)
	page.remove_child(tree)
	button(false)
	print(Input.get_mouse_mode() == Input.MOUSE_MODE_CAPTURED)
	tree.free()
	quit()
