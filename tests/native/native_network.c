/* Connections within one process: whatever one end sends, the other has. */
#include "check.h"

/* Replaces a network with queues in memory. init finds the tables for both entry points, and a
   script then calls connect_players, bind_echoes or offer_webrtc to give the player tables of
   callbacks. Two players write into each other's queue. The echoes queue returns packets to their
   sender and serves the packet peer as well as the WebRTC channels, while stream is used as a
   plain run of bytes. For WebRTC the player gets create_peer_connection, and the table that this
   attaches leads on to create_data_channel. */
static const quenra_ext_net_api_3_1 *net;
static const quenra_ext_net_api_3_2 *net_3_2;

typedef struct {
	uint8_t bytes[8][4096];
	int sizes[8];
	/* For packets, the slot of the oldest and how many wait. For stream, the offsets in bytes at
	   which reading and writing go on. */
	int first, count;
} packet_queue;

static quenra_error push(packet_queue *queue, const uint8_t *bytes, int size) {
	/* Turned down before anything changes: an eighth packet still fits, a ninth does not. */
	if (queue->count == 8 || size > 4096) {
		return 6; /* ERR_OUT_OF_MEMORY */
	}
	/* The slots form a ring: with first 6 and count 3 the packet goes to 9 % 8 = 1, and count
	   becomes 4. */
	const int place = (queue->first + queue->count++) % 8;
	memcpy(queue->bytes[place], bytes, size);
	queue->sizes[place] = size;
	return 0;
}

static quenra_error pop(packet_queue *queue, const uint8_t **r_bytes, quenra_int *r_size) {
	*r_bytes = queue->bytes[queue->first];
	*r_size = queue->sizes[queue->first];
	/* Needs count above 0. The bytes are not copied, so the caller's pointer holds until a later
	   push comes round to this slot. */
	queue->first = (queue->first + 1) % 8;
	--queue->count;
	return 0;
}

static void emit(quenra_object *object, const char *signal, int argument) {
	quenra_variant self, values[2];
	core->quenra_variant_new_object(&self, object);
	quenra_string name = text(signal), method = text("emit_signal");
	core->quenra_variant_new_string(&values[0], &name);
	core->quenra_variant_new_int(&values[1], argument);
	const quenra_variant *arguments[] = { &values[0], &values[1] };
	quenra_variant result = core->quenra_variant_call(&self, &method, arguments, 2, NULL);
	core->quenra_variant_destroy(&result);
	core->quenra_variant_destroy(&values[0]);
	core->quenra_variant_destroy(&self);
	core->quenra_string_destroy(&name);
	core->quenra_string_destroy(&method);
}

/* One end of a game for two. */

typedef struct player {
	quenra_net_multiplayer_peer_interface table;
	quenra_object *object;
	struct player *other;
	quenra_int id, mode;
	bool is_announced;
	packet_queue arrived;
} player;

static player players[2];

static quenra_error get_packet(void *data, const uint8_t **r_buffer, quenra_int *r_size) {
	return pop(&((player *)data)->arrived, r_buffer, r_size);
}
static quenra_error put_packet(void *data, const uint8_t *buffer, quenra_int size) {
	/* Sending is putting the packet into the other end's queue, where its get_packet finds it. */
	return push(&((player *)data)->other->arrived, buffer, size);
}
static quenra_int get_packet_count(const void *data) { return ((const player *)data)->arrived.count; }
static quenra_int get_max_packet_size(const void *data) { return 4096; }
static void set_transfer_mode(void *data, quenra_int mode) { ((player *)data)->mode = mode; }
static quenra_int get_transfer_mode(const void *data) { return ((const player *)data)->mode; }
static void set_target_peer(void *data, quenra_int peer) {}
/* With two ends, the sender can be no one but the other. */
static quenra_int get_packet_peer(const void *data) { return ((const player *)data)->other->id; }
static quenra_bool is_server(const void *data) { return ((const player *)data)->id == 1; }
static void poll_player(void *data) {
	player *self = data;
	if (!self->is_announced) {
		/* Set before the signal goes out: a handler that polls again must not cause a second
		   announcement. */
		self->is_announced = true;
		emit(self->object, "peer_connected", self->other->id);
		/* The player may have closed this library, but not taken its code away. */
		say("polled");
	}
}
static quenra_int get_unique_id(const void *data) { return ((const player *)data)->id; }
static void set_refusing(void *data, quenra_bool enable) {}
static quenra_bool is_refusing(const void *data) { return false; }
static quenra_int get_status(const void *data) { return 2; }

quenra_variant connect_players(quenra_array *args) {
	for (int i = 0; i < 2; ++i) {
		/* Goes by position. The ends get the ids 1 and 2, 1 - i points each at the other, and the
		   fields after id, such as the queue, start at zero. */
		const player made = { { { 3, 1 }, &players[i], get_packet, put_packet, get_packet_count, get_max_packet_size, set_transfer_mode,
									  get_transfer_mode, set_target_peer, get_packet_peer, is_server, poll_player, get_unique_id,
									  set_refusing, is_refusing, get_status },
			object_argument(args, i), &players[1 - i], i + 1 };
		/* Copied to static memory first, as the player is given the address of the table in there
		   and not of the one in made. */
		players[i] = made;
		net->quenra_net_set_multiplayer_peer_interface(players[i].object, &players[i].table);
	}
	return nothing();
}

/* A stream and packets that come back to who sent them. */

static packet_queue echoes;

static quenra_error get_bytes(void *data, uint8_t *r_buffer, quenra_int bytes) {
	packet_queue *queue = data;
	/* Reads on from first; the caller has to ask for no more than count_bytes tells. */
	memcpy(r_buffer, queue->bytes[0] + queue->first, bytes);
	queue->first += bytes;
	return 0;
}
static quenra_error get_some_bytes(void *data, uint8_t *r_buffer, quenra_int bytes, quenra_int *r_received) {
	*r_received = bytes < 2 ? bytes : 2;
	/* At most 2 bytes a call: someone who wants 5 gets 2, then 2, then 1. */
	return get_bytes(data, r_buffer, *r_received);
}
static quenra_error put_bytes(void *data, const uint8_t *buffer, quenra_int bytes) {
	packet_queue *queue = data;
	memcpy(queue->bytes[0] + queue->count, buffer, bytes);
	queue->count += bytes;
	return 0;
}
/* Written minus read: after 10 in and 4 out, 6 are waiting. */
static quenra_int count_bytes(const void *data) { return ((const packet_queue *)data)->count - ((const packet_queue *)data)->first; }
static quenra_error get_echo(void *data, const uint8_t **r_buffer, quenra_int *r_size) { return pop(data, r_buffer, r_size); }
static quenra_error put_echo(void *data, const uint8_t *buffer, quenra_int size) { return push(data, buffer, size); }
static quenra_int count_echoes(const void *data) { return ((const packet_queue *)data)->count; }

/* `put_partial_data` was forgotten. */
static packet_queue stream;
static const quenra_net_stream_peer_interface stream_table = { { 3, 1 }, &stream, get_bytes, get_some_bytes, put_bytes, NULL, count_bytes };
static const quenra_net_packet_peer_interface packet_table = { { 3, 1 }, &echoes, get_echo, put_echo, count_echoes, get_max_packet_size };

quenra_variant bind_echoes(quenra_array *args) {
	net->quenra_net_set_stream_peer_interface(object_argument(args, 0), &stream_table);
	net->quenra_net_set_packet_peer_interface(object_argument(args, 1), &packet_table);
	/* These two got mixed up. */
	net->quenra_net_set_packet_peer_interface(object_argument(args, 0), &packet_table);
	return nothing();
}

/* WebRTC to oneself: the player's classes for that need nothing more than the tables. */

static quenra_int get_zero(const void *data) { return 0; }
static quenra_int get_one(const void *data) { return 1; }
static quenra_bool get_true(const void *data) { return true; }
static const char *get_text(const void *data) { return "echo"; }
static void set_mode(void *data, quenra_int mode) {}
static quenra_error succeed(void *data) { return 0; }
static void end_connection(void *data) { say("connection closed"); }

static const quenra_net_webrtc_data_channel channel_table = { { 3, 2 }, &echoes, get_echo, put_echo, count_echoes, get_max_packet_size,
	set_mode, get_one, get_true, get_one, get_text, get_true, get_zero, get_zero, get_zero, get_text, get_true, succeed, end_connection };

static quenra_error initialize(void *data, const quenra_dictionary *configuration) {
	/* 0 is success, so just a configuration with a single entry is accepted. */
	return core->quenra_dictionary_size(configuration) == 1 ? 0 : 1;
}
static quenra_object *create_data_channel(void *data, const char *label, const quenra_dictionary *options) {
	/* The first call looks the constructor up by the class's name, the second pair of parentheses
	   makes the object. */
	quenra_object *channel = core->quenra_get_class_constructor("WebRTCDataChannelZBNative")();
	net_3_2->quenra_net_set_webrtc_data_channel(channel, &channel_table);
	return channel;
}
/* The comparison gives 0, success, for an offer and 1 for anything else. */
static quenra_error describe(void *data, const char *type, const char *sdp) { return strcmp(type, "offer") != 0; }
/* The index doubles as the error, so index 0 succeeds. */
static quenra_error add_candidate(void *data, const char *media, quenra_int index, const char *name) { return index; }

static const quenra_net_webrtc_peer_connection connection_table = { { 3, 2 }, NULL, get_one, initialize, create_data_channel, succeed, NULL,
	describe, describe, add_candidate, succeed, end_connection };

static void unregistered(void) { say("another WebRTC library"); }
static quenra_error create_peer_connection(quenra_object *object) {
	net_3_2->quenra_net_set_webrtc_peer_connection(object, &connection_table);
	return 0;
}
static const quenra_net_webrtc_library webrtc = { { 3, 2 }, unregistered, create_peer_connection };

quenra_variant offer_webrtc(quenra_array *args) {
	quenra_variant result;
	/* What comes back from the registration goes to the script unchanged. */
	core->quenra_variant_new_int(&result, net_3_2->quenra_net_set_webrtc_library(&webrtc));
	return result;
}

static void init(const quenra_library_init_info *info) {
	find_tables(info->core_api);
	/* Types count from 1, the list from 0; the 3.2 table hangs behind the 3.1 one. */
	net = (const quenra_ext_net_api_3_1 *)core->extensions[QUENRA_EXT_NET - 1];
	net_3_2 = (const quenra_ext_net_api_3_2 *)net->header.next;
}
void quenra_zbnative_init(const quenra_library_init_info *info) { init(info); }
void qnr_native_init(const quenra_library_init_info *info) { init(info); }
void quenra_zbnative_terminate(const quenra_library_terminate_info *info) { say("network closed"); }
