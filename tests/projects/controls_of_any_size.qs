# Controls that are told absurd lengths draw all the same, and soon.
extends SceneTree

var picture = ImageTexture.new()

func fill(control):
	match control.get_class():
		"PopupMenu":
			control.add_separator("title")
		"TextEdit":
			control.text = "one\n\ttwo"
		"Tree":
			control.columns = 9
			control.set_column_titles_visible(true)
			control.create_item()
			for i in 9:
				control.create_item()
		"RichTextLabel":
			control.bbcode_enabled = true
			control.bbcode_text = "[indent]a\tb\tc\td\te\tf\tg\th\ti\tj[/indent]"
		"GraphNode":
			for i in 9:
				control.add_child(Button.new())
		"GraphEdit":
			control.add_child(GraphNode.new())

func draw(type, change, value):
	var control = ClassDB.instance(type)
	fill(control)
	root.add_child(control)
	control.rect_size = Vector2(300, 200)
	if control is Popup:
		control.popup()
	if change.begins_with("rect_") or control.get(change) != null:
		control.set(change, value)
	else:
		call(change, control, value)
	for i in 2:
		yield(self, "idle_frame")
	control.free()

func rows_height(tree, value):
	var row = tree.get_root().get_children()
	while row:
		row.set_custom_minimum_height(value)
		row = row.get_next()

func columns_width(tree, value):
	for i in tree.columns:
		tree.set_column_expand(i, false)
		tree.set_column_min_width(i, value)

func pictures_height(label, value):
	for i in 9:
		label.add_image(picture, 10, value)
		label.newline()

func rows_size(node, value):
	for row in node.get_children():
		row.rect_min_size = Vector2(10, value)

func wheel(edit, value):
	var event = InputEventMouseButton.new()
	event.button_index = BUTTON_WHEEL_DOWN
	event.factor = value
	event.pressed = true
	edit._gui_input(event)
	event.button_index = BUTTON_LEFT
	edit._gui_input(event)

func _init():
	var image = Image.new()
	image.create(4, 4, false, Image.FORMAT_RGBA8)
	picture.create_from_image(image)
	yield(self, "idle_frame")
	for type in ["Label", "PopupMenu", "FileDialog", "LineEdit", "TextEdit", "Tree", "ItemList", "RichTextLabel", "GraphNode", "GraphEdit"]:
		for size in [INF, NAN, 1e9]:
			yield(draw(type, "rect_size", Vector2(size, size)), "completed")
	for value in [2147483647, -2147483648]:
		yield(draw("Tree", "rows_height", value), "completed")
		yield(draw("Tree", "columns_width", value), "completed")
		yield(draw("TextEdit", "minimap_width", value), "completed")
		yield(draw("RichTextLabel", "tab_size", value), "completed")
		yield(draw("RichTextLabel", "pictures_height", value), "completed")
		yield(draw("GraphNode", "rows_size", value), "completed")
	yield(draw("TextEdit", "wheel", NAN), "completed")
	print("drawn")
	quit()
