extends MainLoop

# Functions that wait: for `resume`, for a signal, for another function, and for what never comes.
signal hit(amount)
signal moved(x, y)

class Waiter extends Object:
	func wait():
		yield()
		print("never printed")

func steps():
	var local = [1]
	print("started")
	var first = yield()
	local.append(first)
	var second = yield(self, "hit")
	local.append(second)
	var both = yield(self, "moved")
	return local + both

var current

func outer():
	current = steps()
	print("outer got ", yield(current, "completed"))

func _initialize():
	var state = outer()
	var next = current.resume("a")
	print(state.is_valid(), " ", current.is_valid(), " ", next.is_valid())
	emit_signal("hit", 30)
	emit_signal("moved", 4, 5)
	print(next.is_valid())

	var waiter = Waiter.new()
	var lost = waiter.wait()
	waiter.free()
	print(lost.is_valid(), " ", lost.is_valid(true))
	lost.resume()
	print(yield_badly() is Object)

func yield_badly():
	yield(self, "")

func _idle(_delta):
	return true
