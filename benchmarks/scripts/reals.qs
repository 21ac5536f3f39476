extends MainLoop

# How many points of a grid stay near the origin under z = z * z + c.
func _idle(_delta):
	var inside = 0
	for row in range(1000):
		var y0 = row / 500.0 - 1.0
		for column in range(1000):
			var x0 = column / 333.0 - 2.0
			var x = 0.0
			var y = 0.0
			var turns = 0
			while turns < 200:
				var xx = x * x
				var yy = y * y
				if xx + yy > 4.0:
					break
				y = x * y * 2.0 + y0
				x = xx - yy + x0
				turns += 1
			if turns == 200:
				inside += 1
	print(inside)
	return true
