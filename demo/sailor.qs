# The boat: arrow keys or a joypad steer it, and it follows the mouse while a button is down.
extends KinematicBody2D

export(float) var top_speed = 260.0

var speed = 0.0

func _physics_process(delta):
	var turn = Input.get_action_strength("ui_right") - Input.get_action_strength("ui_left")
	var wind = Input.get_action_strength("ui_up") - 0.5 * Input.get_action_strength("ui_down")
	if Input.is_mouse_button_pressed(BUTTON_LEFT):
		var way = get_local_mouse_position()
		turn = clamp(way.angle() * 2, -1, 1)
		wind = clamp(way.length() / 150, 0, 1)
	speed = lerp(speed, wind * top_speed, 1.5 * delta)
	rotation += turn * 2.2 * delta
	if move_and_slide(transform.x * speed).length() < abs(speed) / 2:
		speed *= 0.9
