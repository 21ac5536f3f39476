# Who gets clicks and drags where viewports are shown beside other controls, and below them.
extends SceneTree

var pointer = Vector2()

class Tile extends ColorRect:
	func _gui_input(event):
		if event is InputEventMouseButton:
			print("  ", name, " ", "press " if event.pressed else "release ", event.position)
		elif event is InputEventScreenTouch:
			print("  ", name, " finger ", event.index)
	func get_drag_data(position):
		return name
	func can_drop_data(position, data):
		return data != name
	func drop_data(position, data):
		print("  ", name, " gets ", data, " at ", position)
	func _notification(what):
		if what == NOTIFICATION_DRAG_END:
			print("  ", name, " hears of the end")

class Ball extends Area2D:
	func _input_event(viewport, event, shape):
		if event is InputEventMouseButton:
			print("  ", name, " ", "press" if event.pressed else "release")

func send(event, mask):
	event.position = pointer
	event.button_mask = mask
	Input.parse_input_event(event)
	idle(0.02)

func button(pressed):
	var event = InputEventMouseButton.new()
	event.button_index = BUTTON_LEFT
	event.pressed = pressed
	send(event, int(pressed))

func move(to, mask = 0):
	var event = InputEventMouseMotion.new()
	event.relative = to - pointer
	pointer = to
	send(event, mask)

func drag(from, to):
	move(from)
	button(true)
	for i in 4:
		move(from.linear_interpolate(to, (i + 1) / 4.0), 1)
	button(false)

func click(what, at):
	print(what)
	drag(at, at)
	iteration(0.02)

func add(node, name, rect, parent = root):
	node.name = name
	node.rect_position = rect.position
	node.rect_size = rect.size
	parent.add_child(node)
	return node

func add_view(name, rect):
	var container = add(ViewportContainer.new(), name, rect)
	container.stretch = true
	container.mouse_filter = Control.MOUSE_FILTER_IGNORE
	var view = Viewport.new()
	view.handle_input_locally = false
	view.physics_object_picking = true
	container.add_child(view)
	return view

func add_ball(name, position, parent):
	var ball = Ball.new()
	ball.name = name
	ball.position = position
	ball.input_pickable = true
	var shape = CollisionShape2D.new()
	shape.shape = CircleShape2D.new()
	ball.add_child(shape)
	parent.add_child(ball)

func _init():
	idle(0.02)
	var left = add_view("Left", Rect2(0, 0, 300, 300))
	var right = add_view("Right", Rect2(300, 0, 300, 300))
	add(Tile.new(), "Wide", Rect2(0, 0, 600, 50), left)
	add(Tile.new(), "Small", Rect2(0, 0, 50, 50), right)
	add_ball("Far", Vector2(400, 200), left)
	add_ball("Near", Vector2(100, 200), right)
	iteration(0.02)
	click("on a control", Vector2(310, 20))
	click("beside it", Vector2(400, 20))
	click("on an object", Vector2(400, 200))

	var hud = add(Tile.new(), "HUD", Rect2(0, 0, 600, 100))
	click("through a plain control", Vector2(20, 20))
	var button = add(Button.new(), "Button", Rect2(0, 0, 50, 50))
	button.connect("pressed", self, "print_line", ["  pressed"])
	click("on a button above", Vector2(20, 20))
	print("  ", button.is_hovered())
	button.free()
	var slider = add(HSlider.new(), "Slider", Rect2(0, 0, 200, 20))
	drag(Vector2(2, 10), Vector2(300, 40))
	print("a slider above: ", slider.value)
	print("a second finger while it is held")
	move(Vector2(2, 10))
	button(true)
	var finger = InputEventScreenTouch.new()
	finger.index = 1
	finger.pressed = true
	finger.position = Vector2(310, 20)
	Input.parse_input_event(finger)
	button(false)
	slider.free()
	var menu = add(PopupMenu.new(), "Menu", Rect2())
	menu.add_item("Entry")
	menu.connect("id_pressed", self, "print_line")
	menu.popup(Rect2(0, 0, 100, 10))
	click("in a menu", Vector2(20, 10))
	left.get_parent().hide()
	click("where a view is hidden", Vector2(20, 20))
	left.get_parent().show()
	hud.free()

	print("drags")
	add(Tile.new(), "Outside", Rect2(0, 400, 50, 50))
	drag(Vector2(20, 420), Vector2(310, 20))
	drag(Vector2(20, 20), Vector2(20, 420))
	add(Tile.new(), "Edge", Rect2(610, 0, 50, 50))
	drag(Vector2(20, 420), Vector2(620, 20))
	add(Tile.new(), "Above", Rect2(300, 0, 50, 50))
	drag(Vector2(20, 420), Vector2(310, 20))

	var camera = Camera.new()
	right.add_child(camera)
	camera.current = true
	right.get_parent().rect_size.y = 0
	click("where a 3D view is folded to nothing", Vector2(400, 200))
	quit()

func print_line(what):
	print(what)
