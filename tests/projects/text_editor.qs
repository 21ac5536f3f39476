# A text editor, worked with keys and the mouse as people do.
extends SceneTree

var editor
var pointer = Vector2()
var mask = 0

func send(event):
	event.position = pointer
	event.global_position = pointer
	event.button_mask = mask
	Input.parse_input_event(event)

func button(pressed, double = false):
	mask = BUTTON_MASK_LEFT if pressed else 0
	var event = InputEventMouseButton.new()
	event.button_index = BUTTON_LEFT
	event.pressed = pressed
	event.doubleclick = double
	send(event)

# To a column of a line that is in view.
func move(line, column):
	var font = editor.get_font("font")
	var letter = font.get_string_size("m").x
	var height = font.get_height() + editor.get_constant("line_spacing")
	yield(move_to(Vector2(2 + letter * column, height * (line + 0.5))), "completed")

func move_to(position):
	var event = InputEventMouseMotion.new()
	event.relative = position - pointer
	pointer = position
	send(event)
	yield(self, "idle_frame")

func key(scancode, unicode = 0, modifier = ""):
	for pressed in [true, false]:
		var event = InputEventKey.new()
		event.scancode = scancode
		event.unicode = unicode
		if modifier:
			event.set(modifier, true)
		event.pressed = pressed
		Input.parse_input_event(event)
	yield(self, "idle_frame")

func type(text):
	for i in text.length():
		var letter = text[i]
		if letter == "\n":
			yield(key(KEY_ENTER), "completed")
		else:
			yield(key(letter.to_upper().ord_at(0), letter.ord_at(0)), "completed")

func told(what):
	print("  ", what)

func told_row(row):
	print("  breakpoint ", row)

func show():
	print(editor.text.c_escape(), " at ", editor.cursor_get_line(), ":", editor.cursor_get_column(), " \"",
			editor.get_selection_text().c_escape(), "\"")

func replace_editor():
	editor.get_parent().remove_child(editor)
	editor.queue_free()
	editor = null

func _init():
	yield(self, "idle_frame")
	editor = TextEdit.new()
	editor.rect_size = Vector2(400, 200)
	root.add_child(editor)
	editor.grab_focus()
	yield(self, "idle_frame")

	print("-- typing")
	editor.connect("text_changed", self, "told", ["changed"])
	yield(type("if a:\n"), "completed")
	yield(key(KEY_TAB), "completed")
	editor.disconnect("text_changed", self, "told")
	yield(type("one two\nthree"), "completed")
	show()
	yield(key(KEY_BACKSPACE, 0, "control"), "completed")
	yield(key(KEY_Z, 0, "control"), "completed")
	show()

	print("-- mouse")
	yield(move(0, 1), "completed")
	button(true)
	yield(move(1, 5), "completed")
	button(false)
	yield(self, "idle_frame")
	show()
	yield(move(0, 3), "completed")
	button(true, true)
	yield(self, "idle_frame")
	show()
	yield(move(0, 0), "completed")
	show()
	button(false)
	button(true)
	yield(self, "idle_frame")
	show()
	button(false)

	print("-- settings")
	print(ProjectSettings.get_setting("gui/common/text_edit_undo_stack_max_size"), " ",
			ProjectSettings.get_setting("gui/timers/text_edit_idle_detect_sec"))
	var found = editor.search("THREE", TextEdit.SEARCH_WHOLE_WORDS, 0, 0)
	print(found[TextEdit.SEARCH_RESULT_LINE], ":", found[TextEdit.SEARCH_RESULT_COLUMN])
	editor.hiding_enabled = true
	editor.fold_line(0)
	print(editor.is_folded(0), " ", editor.is_line_hidden(2))

	print("-- the map and the wheel")
	var text = editor.text
	editor.text = "a line\n".repeat(300)
	editor.minimap_draw = true
	yield(move_to(Vector2(350, 100)), "completed")
	button(true)
	yield(self, "idle_frame")
	button(false)
	print(editor.scroll_vertical, " ", editor.cursor_get_line())
	yield(move_to(Vector2(350, 30)), "completed")
	button(true)
	yield(self, "idle_frame")
	var former = editor.scroll_vertical
	yield(move_to(Vector2(350, 60)), "completed")
	print(editor.scroll_vertical - former)
	button(false)
	var wheel = InputEventMouseButton.new()
	wheel.button_index = BUTTON_WHEEL_UP
	wheel.pressed = true
	wheel.factor = 1
	former = editor.scroll_vertical
	send(wheel)
	yield(self, "idle_frame")
	print(former - editor.scroll_vertical)
	editor.minimap_draw = false
	editor.text = text

	print("-- a handler that closes the editor")
	editor.connect("breakpoint_toggled", self, "told_row")
	editor.unfold_line(0)
	editor.set_line_as_breakpoint(1, true)
	editor.cursor_set_line(0)
	editor.cursor_set_column(5)
	editor.deselect()
	yield(key(KEY_ENTER), "completed")
	editor.connect("text_changed", self, "replace_editor")
	yield(type("x"), "completed")
	print(editor)
	quit()
