# 1,000 labels, each with a new text in each frame.
extends "res://work.qs"

var labels = []

func prepare():
	for i in 1000:
		var label = Label.new()
		label.rect_position = Vector2(i % 20 * 50, i / 20 * 12)
		world.add_child(label)
		labels.append(label)

func step():
	for label in labels:
		label.text = str(frames_left)
