# Does what the editor orders.
extends "res://base.qs"

const SCENE = preload("res://lamp.tscn")
export var order = ""
var rest
# Set while no more orders are to be expected.
var end_msec = 0

func _process(_delta):
	if end_msec:
		count()
		if rest:
			var last_order = rest
			rest = null
			call(last_order)
		if OS.get_ticks_msec() > end_msec:
			leave()
	var method = order
	order = ""
	if has_method(method):
		call(method)

func add(a, b):
	var sum = a + b
	return sum

func count():
	var total = add(1, 2)
	total = add(total, 4)
	rounds = total

func fail():
	return 1 / (rounds - rounds)

func spin():
	while order.empty():
		rounds += 1

func complain():
	for i in 150:
		load("res://nothing.tscn")
	print("x".repeat(3000))

func open():
	$Door.open()

func shine():
	$Lamp.shine()

# A room with a lamp, for nobody but the editor.
func hang():
	var room = Node.new()
	rest = SCENE.instance()
	room.add_child(rest)

func stay_alone():
	end_msec = OS.get_ticks_msec() + (5000 if OS.has_environment("EMULATOR") else 2000)

# Together they are more than one answer may hold.
var attic
var cellar

func fill():
	attic = PoolByteArray()
	attic.resize(5000000)
	cellar = attic

func leave():
	print("goodbye")
	get_tree().quit(7)
