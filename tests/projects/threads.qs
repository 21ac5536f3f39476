# Threads that scripts start, and what keeps them apart.
extends MainLoop

class Worker extends Reference:
	func double(number):
		return number * 2

# Goes with the call that holds it, but not before its thread is done.
class Keeper extends Reference:
	var thread = Thread.new()
	var semaphore = Semaphore.new()
	func _notification(what):
		if what == NOTIFICATION_PREDELETE:
			semaphore.post()
			print(thread.wait_to_finish())

class Sleeper extends Object:
	func hold(_keeper):
		yield(self, "script_changed")

class Shot extends Node:
	var ammunition = Reference.new()
	func hit():
		get_parent().free()

var mutex = Mutex.new()
var semaphore = Semaphore.new()
var count = 0
var painted
var is_over = false

func add_many(times):
	for _i in times:
		mutex.lock()
		count += 1
		mutex.unlock()
	return times

func try_busy(_nothing):
	return mutex.try_lock()

func wait_twice(_nothing):
	semaphore.wait()
	semaphore.wait()
	return OS.get_thread_caller_id()

func stay(begun):
	begun.post()
	semaphore.wait()

# The rendering server answers on the main thread.
func paint(_nothing):
	var image = Image.new()
	image.create(8, 8, false, Image.FORMAT_RGBA8)
	var texture = ImageTexture.new()
	texture.create_from_image(image)
	painted = texture.get_data().get_size()

func count_on(begun):
	begun.post()
	while not is_over:
		add_many(1)
	return "ended with the loop"

func work_late(late):
	late.wait()
	return Worker.new().double(4)

func _initialize():
	var threads = []
	for i in 4:
		threads.append(Thread.new())
		threads[i].start(self, "add_many", 1000 + i, Thread.PRIORITY_LOW)
	var results = []
	for thread in threads:
		results.append(thread.wait_to_finish())
	print(count, " ", results)

	# Who holds a mutex may lock it again; nobody else may.
	var thread = Thread.new()
	print(thread.get_id(), " ", thread.is_active())
	mutex.lock()
	print(mutex.try_lock() == OK)
	thread.start(self, "try_busy")
	print(thread.wait_to_finish() == ERR_BUSY)
	mutex.unlock()
	mutex.unlock()

	thread.start(self, "wait_twice")
	print(thread.is_active(), " ", thread.start(self, "wait_twice") == ERR_ALREADY_IN_USE)
	var id = thread.get_id()
	semaphore.post()
	semaphore.post()
	print(str(thread.wait_to_finish()) == id, " ", thread.is_active(), " ", thread.wait_to_finish())

	# The run keeps a counted object alive.
	thread.start(Worker.new(), "double", 21)
	print(thread.wait_to_finish())

	var sleeper = Sleeper.new()
	var keeper = Keeper.new()
	keeper.thread.start(self, "work_late", keeper.semaphore)
	sleeper.hold(keeper)
	keeper = null
	sleeper.free()

	thread.start(self, "paint")
	while not painted:
		OS.delay_msec(1)
	thread.wait_to_finish()
	print(painted)

	print(thread.start(null, "double") == ERR_INVALID_PARAMETER, " ", thread.start(self, "") == ERR_INVALID_PARAMETER)
	print(thread.start(self, "add_many", 1, 3) == ERR_INVALID_PARAMETER, " ", thread.is_active())

var waiting = Thread.new()
var ammunition

func _idle(_delta):
	if not ammunition:
		# What an object held that died in its own method goes soon, although another thread is still in a script.
		var begun = Semaphore.new()
		waiting.start(self, "stay", begun)
		begun.wait()
		var shot = Shot.new()
		Node.new().add_child(shot)
		ammunition = weakref(shot.ammunition)
		shot.hit()
		return false
	print("gone: ", ammunition.get_ref() == null)
	semaphore.post()
	waiting.wait_to_finish()
	var begun = Semaphore.new()
	waiting.start(self, "count_on", begun)
	begun.wait()
	return true

func _notification(what):
	if what == NOTIFICATION_PREDELETE:
		is_over = true
		print(waiting.wait_to_finish())
