# A sprite of hits.qs.
extends Sprite

var speed
var tree
var hits = 0

func _process(_delta):
	position += speed
	if position.x < 0 or position.x > 1000:
		speed.x = -speed.x
	if position.y < 0 or position.y > 600:
		speed.y = -speed.y
	for other in tree.cells.get((position / 16).floor(), []):
		if other != self and other.position.distance_squared_to(position) < 64:
			hits += 1
