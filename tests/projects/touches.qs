# Buttons on a touch screen: which finger presses what, and the action that follows.
extends SceneTree

class Ear extends Node:
	func _input(event):
		if event is InputEventAction:
			print("  action ", event.action, " ", event.pressed, " ", Input.is_action_pressed("leap"))

func add(node, name, parent = root):
	node.name = name
	parent.add_child(node)
	return node

func touch(finger, position, pressed = true):
	var event = InputEventScreenTouch.new()
	event.index = finger
	event.position = position
	event.pressed = pressed
	return send(event, str("finger ", finger, " down at " if pressed else " up at ", position))

func slide(finger, position):
	var event = InputEventScreenDrag.new()
	event.index = finger
	event.position = position
	return send(event, str("finger ", finger, " to ", position))

func send(event, what):
	print(what)
	Input.parse_input_event(event)
	yield(self, "idle_frame")

func tell(what):
	print("  ", what)

func _init():
	InputMap.add_action("leap")
	add(Ear.new(), "Ear")
	var texture = ImageTexture.new()
	var image = Image.new()
	image.create(64, 64, false, Image.FORMAT_RGBA8)
	texture.create_from_image(image)
	var button = add(TouchScreenButton.new(), "Button")
	button.position = Vector2(100, 100)
	button.normal = texture
	button.action = "leap"
	for what in ["pressed", "released"]:
		button.connect(what, self, "tell", [what])
	yield(self, "idle_frame")

	yield(touch(0, Vector2(99.9, 110)), "completed")
	yield(touch(0, Vector2(163.9, 110)), "completed")
	yield(touch(1, Vector2(110, 110)), "completed")
	yield(touch(1, Vector2(110, 110), false), "completed")
	button.action = "ui_accept"
	yield(touch(0, Vector2(0, 0), false), "completed")
	print(Input.is_action_pressed("leap"))
	button.action = "leap"

	print("sliding")
	yield(slide(0, Vector2(110, 110)), "completed")
	button.passby_press = true
	yield(slide(0, Vector2(110, 110)), "completed")
	yield(slide(0, Vector2(120, 110)), "completed")
	yield(slide(1, Vector2(0, 0)), "completed")
	yield(slide(0, Vector2(0, 0)), "completed")

	print("a shape, and a mask that has only its last pixel")
	button.shape = RectangleShape2D.new()
	button.shape.extents = Vector2(10, 10)
	var mask = BitMap.new()
	mask.create(Vector2(64, 64))
	mask.set_bit(Vector2(63, 63), true)
	button.bitmask = mask
	for position in [Vector2(110, 110), Vector2(132, 132), Vector2(163.7, 163.7)]:
		yield(touch(0, position), "completed")
		yield(touch(0, position, false), "completed")

	print("one action, two buttons")
	var other = add(TouchScreenButton.new(), "Other")
	other.normal = texture
	other.action = "leap"
	for finger in 2:
		yield(touch(finger, Vector2(132, 132) * finger), "completed")
	for finger in 2:
		yield(touch(finger, Vector2(), false), "completed")
	other.free()

	print("a menu that the first finger opens: one tap elsewhere chooses, one in the same place doesn't")
	var menu = add(PopupMenu.new(), "Menu")
	for item in ["first", "second"]:
		menu.add_item(item)
	menu.connect("index_pressed", self, "tell")
	var finger = Vector2(310, 310)
	yield(touch(0, finger), "completed")
	yield(touch(0, finger, false), "completed")
	for position in [finger + Vector2(3, 0), finger + Vector2(20, 20)]:
		menu.popup(Rect2(300, 300, 100, 10))
		yield(touch(0, position), "completed")
		yield(touch(0, position, false), "completed")
	menu.free()

	print("leaving")
	yield(touch(0, Vector2(132, 132)), "completed")
	button.hide()
	button.show()
	yield(touch(0, Vector2(132, 132)), "completed")
	root.remove_child(button)
	print(Input.is_action_pressed("leap"), " ", button.is_pressed())
	root.add_child(button)
	button.connect("pressed", button, "queue_free")
	yield(touch(0, Vector2(132, 132)), "completed")
	print(is_instance_valid(button), " ", Input.is_action_pressed("leap"))
	quit()
