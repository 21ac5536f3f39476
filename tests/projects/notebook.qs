# Somebody writes into the notebook in notebook/: first with the mouse, then with keys alone.
extends SceneTree

var book
var pointer = Vector2()
var mask = 0

func send(event):
	event.position = pointer
	event.global_position = pointer
	event.button_mask = mask
	Input.parse_input_event(event)

func button(pressed, index = BUTTON_LEFT):
	if index == BUTTON_LEFT:
		mask = BUTTON_MASK_LEFT if pressed else 0
	var event = InputEventMouseButton.new()
	event.button_index = index
	event.pressed = pressed
	send(event)
	yield(frames(), "completed")

func move(position):
	var event = InputEventMouseMotion.new()
	event.relative = position - pointer
	pointer = position
	send(event)
	yield(frames(), "completed")

func frames(count = 2):
	for i in count:
		yield(self, "idle_frame")

func click(position):
	yield(move(position), "completed")
	yield(button(true), "completed")
	yield(button(false), "completed")

func drag(from, to):
	yield(move(from), "completed")
	yield(button(true), "completed")
	yield(move(from.linear_interpolate(to, 0.5)), "completed")
	yield(move(to), "completed")
	yield(button(false), "completed")

func key(scancode, unicode = 0, control = false):
	for pressed in [true, false]:
		var event = InputEventKey.new()
		event.scancode = scancode
		event.unicode = unicode
		event.control = control
		event.pressed = pressed
		Input.parse_input_event(event)
	yield(frames(), "completed")

func keys(scancodes):
	for scancode in scancodes:
		yield(key(scancode), "completed")

func type(text):
	for i in text.length():
		yield(key(text.to_upper().ord_at(i), text.ord_at(i)), "completed")

func middle(control):
	return control.get_global_rect().position + control.get_global_rect().size / 2

func entry(name):
	var rect = book.tree.get_item_area_rect(book.find(name), 0)
	return book.tree.rect_global_position + rect.position + Vector2(60, rect.size.y / 2)

func choose(menu, index):
	yield(click(middle(book.menus[menu])), "completed")
	var popup = book.menus[menu].get_popup()
	var height = (popup.rect_size.y - 20) / popup.get_item_count()
	yield(click(popup.rect_global_position + Vector2(40, 10 + height * (index + 0.5))), "completed")

func outline(item = book.tree.get_root()):
	var names = []
	var child = item.get_children()
	while child:
		names.append(child.get_text(0) + (" (%s)" % outline(child) if child.get_children() else ""))
		child = child.get_next()
	return PoolStringArray(names).join(", ")

func show(what = ""):
	print("  ", what, book.current, ": ", book.notes[book.current].text.c_escape())

func get_link_place():
	for y in range(5, 200, 5):
		for x in range(5, 400, 5):
			if book.page.get_cursor_shape(Vector2(x, y)) == Control.CURSOR_POINTING_HAND:
				return book.page.rect_global_position + Vector2(x + 5, y + 5)

func _init():
	book = load(get_script().get_path().get_base_dir() + "/notebook/notebook.qs").new()
	yield(self, "idle_frame")
	book.set_anchors_and_margins_preset(Control.PRESET_WIDE)
	root.add_child(book)
	yield(frames(5), "completed")

	print("-- mouse")
	yield(choose(2, 0), "completed")
	print("  ", book.editor.show_line_numbers, " ", book.editor.minimap_draw)
	yield(click(get_link_place()), "completed")
	show("followed a link to ")
	yield(click(entry("Shed")), "completed")
	yield(click(book.editor.rect_global_position + Vector2(300, 300)), "completed")
	yield(type(" end"), "completed")
	print("  ", book.page.get_text())
	print("  ", outline())
	yield(drag(entry("Shed"), entry("Roses")), "completed")
	print("  ", outline())
	yield(drag(entry("Shed"), entry("Garden") - Vector2(0, 4)), "completed")
	print("  ", outline())
	yield(click(book.tabs.rect_global_position + Vector2(100, 10)), "completed")
	print("  ", book.tabs.get_current_tab_control().name)
	var from = book.notes["Beans"].node
	var to = book.notes["Roses"].node
	yield(drag(from.rect_global_position + from.get_connection_output_position(0), to.rect_global_position + to.get_connection_input_position(0)),
			"completed")
	yield(click(entry("Beans")), "completed")
	show()

	print("-- keys")
	book.menus[0].grab_focus()
	yield(keys([KEY_ENTER, KEY_DOWN, KEY_ENTER]), "completed")
	yield(type("a draft"), "completed")
	show()
	yield(key(KEY_S, 0, true), "completed")
	yield(key(KEY_ENTER), "completed")
	print("  ", book.status.text, ", the focus is back: ", book.editor.has_focus())
	yield(key(KEY_O, 0, true), "completed")
	yield(type("new note.txt"), "completed")
	yield(key(KEY_ENTER), "completed")
	show("opened ")
	book.menus[0].grab_focus()
	yield(keys([KEY_ENTER, KEY_DOWN, KEY_DOWN, KEY_DOWN, KEY_DOWN, KEY_ENTER]), "completed")
	print("  ", book.question.dialog_text, " ", book.question.visible, " ", book.get_focus_owner().text)
	yield(key(KEY_ENTER), "completed")
	print("  ", outline())
	book.tree.grab_focus()
	yield(keys([KEY_DOWN, KEY_ENTER]), "completed")
	yield(type("lawn"), "completed")
	yield(key(KEY_ENTER), "completed")
	print("  ", outline())
	Directory.new().remove("user://new note.txt")
	quit()
