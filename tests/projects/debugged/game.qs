# Does what the editor orders.
extends "res://base.qs"

const SCENE = preload("res://lamp.tscn")
export var order = ""
var rest
# Set while no more orders are to be expected: a file that tells when to end.
var end_path

func _process(_delta):
	if end_path:
		count()
		if rest:
			var last_order = rest
			rest = null
			call(last_order)
		if File.new().file_exists(end_path):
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
	end_path = OS.get_environment("XDG_DATA_HOME") + "/end"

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
