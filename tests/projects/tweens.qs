# Tweens: the order of what they tell, every curve's ends, other objects as ends, and handlers that command, free and end.
extends SceneTree

class Mover extends Node:
	var x = 0.0
	var steps = 0
	func go(value):
		steps += 1
		x = value
	func where():
		return 10

var tween
var mover

func told(object, key, what):
	print(what, " ", key, " ", mover.x)

func stepped(object, _key, elapsed, value):
	print("step %.3f %.3f" % [elapsed, value])
	if elapsed > 0.02 and elapsed < 0.04:
		# Waits for the next step, and isn't refused before.
		print("added: ", tween.interpolate_property(object, "missing", 0, 1, 1))
		print("added: ", tween.interpolate_callback(self, 0.01, "called", null, "second"))

func called(first, second):
	print("called ", first, " ", second)

func check_curves():
	var t = Tween.new()
	var wrong = []
	for transition in 11:
		for ease_type in 4:
			t.interpolate_property(mover, "x", 2, 6, 1, transition, ease_type)
			for place in [[0, 2], [0.5, 4], [1, 6]]:
				t.seek(place[0])
				# Halfway only those are in the middle that mirror themselves.
				if (place[0] != 0.5 or ease_type > 1) and abs(mover.x - place[1]) > 0.005:
					wrong.append([transition, ease_type, place[0], mover.x])
			t.remove_all()
	print("curves off their way: ", wrong)
	for values in [[Vector3(0, 1, 2), Vector3(2, 3, 4)], [Color(0, 0, 0), Color(1, 1, 1)], [Transform(), Transform(Basis(), Vector3(8, 0, 0))], [false, true]]:
		t.interpolate_property(mover, "x", values[0], values[1], 1)
		t.seek(0.5)
		print(mover.x)
		t.remove_all()
	print(t.interpolate_property(mover, "x", "a", "b", 1))
	t.free()

func _init():
	mover = Mover.new()
	root.add_child(mover)
	check_curves()

	tween = Tween.new()
	root.add_child(tween)
	tween.connect("tween_started", self, "told", ["started"])
	tween.connect("tween_step", self, "stepped")
	tween.connect("tween_completed", self, "told", ["completed"])
	tween.interpolate_property(mover, "x", 0, 3, 0.05)
	print(tween.start(), tween.is_active(), tween.get_runtime())
	yield(tween, "tween_all_completed")
	print("all completed ", tween.is_active())

	# No time at all is enough. What takes the finished record away at the end of the frame leaves the new one alone.
	for end in [5, 6]:
		tween.remove_all()
		tween.interpolate_property(mover, "x", 0, end, 0)
		tween.start()
		if end == 5:
			tween.notification(Node.NOTIFICATION_INTERNAL_PROCESS)
	yield(self, "idle_frame")
	yield(self, "idle_frame")

	# The follower keeps its way when its target goes.
	var target = Mover.new()
	tween.disconnect("tween_step", self, "stepped")
	tween.follow_method(mover, "go", 0, target, "where", 0.1)
	tween.start()
	yield(self, "idle_frame")
	yield(self, "idle_frame")
	target.free()
	yield(tween, "tween_completed")
	print("followed to ", mover.x)

	tween.interpolate_callback(self, 0, "told", null, null, "nothing")
	tween.interpolate_callback(self, 0, "told", "called", null, null)
	tween.interpolate_deferred_callback(self, 0, "told", null, "later", null)
	tween.start()
	yield(self, "idle_frame")
	yield(self, "idle_frame")

	# The end of the way is the end of the tween.
	tween.interpolate_callback(self, 0, "end_all")
	tween.interpolate_property(mover, "x", 0, 1, 0)
	tween.start()
	yield(self, "idle_frame")
	yield(self, "idle_frame")
	print("left: ", is_instance_valid(tween), is_instance_valid(mover))
	quit()

func end_all():
	mover.free()
	var parent = Node.new()
	root.add_child(parent)
	root.remove_child(tween)
	parent.add_child(tween)
	parent.free()
