# Routers made of a script, which only this machine can reach: one is honest and forwards ports, the others lie. All are looked for at
# once, each from a port of its own, which also keeps other runs of this out.
extends SceneTree

const MOODS = ["honest", "lost", "empty", "rubbish", "printer", "offline", "rude", "slow", "endless", "eager"]
const KINDS = "urn:schemas-upnp-org:"

class Routers:
	var search = PacketPeerUDP.new()
	var web = TCP_Server.new()
	var port = 12000 + OS.get_process_id() % 1000 * 20
	var is_open = true
	var heard = []
	# Who goes on getting answers.
	var eager_caller = 0

	func open():
		while search.listen(1900) != OK:
			OS.delay_msec(10)
		print(search.join_multicast_group("239.255.255.250", "lo"), web.listen(port, "127.0.0.1"))

	func get_url(mood):
		return "http://127.0.0.1:%d/%s/" % [port, mood]

	func run(_nothing):
		while is_open:
			while search.get_available_packet_count() > 0:
				var question = search.get_packet().get_string_from_utf8()
				var caller = search.get_packet_port() - port - 1
				if caller >= 0 and caller < MOODS.size():
					tell(search.get_packet_port(), MOODS[caller], get_field(question, "ST"))
					if MOODS[caller] == "eager":
						eager_caller = search.get_packet_port()
			if eager_caller:
				tell(eager_caller, "eager", "InternetGatewayDevice")
			if web.is_connection_available():
				serve(web.take_connection())
			OS.delay_msec(1)

	func tell(caller, mood, kind):
		search.set_dest_address("127.0.0.1", caller)
		search.put_packet(("HTTP/1.1 200 OK\r\nLOCATION: %sabout\r\nST: %s\r\n\r\n" % [get_url(mood), kind]).to_utf8())

	func get_field(text, name):
		for line in text.split("\r\n"):
			if line.to_lower().begins_with(name.to_lower() + ":"):
				return line.substr(name.length() + 1).strip_edges()
		return ""

	func serve(stream):
		var request = ""
		while true:
			request += stream.get_utf8_string(stream.get_available_bytes())
			var end = request.find("\r\n\r\n")
			if end >= 0 and request.length() >= end + 4 + int(get_field(request, "Content-Length")):
				break
			OS.delay_msec(1)
		var mood = request.split("/")[1]
		if mood == "rude":
			return
		var answer = answer(request, mood)
		var bytes = ("HTTP/1.1 %d Whatever\r\nContent-Length: %d\r\n\r\n%s" % [answer[0], answer[1].length(), answer[1]]).to_utf8()
		if mood == "slow":
			for i in bytes.size():
				stream.put_u8(bytes[i])
				if i % 10 == 0:
					OS.delay_usec(100)
		elif mood == "endless":
			stream.put_data("HTTP/1.1 200 OK\r\n\r\n".to_utf8())
			while stream.put_data("<service>".repeat(10000).to_utf8()) == OK:
				pass
		else:
			stream.put_data(bytes)

	func service(name, mood):
		return "<service><serviceType>%sservice:%s:1</serviceType><controlURL>/%s/control</controlURL></service>" % [KINDS, name, mood]

	func answer(request, mood):
		if request.begins_with("GET"):
			match mood:
				"lost":
					return [404, "?"]
				"empty":
					return [200, ""]
				"rubbish":
					return [200, "<root><device><<>&</service></service>" + "<service>".repeat(1000)]
				"printer":
					return [200, "<root><device><deviceType>%sdevice:Printer:1</deviceType></device></root>" % KINDS]
			var services = service("WANCommonInterfaceConfig", mood) + service("WANIPConnection", mood)
			return [200, "<root><device><serviceList>%s</serviceList></device></root>" % services]
		var action = get_field(request, "SOAPAction").split("#")[1].trim_suffix('"')
		var body = ""
		match action:
			"GetStatusInfo":
				body = "<NewConnectionStatus>%s</NewConnectionStatus>" % ("Disconnected" if mood == "offline" else "Connected")
			"GetExternalIPAddress":
				body = "<NewExternalIPAddress>%s</NewExternalIPAddress>" % ("1234567890".repeat(50) if mood == "boastful" else "1.2.3.4")
			_:
				var words = action
				for word in ["ExternalPort", "Protocol", "InternalPort", "InternalClient", "PortMappingDescription", "LeaseDuration"]:
					var parts = request.split("<New%s>" % word)
					if parts.size() > 1:
						words += " " + parts[1].split("<")[0]
				heard.append(words)
				if mood == "printer":
					return [200, "<p>Out of paper</p>"]
				if mood.is_valid_integer():
					return [500, "<s:Fault><errorCode>%s</errorCode></s:Fault>" % mood]
		return [200, "<s:Body><u:%sResponse>%s</u:%sResponse></s:Body>" % [action, body, action]]

func discover(upnp):
	return upnp.discover(1000)

func _init():
	var routers = Routers.new()
	routers.open()
	var serving = Thread.new()
	serving.start(routers, "run")
	var searches = []
	var upnps = []
	for i in MOODS.size():
		upnps.append(UPNP.new())
		upnps[i].discover_multicast_if = "127.0.0.1"
		upnps[i].discover_local_port = routers.port + 1 + i
		searches.append(Thread.new())
		searches[i].start(self, "discover", upnps[i])
	for i in MOODS.size():
		print(MOODS[i], ": ", searches[i].wait_to_finish(), " ", upnps[i].get_device_count(), " ", upnps[i].get_device(0).igd_status)

	var upnp = upnps[0]
	print(upnp.discover(50, 256), " ", upnp.get_device_count())
	var gateway = upnp.get_gateway()
	print(gateway.service_type, " ", gateway.igd_service_type, " ", gateway.igd_our_addr)
	print(upnp.query_external_address())
	print(upnp.add_port_mapping(7000))
	print(upnp.add_port_mapping(7000, 7001, "Tom & <Jerry>", "TCP", 3600))
	print(upnp.delete_port_mapping(7000, "TCP"))
	for line in routers.heard:
		print("  ", line)
	for mood in ["718", "999", "rude", "printer"]:
		gateway.igd_control_url = routers.get_url(mood)
		print(mood, ": ", gateway.add_port_mapping(7000))
	gateway.igd_control_url = routers.get_url("boastful")
	print(upnp.query_external_address())
	print(gateway.add_port_mapping(0), gateway.add_port_mapping(1, 65536), gateway.add_port_mapping(1, 1, "", "udp"), gateway.add_port_mapping(1, 1, "", "UDP", -1))
	upnp.add_device(null)
	upnp.remove_device(1)
	upnp.set_device(0, UPNPDevice.new())
	print(upnp.get_gateway(), " ", upnp.get_device(0).add_port_mapping(1))
	print(upnp.discover(1000, 2, "MediaServer"), " ", upnp.get_device_count(), " ", upnp.add_port_mapping(7000))
	routers.is_open = false
	serving.wait_to_finish()
	quit()
