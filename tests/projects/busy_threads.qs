# Threads that work without a pause leave frames their time, and what they measure with or ask for may change meanwhile.
extends SceneTree

var done = false
var begun = false
var lost = 0

class Digger extends Node:
	var holes = 0
	func dig(field):
		field.begun = true
		while not field.done:
			holes = dig_next()
		for _i in 100:
			holes = dig_next()
		return holes >= 100
	func dig_next():
		return holes + 1

func come_and_go(body):
	var space = root.world_2d.space
	while not done:
		Physics2DServer.body_set_space(body, space)
		Physics2DServer.body_set_space(body, RID())

func measure(font):
	while not done:
		for i in 90:
			font.get_string_size("Level" + char(0x21 + i))
			font.get_char_size(0x21 + i)
		font.duplicate().get_string_size("Level")
		for _i in 50:
			if DynamicFont.new().size != 16:
				lost += 1

func run_threads(method, arguments, frame):
	done = false
	var threads = []
	for argument in arguments:
		threads.append(Thread.new())
		threads[-1].start(self, method, argument)
	for i in 20:
		yield(self, "physics_frame")
		if frame != "":
			call(frame, arguments[0], i)
	done = true
	for thread in threads:
		thread.wait_to_finish()

func change(font, i):
	font.outline_size = i % 3
	for size in range(10, 40):
		font.size = size
		set_screen_stretch(STRETCH_MODE_2D, STRETCH_ASPECT_EXPAND, Vector2(100 + i * 30 + size, 100), 1)
	if i % 2 == 0:
		font.add_fallback(font.font_data)
	else:
		font.remove_fallback(0)

func ask(_nothing):
	while not done:
		tr("Level")
		OS.get_environment("BUSY_7")
		OS.clipboard.length()
		if not InputMap.has_action("ui_accept") or not TranslationServer.get_locale() in ["en", "zh_CN"]:
			lost += 1

func change_settings(_nothing, _i):
	for i in 300:
		TranslationServer.set_locale("zh_CN" if i % 2 else "en")
		OS.set_environment("BUSY_%d" % i, str(i))
		OS.clipboard = "Level %d" % i
		InputMap.add_action("busy")
		InputMap.erase_action("busy")

func _initialize():
	var shape = Physics2DServer.circle_shape_create()
	Physics2DServer.shape_set_data(shape, 10.0)
	var bodies = []
	for i in 100:
		bodies.append(Physics2DServer.body_create())
		Physics2DServer.body_add_shape(bodies[i], shape)
		Physics2DServer.body_set_space(bodies[i], root.world_2d.space)
	yield(run_threads("come_and_go", bodies.slice(0, 2), ""), "completed")
	for body in bodies:
		Physics2DServer.free_rid(body)
	Physics2DServer.free_rid(shape)

	var label = Label.new()
	var font = label.get_font("font").duplicate()
	label.free()
	yield(run_threads("measure", [font, font], "change"), "completed")
	yield(run_threads("ask", [null, null], "change_settings"), "completed")
	print("lost: ", lost)

	done = false
	var digger = Digger.new()
	var thread = Thread.new()
	thread.start(digger, "dig", self)
	while not begun:
		OS.delay_usec(100)
	digger.set_script(null)
	done = true
	print("dug to the end: ", thread.wait_to_finish())
	digger.free()
	quit()
