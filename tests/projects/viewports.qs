# What a project sees of drawing, of the road that input takes, and of viewports within viewports.
extends SceneTree

class Blot extends Node2D:
	func _draw():
		print("  the base draws ", name)
		draw_circle(Vector2(), 5, Color(1, 0, 0))

class Star extends Blot:
	func _notification(what):
		if what in [NOTIFICATION_ENTER_CANVAS, NOTIFICATION_EXIT_CANVAS, NOTIFICATION_DRAW, NOTIFICATION_VISIBILITY_CHANGED]:
			print("  ", name, " is told ", what)
	func _draw():
		print("  and then itself")
		draw_polygon(PoolVector2Array([Vector2(0, 0), Vector2(10, 0), Vector2(0, 10)]), PoolColorArray([Color(1, 1, 1)]))
		update()

class Ear extends Node:
	var takes = ""
	func hear(stage, event):
		print("  ", name, " ", stage, " ", event.as_text())
		if takes == stage:
			get_viewport().set_input_as_handled()
	func _input(event):
		hear("input", event)
	func _unhandled_input(event):
		hear("unhandled", event)

class Target extends Area2D:
	var frees = null
	var shape = Physics2DServer.circle_shape_create()
	func _init():
		Physics2DServer.shape_set_data(shape, 50)
		Physics2DServer.area_add_shape(get_rid(), shape)
	func _exit_tree():
		Physics2DServer.free_rid(shape)
	func _input_event(viewport, event, shape):
		print("  ", name, " gets ", event.get_class(), " at ", event.position, " ", viewport == get_viewport())
		if frees:
			frees.free()
	func _mouse_enter():
		print("  ", name, " is entered")
	func _mouse_exit():
		print("  ", name, " is left")

func add(node, name, parent = root):
	node.name = name
	parent.add_child(node)
	return node

func move_to(position):
	print("to ", position)
	var motion = InputEventMouseMotion.new()
	motion.position = position
	motion.global_position = position
	Input.parse_input_event(motion)
	yield(wait(), "completed")

func wait():
	for i in 3:
		yield(self, "physics_frame")

func press(pressed):
	var button = InputEventMouseButton.new()
	button.button_index = BUTTON_LEFT
	button.pressed = pressed
	button.position = Vector2(110, 100)
	Input.parse_input_event(button)
	yield(wait(), "completed")

func _init():
	print("drawing")
	var star = add(Star.new(), "Star")
	yield(self, "idle_frame")
	yield(self, "idle_frame")
	star.visible = false
	star.draw_line(Vector2(), Vector2(1, 1), Color())
	star.free()

	print("input")
	var first = add(Ear.new(), "First")
	var last = add(Ear.new(), "Last")
	var key = InputEventKey.new()
	key.scancode = KEY_A
	key.pressed = true
	Input.parse_input_event(key)
	yield(self, "idle_frame")
	last.takes = "unhandled"
	Input.parse_input_event(key.duplicate())
	yield(self, "idle_frame")
	last.takes = "input"
	Input.parse_input_event(key.duplicate())
	yield(self, "idle_frame")
	first.free()
	last.free()

	print("picking")
	var ground = add(Target.new(), "Ground")
	ground.position = Vector2(100, 100)
	var layer = add(CanvasLayer.new(), "Layer")
	layer.offset = Vector2(100, 0)
	var above = add(Target.new(), "Above", layer)
	above.position = Vector2(60, 100)
	yield(wait(), "completed")
	yield(move_to(Vector2(70, 100)), "completed")
	yield(move_to(Vector2(130, 100)), "completed")
	print("Ground moves away")
	ground.position = Vector2(500, 100)
	yield(wait(), "completed")
	above.input_pickable = false
	ground.position = Vector2(100, 100)
	yield(wait(), "completed")
	yield(press(true), "completed")
	print("the pointer goes on to what takes its events")
	root.set_input_as_handled()
	var motion = InputEventMouseMotion.new()
	motion.position = Vector2(100, 100)
	Input.parse_input_event(motion)
	root.set_input_as_handled()
	yield(wait(), "completed")
	yield(press(true), "completed")
	print("what is found frees its parent")
	var parent = add(Node2D.new(), "Parent")
	var doomed = add(Target.new(), "Doomed", parent)
	doomed.position = Vector2(100, 100)
	doomed.frees = parent
	yield(wait(), "completed")
	yield(press(false), "completed")
	print(is_instance_valid(doomed), " ", is_instance_valid(parent))

	print("viewports")
	var inner = add(Viewport.new(), "Inner")
	inner.size = Vector2(20.7, 10.2)
	print(inner.size, " ", inner.get_texture().get_size(), " ", inner.get_visible_rect())
	print(inner.find_world() == root.world, " ", inner.find_world_2d() == root.find_world_2d())
	inner.own_world = true
	print(inner.find_world() == root.world, " ", inner.world)
	var texture = inner.get_texture()
	var radar = Sprite.new()
	radar.texture = texture
	var radar_copy = radar.duplicate()
	print("beside its view: ", radar_copy.texture == texture)
	radar_copy.free()
	root.remove_child(inner)
	radar.add_child(inner)
	radar_copy = radar.duplicate()
	radar_copy.get_node("Inner").size = Vector2(7, 7)
	print("with its view: ", radar_copy.texture.get_size(), " ", radar.texture == texture)
	radar_copy.free()
	inner.free()
	print(texture.get_width())
	radar.free()
	var container = add(ViewportContainer.new(), "Container")
	container.stretch = true
	container.stretch_shrink = 2
	container.rect_position.x = 20
	inner = add(Viewport.new(), "Inner", container)
	yield(move_to(Vector2(300, 20)), "completed")
	print("the pointer in large pixels: ", inner.get_mouse_position())
	quit()
