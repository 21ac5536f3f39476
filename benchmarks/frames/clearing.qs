# 16,000 controls that go in one frame, and as many that come.
extends "res://work.qs"

func step():
	for child in world.get_children():
		child.queue_free()
	for _i in 16000:
		world.add_child(Control.new())
