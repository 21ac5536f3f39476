extends MainLoop

# Objects that move, with methods from two levels of inheritance, and a tree of objects that is made and dropped.
class Mover:
	var x = 0.0
	var speed = 1.0
	func _init(p_speed):
		speed = p_speed
	func move(delta):
		x += speed * delta
	func update(delta):
		move(delta)

class Bouncer extends Mover:
	var bounces = 0
	func _init(p_speed).(p_speed):
		pass
	func update(delta):
		.update(delta)
		if x > 10.0 or x < 0.0:
			speed = -speed
			bounces += 1

class Branch:
	var left
	var right
	func count():
		if left == null:
			return 1
		return left.count() + right.count() + 1

func grow(depth):
	var branch = Branch.new()
	if depth > 0:
		branch.left = grow(depth - 1)
		branch.right = grow(depth - 1)
	return branch

func _idle(_delta):
	var movers = []
	for i in range(100):
		movers.append(Bouncer.new(1.0 + i) if i % 2 == 0 else Mover.new(1.0 + i))
	for step in range(30000):
		for mover in movers:
			mover.update(0.01)
	var bounces = 0
	for i in range(0, 100, 2):
		bounces += movers[i].bounces
	var branches = 0
	for i in range(30):
		branches += grow(14).count()
	print(bounces, " ", branches)
	return true
