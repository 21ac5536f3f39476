/*
 * Sends one HTTP request to a device and collects the answer within limits of time and size. `ask`
 * serves both public calls: it splits the URL, drives the client step by step and returns whatever
 * has arrived. `fetch_from_device` uses it for a plain GET, while `command_device` posts an action
 * in a SOAP envelope and makes a result code of the XML that comes back.
 */
#include "modules/upnp/device_link.h"

#include "core/engine/os.h"
#include "core/network/http_client.h"

#include <miniupnpc/miniwget.h>
#include <miniupnpc/upnpcommands.h>
#include <miniupnpc/upnpreplyparse.h>
#include <string_view>

// Counts for the whole exchange, not for each step of it.
static constexpr uint64_t MAX_WAIT_MSEC = 5000;
static constexpr int MAX_SIZE = 1 << 20;

static UPNPAnswer ask(const String &p_url, HTTPClient::Method p_method, Vector<String> p_headers, const CharString &p_body) {
	UPNPAnswer answer;
	// The library fills up to the system's limit of a host's name.
	char host[256] = "";
	unsigned short port = 0;
	char *path = nullptr;
	unsigned int scope = 0;
	// `path` will point into this text, so it has to live until the request is sent.
	const CharString url = p_url.utf8();
	const Ref<HTTPClient> client(memnew(HTTPClient));
	if (!parseURL(url.get_data(), host, &port, &path, &scope) || client->connect_to_host(host, port) != OK) {
		return answer;
	}
	// When the device closes the connection, a body that came without a length has an end too.
	p_headers.push_back("Connection: close");
	PoolByteArray sent_body;
	sent_body.load(reinterpret_cast<const uint8_t *>(p_body.get_data()), p_body.length());

	const OS &os = *OS::get_singleton();
	const uint64_t end = os.get_ticks_msec() + MAX_WAIT_MSEC;
	bool is_sent = false;
	// The size is looked at between chunks, so the body may pass the limit by part of a chunk.
	while (answer.body.size() < MAX_SIZE && os.get_ticks_msec() < end) {
		const HTTPClient::Status status = client->get_status();
		const int size = answer.body.size();
		// The connected state is met twice: first to send the request, then, with `is_sent` set,
		// as the sign that the answer is complete.
		if (status == HTTPClient::STATUS_CONNECTED && !is_sent) {
			answer.device_address = Object::cast_to<StreamPeerTCP>(client->get_connection().ptr())->get_connected_host();
			is_sent = client->request_raw(p_method, path, p_headers, sent_body) == OK;
			if (!is_sent) {
				break;
			}
		} else if (status == HTTPClient::STATUS_CONNECTED || status == HTTPClient::STATUS_BODY) {
			answer.code = client->get_response_code();
			if (status == HTTPClient::STATUS_CONNECTED) {
				break;
			}
			answer.body.append_array(client->read_response_body_chunk());
		} else if (client->poll() != OK) {
			break;
		}
		// Sleeps only if this pass changed neither state nor size, so flowing data isn't held up.
		if (client->get_status() == status && answer.body.size() == size) {
			os.delay_usec(500);
		}
	}
	return answer;
}

UPNPAnswer fetch_from_device(const String &p_url) { return ask(p_url, HTTPClient::METHOD_GET, Vector<String>(), CharString()); }

// When `p_wanted` is given, `r_wanted` must be too, since the text found is written through it.
int command_device(const String &p_url, const String &p_service_type, const String &p_action, const String &p_arguments,
		const char *p_wanted, String *r_wanted) {
	const String envelope = "<?xml version=\"1.0\"?>\r\n"
							"<s:Envelope xmlns:s=\"http://schemas.xmlsoap.org/soap/envelope/\" "
							"s:encodingStyle=\"http://schemas.xmlsoap.org/soap/encoding/\"><s:Body><u:" +
			p_action + " xmlns:u=\"" + p_service_type + "\">" + p_arguments + "</u:" + p_action + "></s:Body></s:Envelope>\r\n";
	const UPNPAnswer answer = ask(p_url, HTTPClient::METHOD_POST,
			{ "Content-Type: text/xml", "SOAPAction: \"" + p_service_type + "#" + p_action + "\"" }, envelope.utf8());
	if (answer.code == 0) {
		return UPNPCOMMAND_HTTP_ERROR;
	}
	const PoolByteArray::Read bytes = answer.body.read();
	const std::string_view text(reinterpret_cast<const char *>(bytes.ptr()), answer.body.size());
	NameValueParserData elements = {};
	ParseNameValue(text.data(), int(text.size()), &elements);
	const char *const error = GetValueFromNameValueList(&elements, "errorCode");
	const char *const wanted = p_wanted ? GetValueFromNameValueList(&elements, p_wanted) : nullptr;
	int result = UPNPCOMMAND_INVALID_RESPONSE;
	// An error from the device wins even when the wanted element is there: an `errorCode` of 718
	// is returned as 718. One that reads as 0 counts as none.
	if (const int code = error ? String(error).to_int() : 0; code != 0) {
		result = code;
	} else if (wanted) {
		*r_wanted = wanted;
		result = UPNPCOMMAND_SUCCESS;
	} else if (!p_wanted && text.find((p_action + "Response").utf8().get_data()) != std::string_view::npos) {
		result = UPNPCOMMAND_SUCCESS;
	}
	// `error` and `wanted` point into this list, so it is freed after their last use.
	ClearNameValueList(&elements);
	return result;
}
