# 5,000 rectangles, lines and circles that are drawn anew in each frame.
extends "res://work.qs"

var canvas = Node2D.new()

func prepare():
	world.add_child(canvas)
	canvas.connect("draw", self, "draw")

func step():
	canvas.update()

func draw():
	for i in 5000:
		var place = Vector2(i % 100 * 10, i / 100 * 12)
		match i % 3:
			0: canvas.draw_rect(Rect2(place, Vector2(8, 8)), Color.red)
			1: canvas.draw_line(place, place + Vector2(8, 8), Color.green, 2)
			2: canvas.draw_circle(place, 4, Color.blue)
