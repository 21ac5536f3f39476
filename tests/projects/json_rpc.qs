# Messages of JSON-RPC: scripts answer them, alone and in batches, also rubbish, and methods free what they are called on.
extends SceneTree

class Calculator extends JSONRPC:
	func add(a, b):
		return a + b
	func count(things = null):
		return things.size() if typeof(things) in [TYPE_ARRAY, TYPE_DICTIONARY] else str(things)
	func note(text):
		print("  noted ", text)

class Lamp extends Object:
	var others = []
	func shine(color = "white"):
		return "shines " + color
	func break_others():
		for other in others:
			other.free()
		others = []
		return "done"

# Its own answer to a name that nodes have.
class Bell extends Reference:
	func queue_free():
		return "rings"

func _init():
	var rpc = Calculator.new()
	var lamp = Lamp.new()
	var second = Lamp.new()
	rpc.set_scope("house/lamp", lamp)
	rpc.set_scope("second", second)
	rpc.set_scope("nobody", null)
	var place = Node2D.new()
	rpc.set_scope("place", place)
	var bell = Bell.new()
	rpc.set_scope("bell", bell)
	for message in [
		'{"jsonrpc": "2.0", "method": "add", "params": [1, 2.5], "id": 1}',
		'{"method": "count", "params": {"a": 1, "b": 2}, "id": "x"}',
		'{"method": "count", "params": null, "id": 3}',
		'{"method": "count", "id": 4}',
		'{"method": "note", "params": "hello"}',
		'{"method": "note", "params": ["again"], "id": null}',
		'{"method": "add", "params": [1], "id": 5}',
		'{"method": "house/lamp/shine", "params": ["red"], "id": 6}',
		'{"method": "house/lamp/dim", "id": 7}',
		'{"method": "lamp/shine", "id": 8}',
		'{"method": "nobody/shine"}',
		'{"method": "$/cancel", "id": 9}',
		'{"method": null, "id": 10}',
		'{"id": 11}',
		'{"method": "make_notification", "params": ["a", [1]], "id": 12}',
		'[{"method": "add", "params": [3, 4], "id": 13}, {"method": "note", "params": "in a batch"}, [], 7]',
		'[]', '7', '"text"', '{', '',
		'{"method": "free", "id": 14}',
		'{"method": "second/free", "id": 15}',
		'{"method": "second/call_deferred", "params": ["free"], "id": 16}',
		'{"method": "notification", "params": [1], "id": 17}',
		'{"method": "place/propagate_call", "params": ["free"], "id": 18}',
		'{"method": "place/get_position", "id": 19}',
		'{"method": "place/queue_free", "id": 20}',
		'{"method": "bell/unreference", "id": 21}',
		'{"method": "bell/queue_free", "id": 22}',
	]:
		print(message, " -> ", rpc.process_string(message))

	place.free()
	print(rpc.process_action([{"method": "add"}]))
	print(rpc.make_request("m", {"a": 1}, 7), rpc.make_response([1], 7), rpc.make_notification("m", null), rpc.make_response_error(JSONRPC.INVALID_PARAMS, "No"))

	print("handlers free")
	lamp.others = [second]
	var batch = '[{"method": "house/lamp/break_others", "id": 1}, {"method": "second/shine", "id": 2}]'
	print(rpc.process_string(batch))
	lamp.others = [rpc]
	print(rpc.process_string(batch))
	print(is_instance_valid(rpc))
	if is_instance_valid(rpc):
		rpc.free()
	lamp.free()
	quit()
