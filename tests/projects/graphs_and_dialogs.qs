# Graphs, colours and files, worked with the mouse and with keys.
extends SceneTree

var pointer = Vector2()
var mask = 0

func send(event):
	event.position = pointer
	event.global_position = pointer
	event.button_mask = mask
	Input.parse_input_event(event)

func button(pressed, index = BUTTON_LEFT):
	mask = 1 << (index - 1) if pressed else 0
	var event = InputEventMouseButton.new()
	event.button_index = index
	event.pressed = pressed
	send(event)

func move(position):
	var event = InputEventMouseMotion.new()
	event.relative = position - pointer
	pointer = position
	send(event)

func frames(count = 2):
	for i in count:
		yield(self, "idle_frame")

func drag(from, to):
	move(from)
	button(true)
	yield(frames(), "completed")
	move(to)
	button(false)
	yield(frames(), "completed")

func hold(scancode, pressed, control = false):
	var event = InputEventKey.new()
	event.scancode = scancode
	event.control = control
	event.pressed = pressed
	Input.parse_input_event(event)

func key(scancode, control = false):
	hold(scancode, true, control)
	hold(scancode, false, control)
	yield(frames(), "completed")

func middle(control):
	return control.rect_global_position + control.rect_size / 2

func told(value, what):
	print("  ", what, " ", value)

func told_nothing(what):
	print("  ", what)

func free_it(_value, node):
	node.queue_free()

func add_node(edit, title, offset):
	var node = GraphNode.new()
	node.name = title
	node.title = title
	node.offset = offset
	for i in 2:
		var row = Label.new()
		row.text = "Row %d" % i
		row.rect_min_size = Vector2(100, 0)
		node.add_child(row)
		node.set_slot(i, true, i, Color.red, true, i, Color.green)
	edit.add_child(node)
	return node

func port(node, is_output, index):
	return node.rect_global_position + (node.get_connection_output_position(index) if is_output else node.get_connection_input_position(index))

func _init():
	yield(self, "idle_frame")
	print("-- graph")
	var edits = []
	for i in 2:
		var edit = GraphEdit.new()
		edit.rect_position = Vector2(i * 500, 0)
		edit.rect_size = Vector2(500, 500)
		edit.minimap_size = Vector2(60, 60)
		root.add_child(edit)
		edit.connect("connection_request", edit, "connect_node")
		edit.connect("disconnection_request", edit, "disconnect_node")
		edit.connect("delete_nodes_request", self, "told_nothing", ["delete"])
		edits.append(edit)
	var edit = edits[1]
	edit.right_disconnects = true
	var a = add_node(edit, "a", Vector2(20, 100))
	var b = add_node(edit, "b", Vector2(240, 100))
	add_node(edits[0], "a", Vector2(20, 100))
	yield(frames(), "completed")
	yield(drag(port(a, true, 0), port(b, false, 0)), "completed")
	yield(drag(port(a, true, 1), port(b, false, 1)), "completed")
	yield(drag(port(a, true, 0), port(b, false, 1)), "completed")
	print(edit.get_connection_list())
	yield(drag(port(b, false, 0), Vector2(700, 400)), "completed")
	print(edit.get_connection_list().size(), " ", edits[0].get_connection_list().size())
	yield(drag(a.rect_global_position + Vector2(50, 10), a.rect_global_position + Vector2(59, 68)), "completed")
	print(a.offset, " ", a.selected, " ", b.selected)
	hold(KEY_CONTROL, true)
	yield(frames(), "completed")
	yield(drag(b.rect_global_position + Vector2(50, 10), b.rect_global_position + Vector2(53, 11)), "completed")
	hold(KEY_CONTROL, false)
	print(b.offset, " ", a.selected, " ", b.selected)
	yield(key(KEY_DELETE), "completed")
	edit.grab_focus()
	yield(key(KEY_DELETE), "completed")
	b.free()
	yield(frames(), "completed")
	edits[0].free()
	edit.free()

	print("-- colour")
	var swatch = ColorPickerButton.new()
	swatch.rect_position = Vector2(600, 550)
	swatch.rect_size = Vector2(80, 30)
	swatch.connect("color_changed", self, "told", ["changed"])
	swatch.connect("popup_closed", self, "told_nothing", ["closed"])
	root.add_child(swatch)
	yield(drag(middle(swatch), middle(swatch)), "completed")
	var picker = swatch.get_picker()
	print(swatch.pressed, " ", swatch.get_popup().visible, " ", picker.color)
	var strip = picker.get_child(0).get_child(1)
	var square = picker.get_child(0).get_child(0)
	picker.deferred_mode = true
	yield(drag(middle(square), Vector2(2000, -5)), "completed")
	var third = strip.rect_global_position + Vector2(3, strip.rect_size.y / 3)
	yield(drag(third, third), "completed")
	swatch.get_popup().hide()
	yield(frames(), "completed")
	print(swatch.pressed, " ", swatch.color.to_html(false))
	swatch.free()

	print("-- files")
	var directory = Directory.new()
	directory.open("user://")
	directory.make_dir_recursive("graphs_and_dialogs/inside")
	var file = File.new()
	for name in ["b10.txt", "b9.txt", "picture.png"]:
		file.open("user://graphs_and_dialogs/" + name, File.WRITE)
		file.close()
	var dialog = FileDialog.new()
	dialog.connect("file_selected", self, "told", ["file"])
	dialog.connect("dir_selected", self, "told", ["folder"])
	root.add_child(dialog)
	print(dialog.current_dir, " ", dialog.window_title)
	dialog.access = FileDialog.ACCESS_USERDATA
	dialog.mode = FileDialog.MODE_OPEN_FILE
	dialog.filters = ["*.txt ; Texts"]
	dialog.current_dir = "user://graphs_and_dialogs"
	print(dialog.current_dir)
	dialog.popup_centered(Vector2(900, 450))
	yield(frames(), "completed")
	yield(key(KEY_DOWN), "completed")
	print(dialog.current_path, " ", dialog.get_ok().disabled)
	yield(key(KEY_ENTER), "completed")
	print(dialog.visible)
	dialog.mode = FileDialog.MODE_SAVE_FILE
	dialog.current_file = "new"
	dialog.popup_centered()
	yield(frames(), "completed")
	yield(key(KEY_ENTER), "completed")
	print(dialog.current_file, " ", dialog.visible)
	dialog.mode = FileDialog.MODE_OPEN_DIR
	dialog.popup_centered()
	yield(frames(), "completed")
	print(dialog.get_ok().text)
	yield(key(KEY_BACKSPACE), "completed")
	print(dialog.current_dir)
	dialog.connect("dir_selected", self, "free_it", [dialog])
	yield(drag(middle(dialog.get_ok()), middle(dialog.get_ok())), "completed")
	print(is_instance_valid(dialog))
	for name in ["b10.txt", "b9.txt", "picture.png", "inside", ""]:
		directory.remove("user://graphs_and_dialogs/" + name)

	# Without a screen it stays closed.
	print("-- window")
	var wall = HVKRenderWindow.new()
	wall.set_title("Wall")
	wall.set_display_size(3, Vector2(4, 3))
	wall.open(Vector2())
	print(wall.get_parent())
	wall.free()
	quit()
