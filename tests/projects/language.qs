extends MainLoop

enum { RED, GREEN, BLUE = 7 }
const LIMIT = 10
const NAMES = ["a", "b"]

var position = Vector2(1, 2)
var items = []
var typed: float = 2
var guarded = 5 setget set_guarded, get_guarded
var calls = 0
var holder = {"v": Vector2(1, 1)}

func set_guarded(value):
	guarded = value * 2

func get_guarded():
	return guarded + 1

func with_defaults(a, b = LIMIT, c = 100):
	return a + b + c

func with_types(a: float, b: int = 2) -> float:
	return a / b

func with_real_default(x: float = 1):
	return x / 2

# What is written as a real number stays one, whatever comes in; what is inferred goes on as it was given.
func keeps_types(n, x: int):
	var width: float = 1.0
	var halves = []
	for i in 5:
		match i:
			0: width = max(n, 3)
			1: width = -abs(n) + 2
			2: width = 0.5 if i == 3 else n
			3: width = clamp(n, 1, 9) * 1.0
			4:
				var inferred := min(n, 7)
				halves.append(inferred / 2)
				width = inferred
		halves.append(width / 2)
	match x + 1:
		var bound:
			bound += 1
			halves.append(bound)
	return halves

func fib(n):
	return n if n < 2 else fib(n - 1) + fib(n - 2)

func next_holder():
	calls += 1
	return holder

func loops():
	var seen = []
	for i in range(3):
		seen.append(i)
	for i in range(5, 0, -2):
		seen.append(i)
	for i in range(9007199254740993, 9007199254740995):
		seen.append(i)
	for i in range(0, 10, 0):
		seen.append("never")
	for i in 2:
		seen.append(i)
		i = 7
	for letter in "ab":
		seen.append(letter)
	for key in {"x": 1, "y": 2}:
		seen.append(key)
	print(seen)
	seen = []
	for i in [1, 2, 3, 4, 5]:
		if i == 2:
			continue
		if i > 3 and i < 100 or i == 1000:
			break
		seen.append(i)
	var n = 0
	while not (n >= 10):
		n += 3
	print(seen, n)

func matches(value):
	match value:
		1, 2:
			return "few"
		"text":
			return "a text"
		[var first, {"a": var second}]:
			return str(first, "+", second)
		[1, ..]:
			continue
		[_, _]:
			return "a pair"
		var other:
			return str("other ", other)

func assignments():
	position.x += 4
	items.append([2, 3])
	items[0][1] += 5
	next_holder().v.x += 1
	next_holder()["v"].y = 9
	print(position, items, holder, calls)
	self.guarded = 4
	print(self.guarded, " ", guarded)
	var text = "a"
	text += "b"
	var copy = text
	text += text
	print(text, copy)
	var number = 6
	number <<= 2
	number |= 1
	number %= 9
	print(number)

# Results that land where their own arguments or their object lie.
func aliases():
	var array = [[1, 2], 3]
	array = array[0]
	print(array, str(str(1), str(2)), [4, 5, 6].front(), make_list().front(), Vector2(3, 4).length())

func make_list():
	return ["made"]

class Lamp:
	func lit():
		return self
	func _notification(what):
		if what == NOTIFICATION_PREDELETE:
			print("out")

# Nothing but a container holds what is made for it.
func containers():
	var list = [Lamp.new(), [Lamp.new()]]
	list.clear()
	print("cleared")
	var table = {"a": Lamp.new()}
	table.erase("a")
	print("erased")
	list.append(0)
	list[0] = Lamp.new()
	list.clear()
	print("cleared")
	var is_lit = Lamp.new().lit() is Lamp
	print(is_lit)
	var watch = weakref(Lamp.new().lit())
	print(watch.get_ref())

class Map:
	var heights = PoolIntArray([1, 2, 3])
	var table = {KEY: PoolIntArray([1, 2, 3])}
	const KEY = "k"
	var watched = PoolIntArray([1, 2]) setget set_watched
	func set_watched(value):
		print("watched ", value)
		watched = value
	func replace():
		heights = PoolIntArray([7, 8])
		return 9

# Elements of arrays that lie in other objects.
func distant_elements():
	var map = Map.new()
	var copy = map.heights
	map.heights[1] = 5
	map.heights[2] *= 2
	map.table[map.KEY][0] = 6
	map.watched[1] = 4
	var list = [map.heights]
	list[0][0] = 0
	print(copy, map.heights, list, map.table, map.watched)
	map.heights[0] = map.replace()
	print(map.heights)

func _initialize():
	print(with_defaults(1), " ", with_defaults(1, 2), " ", with_defaults(1, 2, 3))
	print(with_types(3), " ", with_types(1.5, 3), " ", with_real_default(), " ", typed / 4)
	print(keeps_types(5, 2))
	print(fib(15))
	loops()
	for value in [2, "text", [5, {"a": 6}], [1, 2], [1, 2, 3], null]:
		print(matches(value))
	assignments()
	aliases()
	containers()
	distant_elements()
	print(RED, GREEN, BLUE, " ", LIMIT, NAMES, " ", 7 / 2, " ", 7 / 2.0, " ", -7 % 3, " ", 1 << 4 | 3)
	print(5 in [4, 5], not 0, "s" in "test", null == false, " ", 1 == 1.0, " ", "%s is %d" % ["x", 3])

func _idle(_delta):
	return true
