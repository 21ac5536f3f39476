# When timers run out, in frames of 1/60 s: once, again and again, faster than the frames, paused, and by the physics clock.
extends SceneTree

var begin = 0

func add_timer(title, seconds):
	var timer = Timer.new()
	timer.name = title
	timer.wait_time = seconds
	timer.autostart = true
	timer.connect("timeout", self, "_on_timeout", [timer])
	root.add_child(timer)
	return timer

func _on_timeout(timer):
	print(get_frame() - begin, " ", timer.name, " ", timer.is_stopped(), " %.3f" % timer.time_left)

func wait(frames):
	for i in range(frames):
		yield(self, "idle_frame")

func _init():
	var fresh = Timer.new()
	print([fresh.wait_time, fresh.one_shot, fresh.autostart, fresh.paused, fresh.process_mode, fresh.time_left, fresh.is_stopped()])
	fresh.start()
	fresh.wait_time = 0
	print(fresh.wait_time, " ", fresh.is_stopped())
	fresh.free()

	yield(self, "idle_frame")
	begin = get_frame()
	var once = add_timer("once", 0.11)
	once.one_shot = true
	var again = add_timer("again", 0.11)
	print(again.autostart, " ", again.is_stopped())
	yield(wait(21), "completed")
	again.stop()

	print("-- a frame is too long")
	begin = get_frame()
	again.start(0.01)
	yield(wait(3), "completed")
	print(again.wait_time, " ", again.is_stopped())
	again.free()

	print("-- paused, then on the physics clock")
	begin = get_frame()
	once.start()
	yield(wait(3), "completed")
	once.paused = true
	var left = once.time_left
	yield(wait(5), "completed")
	print(once.time_left == left, " ", once.is_processing_internal())
	once.process_mode = Timer.TIMER_PROCESS_PHYSICS
	once.paused = false
	once.process_mode = Timer.TIMER_PROCESS_IDLE
	once.process_mode = Timer.TIMER_PROCESS_PHYSICS
	print(once.time_left == left, " ", once.is_processing_internal(), " ", once.is_physics_processing_internal())
	yield(wait(6), "completed")
	print(once.is_physics_processing_internal())
	quit()
