extends MainLoop

# Values as JSON and as base64, and back.
func json():
	var value = { "b": [1, true, null], "a": "é\n" }
	print(JSON.print(value))
	print(JSON.print(value, "  ", true))
	var parsed := JSON.parse("{\"b\": [1, true, null]}")
	print(parsed.error == OK, " ", parsed.error_line, " ", parsed.error_string == "", " ", parsed.result)
	parsed = JSON.parse("{\n\"a\":\n?}")
	print(parsed.error == ERR_PARSE_ERROR, " ", parsed.error_line, " ", parsed.result)
	print(JSONParseResult.new().error_line)

func base64():
	print(Marshalls.utf8_to_base64("Grüße"), " ", Marshalls.base64_to_utf8("R3LDvMOf\r\nZQ=="))
	print(Marshalls.raw_to_base64(PoolByteArray([0, 255, 16])), " ", Array(Marshalls.base64_to_raw("AP8Q")))
	var value = [1, Vector3(1, 2, 3), { "a": "b" }]
	print(Marshalls.base64_to_variant(Marshalls.variant_to_base64(value)))
	var whole = Marshalls.variant_to_base64(Reference.new(), true)
	print(Marshalls.base64_to_variant(whole, true) is Reference, " ", Marshalls.base64_to_variant(whole))
	# Cut short, not base64, nothing at all.
	print(Marshalls.base64_to_utf8("R3LDvM"), Marshalls.base64_to_raw("?").size(), Marshalls.base64_to_variant(""))
	print(Marshalls.base64_to_utf8(""), Marshalls.base64_to_raw("").size())

# A key that changes isn't found any more, but its entry is still there.
func changed_key():
	var key = [1]
	var entries = { key: "one", 2: "two" }
	key.push_back(2)
	print(JSON.print(entries, "", true), " {[1, 2]} {2}".format(entries))
	var resource := Resource.new()
	resource.set_meta("entries", entries)
	for path in ["user://changed_key.resource", "user://changed_key.tresource"]:
		ResourceSaver.save(path, resource)
		print(load(path).get_meta("entries"))

func _initialize():
	json()
	base64()
	changed_key()

func _idle(_delta):
	return true
