# Menus, text fields, dialogs and the buttons that open them, worked with the mouse and with keys.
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

func click(position, index = BUTTON_LEFT):
	move(position)
	button(true, index)
	button(false, index)
	yield(frames(), "completed")

func key(scancode, unicode = 0, control = false):
	for pressed in [true, false]:
		var event = InputEventKey.new()
		event.scancode = scancode
		event.unicode = unicode
		event.control = control
		event.pressed = pressed
		Input.parse_input_event(event)
	yield(self, "idle_frame")

func type(text):
	for i in text.length():
		yield(key(text.to_upper().ord_at(i), text.ord_at(i)), "completed")

# A stick on its way, a little further in each frame, and back.
func push(direction, axis = JOY_ANALOG_LY):
	for value in [0.3, 0.6, 0.9, 1, 0.6, 0]:
		var event = InputEventJoypadMotion.new()
		event.axis = axis
		event.axis_value = value * direction
		Input.parse_input_event(event)
		yield(self, "idle_frame")

func told(value, what):
	print("  ", what, " ", value)

func told_nothing(what):
	print("  ", what)

func middle(control):
	return control.rect_global_position + control.rect_size / 2

func _init():
	yield(self, "idle_frame")
	var page = Control.new()
	page.set_anchors_and_margins_preset(Control.PRESET_WIDE)
	root.add_child(page)
	var bar = HBoxContainer.new()
	page.add_child(bar)
	var menus = []
	for title in ["File", "Edit"]:
		var menu = MenuButton.new()
		menu.text = title
		bar.add_child(menu)
		menu.get_popup().connect("id_pressed", self, "told", [title])
		menus.append(menu)
	var file = menus[0].get_popup()
	file.add_item("Open", 10, KEY_MASK_CTRL | KEY_O)
	file.add_check_item("Remember", 20)
	file.add_separator("Recent")
	file.add_submenu_item("Examples", "examples")
	file.add_item("Quit", 30)
	var examples = PopupMenu.new()
	examples.name = "examples"
	examples.add_item("First")
	examples.add_item("Second")
	examples.connect("index_pressed", self, "told", ["example"])
	file.add_child(examples)
	menus[1].get_popup().add_item("Undo")
	yield(frames(), "completed")

	print("-- menu")
	for i in 2:
		yield(click(middle(menus[0])), "completed")
		print(file.visible)
	yield(click(middle(menus[0])), "completed")
	print(file.visible, " ", menus[0].pressed)
	yield(key(KEY_DOWN), "completed")
	yield(key(KEY_DOWN), "completed")
	yield(key(KEY_DOWN), "completed")
	yield(key(KEY_RIGHT), "completed")
	print(examples.visible, " ", examples.rect_position.x == file.rect_position.x + file.rect_size.x)
	yield(key(KEY_DOWN), "completed")
	yield(key(KEY_ENTER), "completed")
	print(examples.visible, " ", file.visible, " ", menus[0].pressed)
	yield(click(middle(menus[0])), "completed")
	move(middle(menus[1]))
	yield(frames(), "completed")
	print(file.visible, " ", menus[1].get_popup().visible)
	yield(click(Vector2(600, 500)), "completed")
	print(menus[1].get_popup().visible)
	yield(key(KEY_O, 0, true), "completed")

	print("-- field")
	var form = VBoxContainer.new()
	form.rect_position = Vector2(20, 250)
	form.rect_size = Vector2(200, 0)
	page.add_child(form)
	var field = LineEdit.new()
	field.placeholder_text = "Your name"
	field.connect("text_entered", self, "told", ["entered"])
	form.add_child(field)
	var secret = LineEdit.new()
	secret.secret = true
	secret.text = "hidden"
	form.add_child(secret)
	var box = SpinBox.new()
	box.suffix = "px"
	form.add_child(box)
	var options = OptionButton.new()
	for title in ["Small", "Middle", "Large"]:
		options.add_item(title)
	options.connect("item_selected", self, "told", ["size"])
	form.add_child(options)
	yield(frames(), "completed")
	yield(click(middle(field)), "completed")
	yield(type("Anna Bell"), "completed")
	yield(key(KEY_BACKSPACE, 0, true), "completed")
	yield(key(KEY_ENTER), "completed")
	yield(key(KEY_Z, 0, true), "completed")
	print(field.text)
	yield(key(KEY_A, 0, true), "completed")
	yield(key(KEY_C, 0, true), "completed")
	print(OS.clipboard)
	yield(click(middle(secret)), "completed")
	yield(key(KEY_A, 0, true), "completed")
	yield(key(KEY_X, 0, true), "completed")
	print(OS.clipboard, " ", secret.text)

	print("-- number")
	yield(click(middle(box)), "completed")
	yield(key(KEY_A, 0, true), "completed")
	yield(type("6*7"), "completed")
	yield(key(KEY_ENTER), "completed")
	print(box.value, " ", box.get_line_edit().text)
	yield(click(box.rect_global_position + Vector2(box.rect_size.x - 4, 4)), "completed")
	print(box.value)

	print("-- options")
	yield(click(middle(options)), "completed")
	yield(key(KEY_L, 108), "completed")
	yield(key(KEY_ENTER), "completed")
	print(options.text, " ", options.selected, " ", options.pressed)

	print("-- stick")
	for action in ["ui_up", "ui_down"]:
		var stick = InputEventJoypadMotion.new()
		stick.axis = JOY_ANALOG_LY
		stick.axis_value = -1 if action == "ui_up" else 1
		InputMap.action_add_event(action, stick)
		InputMap.action_set_deadzone(action, 0.25)
	var list = ItemList.new()
	var tree = Tree.new()
	tree.create_item()
	tree.hide_root = true
	for i in 5:
		options.get_popup().add_item(str(i))
		list.add_item(str(i))
		tree.create_item().set_text(0, str(i), "")
	for control in [list, tree]:
		control.rect_size = Vector2(100, 200)
		page.add_child(control)
	for control in [options.get_popup(), list, tree, field]:
		if control is Popup:
			control.popup()
		control.grab_focus()
		var steps = []
		for direction in [1, 1, 1, -1]:
			yield(push(direction), "completed")
			match control:
				list: steps.append(list.get_selected_items()[0])
				tree: steps.append(int(tree.get_selected().get_text(0)))
				field: steps.append([field, secret, box.get_line_edit(), options].find(form.get_focus_owner()))
				_: steps.append(control.get_current_index())
		print(steps)
		control.hide()
	var trigger = InputEventJoypadMotion.new()
	trigger.axis = JOY_ANALOG_R2
	trigger.axis_value = 1
	InputMap.action_add_event("ui_accept", trigger)
	var box_to_tick = CheckBox.new()
	box_to_tick.action_mode = BaseButton.ACTION_MODE_BUTTON_PRESS
	box_to_tick.connect("pressed", self, "told_nothing", ["ticked"])
	form.add_child(box_to_tick)
	box_to_tick.grab_focus()
	yield(push(1, JOY_ANALOG_R2), "completed")

	print("-- dialog")
	var dialog = ConfirmationDialog.new()
	dialog.dialog_text = "Delete the file?"
	dialog.connect("confirmed", self, "told_nothing", ["confirmed"])
	dialog.connect("popup_hide", self, "told_nothing", ["hidden"])
	page.add_child(dialog)
	dialog.popup_centered()
	yield(frames(), "completed")
	# It is moved by its title.
	var place = dialog.rect_position
	move(place + Vector2(30, -10))
	button(true)
	move(place + Vector2(50, 20))
	button(false)
	yield(frames(), "completed")
	print(dialog.rect_position - place)
	yield(key(KEY_ENTER), "completed")
	dialog.popup_centered()
	yield(frames(), "completed")
	yield(click(middle(dialog.get_cancel())), "completed")
	quit()
