extends MainLoop

# Text that is built, looked at letter by letter, cut up and counted.
func _idle(_delta):
	var words = ["alpha", "beta", "gamma", "delta", "epsilon"]
	var text = ""
	for i in range(600000):
		text += words[i % 5] + str(i) + " "
	var vowels = 0
	for letter in text:
		if letter == "a" or letter == "e" or letter == "i" or letter == "o":
			vowels += 1
	var parts = text.split(" ")
	var counts = {}
	for part in parts:
		var start = part.substr(0, 3)
		counts[start] = counts[start] + 1 if counts.has(start) else 1
	var upper = 0
	for part in parts:
		if part.to_upper().begins_with("G"):
			upper += 1
	print(text.length(), " ", vowels, " ", counts["alp"], " ", upper)
	return true
