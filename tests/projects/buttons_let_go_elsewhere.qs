# Who holds a button while something keeps the input from it: a script, a pause, a cutscene or a menu that is hidden.
extends SceneTree

var heard = []
var pointer = Vector2()
var keeps_releases = false

class Keeper extends Node:
	func _input(event):
		if get_tree().keeps_releases and event is InputEventMouseButton and not event.pressed:
			get_tree().set_input_as_handled()

func hear(what):
	heard.append(what)

func take_heard():
	var text = PoolStringArray(heard).join(", ")
	heard = []
	return text

func mouse(pressed, at, button = BUTTON_LEFT, device = 0):
	var event = InputEventMouseButton.new()
	event.device = device
	event.button_index = button
	event.pressed = pressed
	event.position = at
	event.global_position = at
	Input.parse_input_event(event)

func type(code):
	for pressed in [true, false]:
		var event = InputEventKey.new()
		event.scancode = code
		event.pressed = pressed
		Input.parse_input_event(event)

func add_button(name, x, parent):
	var button = Button.new()
	button.rect_position.x = x
	button.rect_size = Vector2(50, 50)
	button.connect("button_down", self, "hear", [name + " down"])
	button.connect("button_up", self, "hear", [name + " up"])
	button.connect("pressed", self, "hear", [name + " clicked"])
	parent.add_child(button)
	return button

func test_in(place, parent):
	print(place)
	var keeper = Keeper.new()
	root.add_child(keeper)
	var run = add_button("run", 0, parent)
	var jump = add_button("jump", 100, parent)
	var on_run = Vector2(20, 20)
	var on_jump = Vector2(120, 20)

	for button in [BUTTON_LEFT, BUTTON_RIGHT]:
		keeps_releases = true
		mouse(true, on_run, button)
		mouse(false, on_run, button)
		keeps_releases = false
		mouse(true, on_jump)
		mouse(false, on_jump)
		print("  after a release that a script kept: ", take_heard())
	# While a button is held, it gets these as well. Games are made for that.
	mouse(true, on_run)
	mouse(true, on_jump, BUTTON_LEFT, -1)
	mouse(true, on_jump, BUTTON_RIGHT)
	mouse(false, on_jump, BUTTON_RIGHT)
	mouse(false, on_run)
	print("  others press beside: ", take_heard())

	# Many games stop for some frames at each hit: what is held all that time must still count as a click.
	for what in ["a pause", "a cutscene", "a short pause"]:
		mouse(true, on_run)
		paused = what != "a cutscene"
		root.gui_disable_input = not paused
		if what != "a short pause":
			mouse(false, on_run)
			print("  let go in ", what, ": ", take_heard(), ", held: ", run.pressed)
			mouse(true, on_jump)
			mouse(false, on_jump)
		paused = false
		root.gui_disable_input = false
		mouse(false, on_run)
		print("  after ", what, ": ", take_heard())
	run.action_mode = BaseButton.ACTION_MODE_BUTTON_PRESS
	run.connect("button_down", root, "set_disable_input", [true], CONNECT_ONESHOT)
	mouse(true, on_run)
	mouse(false, on_run)
	root.gui_disable_input = false
	print("  a press that begins a cutscene: ", take_heard())
	# A script that lets something be dragged takes the mouse from the button.
	run.connect("button_down", run, "force_drag", ["a tower", null], CONNECT_ONESHOT)
	mouse(true, on_run)
	paused = true
	mouse(false, on_run)
	paused = false
	mouse(true, on_jump)
	mouse(false, on_jump)
	print("  a drag in a pause: ", take_heard(), ", dragged: ", root.gui_is_dragging())
	for node in [run, jump, keeper]:
		node.free()

func _init():
	idle(0.02)
	test_in("on the screen", root)
	var container = ViewportContainer.new()
	var view = Viewport.new()
	view.size = Vector2(200, 100)
	container.add_child(view)
	root.add_child(container)
	test_in("in a container", view)

	var start = add_button("start", 0, view)
	start.grab_focus()
	start.connect("button_down", container, "hide", [], CONNECT_ONESHOT)
	type(KEY_ENTER)
	print("the menu goes as a key is pressed: ", take_heard())
	for is_shown in [false, true]:
		container.visible = is_shown
		type(KEY_ENTER)
		print("the menu is ", "shown: " if is_shown else "hidden: ", take_heard())
	quit()
