extends MainLoop

# Primes by a sieve, a sort of our own, and counting in dictionaries.
func sieve(limit):
	var marks = []
	for i in range(limit + 1):
		marks.append(true)
	var count = 0
	for i in range(2, limit + 1):
		if marks[i]:
			count += 1
			for multiple in range(i * i, limit + 1, i):
				marks[multiple] = false
	return count

func sort(values):
	for i in range(1, values.size()):
		var value = values[i]
		var j = i - 1
		while j >= 0 and values[j] > value:
			values[j + 1] = values[j]
			j -= 1
		values[j + 1] = value

func _idle(_delta):
	var primes = sieve(3000000)
	var values = []
	var value = 1
	for i in range(3000):
		value = value * 16807 % 2147483647
		values.append(value)
	sort(values)
	var counts = {}
	for i in range(3000000):
		value = value * 16807 % 2147483647
		var key = value % 1000
		if counts.has(key):
			counts[key] += 1
		else:
			counts[key] = 1
	print(primes, " ", values[0], " ", counts.size(), " ", counts[7])
	return true
