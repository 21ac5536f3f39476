# A tree whose cells are edited with the mouse.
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

func wait(seconds):
	yield(create_timer(seconds), "timeout")

func _init():
	var tree = Tree.new()
	tree.rect_size = Vector2(300, 200)
	root.add_child(tree)
	tree.connect("item_double_clicked", self, "told", ["double click"])
	var top = tree.create_item()
	var name_item = tree.create_item(top)
	name_item.set_text(0, "name")
	name_item.set_editable(0, true)
	var number = tree.create_item(top)
	number.set_cell_mode(0, TreeItem.CELL_MODE_RANGE)
	number.set_editable(0, true)
	yield(frames(), "completed")

	print("-- dragging a number")
	var place = tree.get_item_area_rect(number).position + Vector2(80, 10)
	move(place)
	button(true)
	move(place - Vector2(0, 2))
	print(number.get_range(0))
	move(place - Vector2(0, 5))
	move(place - Vector2(0, 25))
	print(number.get_range(0))
	button(false)
	yield(frames(), "completed")
	move(place)
	print(number.get_range(0))

	print("-- a second click edits, two at once don't")
	place = tree.get_item_area_rect(name_item).position + Vector2(80, 10)
	yield(click(place), "completed")
	yield(click(place), "completed")
	yield(wait(1.2), "completed")
	print(get_editor(tree).visible)
	yield(click(place), "completed")
	yield(wait(1.2), "completed")
	print(get_editor(tree).visible)
	get_editor(tree).text = "new name"
	# The unseen slider for numbers lies there.
	yield(click(Vector2(2, 2)), "completed")
	print(name_item.get_text(0), " ", get_editor(tree).visible)
	quit()

func told(what):
	print(what)

func get_editor(tree):
	for child in tree.get_children():
		if child is LineEdit:
			return child
