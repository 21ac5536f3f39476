extends MainLoop

# Loops, remainders and comparisons: the longest row of steps that a number takes to 1.
func _idle(_delta):
	var longest = 0
	var best = 0
	for start in range(1, 600000):
		var n = start
		var steps = 0
		while n != 1:
			if n % 2 == 0:
				n = n / 2
			else:
				n = n * 3 + 1
			steps += 1
		if steps > longest:
			longest = steps
			best = start
	print(best, " ", longest)
	return true
