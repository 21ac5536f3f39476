# A page of settings, worked with the mouse alone and then with keys alone.
extends SceneTree

var pointer = Vector2()
var mask = 0

class Page extends PanelContainer:
	var tabs = TabContainer.new()
	var volume = HSlider.new()
	var percent = Label.new()
	var mute = CheckButton.new()
	var levels = []
	var list = ScrollContainer.new()
	var entries = VBoxContainer.new()
	var save = Button.new()

	func tell(what, value = ""):
		print("  ", what, " ", value)

	func add_row(grid, caption, control):
		var label = Label.new()
		label.text = caption
		grid.add_child(label)
		control.size_flags_horizontal = SIZE_EXPAND_FILL
		grid.add_child(control)

	func make_sound_page():
		var margins = MarginContainer.new()
		margins.name = "Sound"
		for side in ["left", "top", "right", "bottom"]:
			margins.add_constant_override("margin_" + side, 12)
		var grid = GridContainer.new()
		grid.columns = 2
		margins.add_child(grid)
		var row = HBoxContainer.new()
		volume.size_flags_horizontal = SIZE_EXPAND_FILL
		volume.size_flags_vertical = SIZE_SHRINK_CENTER
		volume.step = 5
		volume.tick_count = 5
		volume.ticks_on_borders = true
		volume.connect("value_changed", self, "on_volume")
		percent.rect_min_size.x = 48
		row.add_child(volume)
		row.add_child(percent)
		add_row(grid, "Volume", row)
		mute.text = "Silence in the background"
		mute.connect("toggled", self, "tell_mute")
		add_row(grid, "", mute)
		var choices = HBoxContainer.new()
		var group = ButtonGroup.new()
		for title in ["Low", "Medium", "High"]:
			var level = CheckBox.new()
			level.text = title
			level.group = group
			levels.append(level)
			choices.add_child(level)
		levels[1].pressed = true
		add_row(grid, "Quality", choices)
		return margins

	func make_language_page():
		list.name = "Languages"
		list.follow_focus = true
		entries.size_flags_horizontal = SIZE_EXPAND_FILL
		list.add_child(entries)
		for i in 40:
			var entry = CheckBox.new()
			entry.text = "Language " + str(i + 1)
			entry.size_flags_horizontal = SIZE_EXPAND_FILL
			entries.add_child(entry)
		return list

	func _init():
		set_anchors_and_margins_preset(PRESET_WIDE)
		var column = VBoxContainer.new()
		column.add_constant_override("separation", 8)
		add_child(column)
		tabs.size_flags_vertical = SIZE_EXPAND_FILL
		tabs.add_child(make_sound_page())
		tabs.add_child(make_language_page())
		column.add_child(tabs)
		column.add_child(HSeparator.new())
		var buttons = HBoxContainer.new()
		buttons.alignment = BoxContainer.ALIGN_END
		column.add_child(buttons)
		var help = LinkButton.new()
		help.text = "What is this?"
		help.size_flags_vertical = SIZE_SHRINK_CENTER
		buttons.add_child(help)
		buttons.add_spacer(false)
		var cancel = Button.new()
		cancel.text = "Cancel"
		buttons.add_child(cancel)
		save.text = "Save"
		buttons.add_child(save)
		save.connect("pressed", self, "tell", ["saved"])
		tabs.connect("tab_changed", self, "tell_tab")

	func on_volume(value):
		percent.text = str(value) + " %"
		tell("volume", value)
	func tell_mute(on):
		tell("mute", on)
	func tell_tab(tab):
		tell("tab", tabs.get_tab_title(tab))

func send(event):
	event.position = pointer
	event.button_mask = mask
	Input.parse_input_event(event)

func button(pressed, index = BUTTON_LEFT):
	if index == BUTTON_LEFT:
		mask = 1 if pressed else 0
	var event = InputEventMouseButton.new()
	event.button_index = index
	event.pressed = pressed
	send(event)

func move(position):
	var event = InputEventMouseMotion.new()
	event.relative = position - pointer
	pointer = position
	send(event)

func click(control):
	move(control.get_global_rect().position + control.rect_size / 2)
	button(true)
	button(false)

func press_key(scancode):
	for pressed in [true, false]:
		var event = InputEventKey.new()
		event.scancode = scancode
		event.pressed = pressed
		Input.parse_input_event(event)
	yield(self, "idle_frame")

func settle():
	for i in 4:
		yield(self, "idle_frame")

func _init():
	yield(self, "idle_frame")
	var page = Page.new()
	root.add_child(page)
	yield(settle(), "completed")

	print("-- mouse")
	var track = page.volume.get_global_rect()
	move(track.position + Vector2(track.size.x / 2, track.size.y / 2))
	button(true)
	move(pointer + Vector2(track.size.x / 4, 50))
	button(false)
	click(page.mute)
	click(page.levels[2])
	print("  ", page.levels[0].group.get_pressed_button().text, " ", page.levels[1].pressed)
	move(page.tabs.rect_global_position + Vector2(page.tabs.rect_size.x / 2 + 10, 10))
	button(true)
	button(false)
	yield(settle(), "completed")
	move(page.list.rect_global_position + Vector2(50, 50))
	button(true, BUTTON_WHEEL_DOWN)
	button(false, BUTTON_WHEEL_DOWN)
	yield(settle(), "completed")
	print("  ", page.list.scroll_vertical > 0, " ", page.entries.rect_position.y == -page.list.scroll_vertical)
	click(page.save)

	print("-- keys")
	page.entries.get_child(0).grab_focus()
	yield(settle(), "completed")
	print("  ", page.list.scroll_vertical)
	for i in 39:
		yield(press_key(KEY_DOWN), "completed")
	yield(settle(), "completed")
	yield(press_key(KEY_ENTER), "completed")
	print("  ", page.get_focus_owner().text, " ", page.get_focus_owner().pressed)
	print("  ", page.list.get_global_rect().encloses(page.get_focus_owner().get_global_rect()))
	page.tabs.current_tab = 0
	page.volume.grab_focus()
	for key in [KEY_LEFT, KEY_HOME, KEY_END, KEY_DOWN]:
		yield(press_key(key), "completed")
	print("  ", page.get_focus_owner().text)
	yield(press_key(KEY_ENTER), "completed")
	quit()
