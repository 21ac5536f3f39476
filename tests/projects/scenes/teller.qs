extends QNRVisualScriptSubCall

func _subcall(what):
	print(what)
	return what
