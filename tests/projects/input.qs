# Actions of events that a project makes itself, and what joypads do without one being there.
extends SceneTree

var events = 0

class FirePrinter extends Node:
	func _input(event):
		if event.is_action("fire"):
			print("  ", event.get_class(), " ", event.is_action_pressed("fire"), " ", event.get_action_strength("fire"))

func press(event, pressed):
	event.pressed = pressed
	Input.parse_input_event(event)

func show_fire():
	print(Input.is_action_pressed("fire"), " ", Input.is_action_just_pressed("fire"), " ", Input.is_action_just_released("fire"), " ",
			Input.get_action_strength("fire"))

func _joy_connection_changed(device, connected):
	print("joypad ", device, " ", connected, " ", Input.get_joy_name(device), " ", Input.get_connected_joypads())

func _init():
	root.add_child(FirePrinter.new())
	InputMap.add_action("fire", 0.25)
	var key = InputEventKey.new()
	key.scancode = KEY_F
	InputMap.action_add_event("fire", key)
	var axis = InputEventJoypadMotion.new()
	axis.axis = JOY_ANALOG_R2
	axis.axis_value = 1
	InputMap.action_add_event("fire", axis)

	show_fire()
	press(key.duplicate(), true)
	show_fire()
	yield(self, "idle_frame")
	show_fire()
	press(key.duplicate(), false)
	show_fire()

	for value in [0.1, 0.625, 0]:
		var motion = axis.duplicate()
		motion.axis_value = value
		Input.parse_input_event(motion)
		print(Input.get_joy_axis(0, JOY_ANALOG_R2) == motion.axis_value, " ", Input.get_action_strength("fire"))
	Input.action_press("fire", 0.5)
	show_fire()
	Input.action_release("fire")
	show_fire()
	Input.is_action_pressed("fly")

	Input.connect("joy_connection_changed", self, "_joy_connection_changed")
	Input.add_joy_mapping("0123,My Pad,a:b3,leftx:a0")
	Input.add_joy_mapping("0123,My Pad,jump:b3")
	Input.joy_connection_changed(2, true, "Something", "0123")
	print(Input.is_joy_known(2), " ", Input.get_joy_guid(2), " ", Input.is_joy_known(3))
	Input.start_joy_vibration(2, 0.25, 1, 2)
	print(Input.get_joy_vibration_strength(2), " ", Input.get_joy_vibration_duration(2))
	Input.joy_connection_changed(2, false, "", "")
	print(Input.get_joy_button_string(JOY_DPAD_UP), " ", Input.get_joy_axis_index_from_string("R2"))
	quit()
