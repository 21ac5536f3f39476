/* What shows and follows: a headset with its controllers, and a decoder of films. */
#include "check.h"

/* Puts a headset and a film decoder into the player by registering tables of callbacks, and drives
   controllers and trackers itself. Once init has found the extension tables, a script calls
   add_headset and add_decoder, and from then on the player calls the callbacks. These note what
   happens in static state: counters in headset, which describe_headset turns into a line of text,
   and a slot of films for each open decoder. The flag from damage_films reaches the decoder the
   same way. check_trackers needs no headset and returns the conditions that failed. */
static const quenra_ext_arvr_api_1_1 *arvr;
static const quenra_ext_arvr_api_1_2 *arvr_1_2;
static const quenra_ext_videodecoder_api_0_1 *video;

/* A headset whose eyes are 2 units apart. */

static struct {
	bool is_initialized;
	/* committed is indexed by eye: 0 for none, 1 left, 2 right. */
	int committed[3], processed, notified;
} headset;

/* One static headset stands behind any interface made from the tables, and destruct checks that
   the same address comes back. */
static void *construct(quenra_object *object) { return &headset; }
static void destruct(void *data) { say(data == &headset ? "headset's data goes" : "somebody else's data goes"); }
static quenra_string get_name(const void *data) { return text("Cardboard"); }
static quenra_int get_capabilities(const void *data) { return 2; }
static quenra_bool get_anchors(const void *data) { return false; }
static void set_anchors(void *data, quenra_bool enabled) {}
static quenra_bool is_stereo(const void *data) { return true; }
static quenra_bool is_initialized(const void *data) { return headset.is_initialized; }
static quenra_bool initialize(void *data) { return headset.is_initialized = true; }
static void uninitialize(void *data) {
	headset.is_initialized = false;
	say("headset off");
}
static quenra_vector2 get_target_size(const void *data) {
	quenra_vector2 size;
	core->quenra_vector2_new(&size, 32, 16);
	return size;
}
static quenra_transform get_eye(void *data, quenra_int eye, quenra_transform *camera) {
	quenra_vector3 offset;
	/* Sideways the left eye moves by -1, the right by 1 and eye 0 not at all; the 1.5 is the same
	   for each. */
	core->quenra_vector3_new(&offset, eye == 1 ? -1 : eye == 2 ? 1 : 0, 1.5f, 0);
	return core->quenra_transform_translated(camera, &offset);
}
static void get_projection(void *data, quenra_real *r_projection, quenra_int eye, quenra_real aspect, quenra_real near, quenra_real far) {
	/* Writes the first entry alone; the others stay as the caller left them. An aspect of 2 gives
	   0.5. */
	r_projection[0] = 1 / aspect;
}
static void commit(void *data, quenra_int eye, quenra_rid *target, quenra_rect2 *screen) {
	++headset.committed[eye];
	arvr->quenra_arvr_get_texture_id(target);
	arvr_1_2->quenra_arvr_get_depth_texture_id(target);
	arvr->quenra_arvr_blit(eye, target, screen);
}
static void process(void *data) { ++headset.processed; }
static uint32_t get_texture(void *data, quenra_int eye) { return 0; }
static void notify(void *data, quenra_int what) { ++headset.notified; }
static quenra_int get_feed(void *data) { return 7; }
static uint32_t fail(void *data, quenra_int eye) {
	say("asked for more than its version has");
	return 0;
}

/* Goes by position, so the order has to be that of the fields in quenra_arvr_interface. fail takes
   the last slot and speaks up if the player calls it. */
#define HEADSET                                                                                                                            \
	construct, destruct, get_name, get_capabilities, get_anchors, set_anchors, is_stereo, is_initialized, initialize, uninitialize,        \
			get_target_size, get_eye, get_projection, commit, process, get_texture, notify, get_feed, fail
static const quenra_arvr_interface headset_table = { { 1, 1 }, HEADSET };
static const quenra_arvr_interface old_table = { { 0, 0 }, HEADSET };

quenra_variant add_headset(quenra_array *args) {
	arvr->quenra_arvr_register_interface(&old_table);
	arvr->quenra_arvr_register_interface(&headset_table);
	return nothing();
}

quenra_variant describe_headset(quenra_array *args) {
	char line[100];
	/* Counters that depend on the number of frames are turned into 0 or 1, so that the line stays
	   the same from run to run. A right eye of 1 means as many pictures as the left had. */
	snprintf(line, sizeof(line), "left eye %d, right eye %d, none %d, processed %d, notified %d", headset.committed[1] > 0,
			headset.committed[2] == headset.committed[1], headset.committed[0], headset.processed > 0, headset.notified > 0);
	quenra_string string = text(line);
	quenra_variant result;
	core->quenra_variant_new_string(&result, &string);
	core->quenra_string_destroy(&string);
	return result;
}

quenra_variant check_trackers(quenra_array *args) {
	core->quenra_string_new(&failures);
	quenra_transform pose;
	core->quenra_transform_new_identity(&pose);
	quenra_vector3 place, speed;
	core->quenra_vector3_new(&place, 1, 2, 3);
	core->quenra_vector3_new(&speed, 0, 0, 4);
	core->quenra_transform_set_origin(&pose, &place);

	CHECK(arvr->quenra_arvr_get_worldscale() == 1);
	const int any = arvr->quenra_arvr_add_controller("Wand", 0, true, true);
	const int left = arvr->quenra_arvr_add_controller("Glove", 1, true, true);
	/* The numbers do not go by the order of adding: the glove came second and still has 1. */
	CHECK(any == 3 && left == 1);
	arvr->quenra_arvr_set_controller_transform(left, &pose, false, true);
	arvr->quenra_arvr_set_controller_button(left, 5, true);
	arvr->quenra_arvr_set_controller_axis(left, 1, -0.5f, true);
	/* No controller has the number 99, and further down one is removed twice: such calls have to
	   come back without ending the check. */
	arvr->quenra_arvr_set_controller_button(99, 5, true);
	CHECK(arvr->quenra_arvr_get_controller_rumble(99) == 0);
	arvr->quenra_arvr_remove_controller(any);
	arvr->quenra_arvr_remove_controller(any);

	const int belt = arvr->quenra_arvr_add_tracker("Belt", "antilatency_waist", true, true);
	CHECK(belt == 8);
	arvr->quenra_arvr_set_tracker_transform(belt, &pose, true, true);
	arvr->quenra_arvr_set_tracker_transform_with_velocity(belt, &pose, &speed, &speed, false, true);
	arvr->quenra_arvr_set_tracker_transform_with_velocity_with_press(belt, &pose, &speed, &speed, true, true, 0.25f);
	arvr->quenra_arvr_set_tracker_transform_with_velocity_with_press_with_tracktype(belt, &pose, &speed, &speed, true, true, 0.5f, 3);
	arvr->quenra_arvr_remove_tracker(belt);
	return take_failures();
}

/* Films of plain colours: each byte of the file is how red the next picture is. */

enum { WIDTH = 4, HEIGHT = 2 };

typedef struct {
	void *file;
	/* 0 marks a free slot. While a film plays from its start, this runs one ahead of the pictures
	   read: 1 after opening, 2 after the first. */
	int shown;
	/* Lent to the player by get_picture and filled anew for the next one, so it lives until
	   close_decoder. */
	quenra_pool_byte_array picture;
} film;
static film films[4];
static bool is_film_damaged = false;
static int shown_at_once, most_shown_at_once;

static void *open_decoder(quenra_object *playback) {
	film *self = films;
	/* Takes the first free slot; no more than four decoders may be open at a time. */
	while (self->shown) {
		++self;
	}
	self->shown = 1;
	core->quenra_pool_byte_array_new(&self->picture);
	return self;
}
static void close_decoder(void *data) {
	film *self = data;
	core->quenra_pool_byte_array_destroy(&self->picture);
	self->shown = 0;
	/* How many there are depends on how fast the machine is. */
	say(most_shown_at_once > 1 ? "decoder closed, several pictures at once" : "decoder closed, one picture at once");
}
static const char *get_plugin_name(void) { return "Plain colours"; }
static const char **get_extensions(quenra_int *r_count) {
	static const char *extensions[] = { "plain", "red" };
	*r_count = 2;
	return extensions;
}
static quenra_bool open_film(void *data, void *file) {
	((film *)data)->file = file;
	/* The result is taken as the length of the file, as in get_length, so an empty file is
	   refused. */
	return video->quenra_videodecoder_seek_file(file, 0, 3) > 0;
}
static quenra_real get_length(const void *data) {
	/* 50 pictures a second, one byte each: a file of 100 bytes lasts 2 seconds. */
	return (quenra_real)video->quenra_videodecoder_seek_file(((const film *)data)->file, 0, 3) / 50;
}
/* Two pictures each have the same. */
static quenra_real get_position(const void *data) { return (quenra_real)((((const film *)data)->shown - 1) / 2) / 25; }
static void seek_film(void *data, quenra_real time) {
	film *self = data;
	/* At 0.5 seconds shown becomes 26 and the file goes to byte 25, so the next read gives the
	   picture of that time. */
	self->shown = (int)(time * 50) + 1;
	video->quenra_videodecoder_seek_file(self->file, self->shown - 1, SEEK_SET);
}
static void set_track(void *data, quenra_int track) {}
static void update_film(void *data, quenra_real delta) { shown_at_once = 0; }
static quenra_pool_byte_array *get_picture(void *data) {
	film *self = data;
	uint8_t red;
	/* No byte left means no picture: shown and the counters stay as they are. */
	if (video->quenra_videodecoder_read_file(self->file, &red, 1) != 1) {
		return NULL;
	}
	++self->shown;
	if (++shown_at_once > most_shown_at_once) {
		most_shown_at_once = shown_at_once;
	}
	/* 4 * 2 pixels of 4 bytes make 32. A damaged picture has 5, which is why the loop below writes
	   nothing then. */
	core->quenra_pool_byte_array_resize(&self->picture, is_film_damaged ? 5 : WIDTH * HEIGHT * 4);
	quenra_pool_byte_array_write_access *access = core->quenra_pool_byte_array_write(&self->picture);
	uint8_t *pixels = core->quenra_pool_byte_array_write_access_ptr(access);
	for (int i = 0; !is_film_damaged && i < WIDTH * HEIGHT; ++i) {
		const uint8_t pixel[] = { red, 0, 0, 255 };
		memcpy(pixels + i * 4, pixel, 4);
	}
	core->quenra_pool_byte_array_write_access_destroy(access);
	return &self->picture;
}
static quenra_int get_sound(void *data, quenra_real *r_frames, quenra_int max_frames) {
	memset(r_frames, 0, sizeof(*r_frames) * 2 * max_frames);
	return max_frames + 1;
}
static quenra_int get_channels(const void *data) { return 2; }
static quenra_int get_mix_rate(const void *data) { return 44100; }
static quenra_vector2 get_picture_size(const void *data) {
	quenra_vector2 size;
	core->quenra_vector2_new(&size, WIDTH, HEIGHT);
	return size;
}
static const quenra_videodecoder_interface decoder = { { 0, 1 }, NULL, open_decoder, close_decoder, get_plugin_name, get_extensions,
	open_film, get_length, get_position, seek_film, set_track, update_film, get_picture, get_sound, get_channels, get_mix_rate,
	get_picture_size };

quenra_variant add_decoder(quenra_array *args) {
	video->quenra_videodecoder_add_decoder(&decoder);
	return nothing();
}
quenra_variant damage_films(quenra_array *args) {
	/* Read anew for each picture, so films already open are hit as well, and nothing here turns it
	   off. */
	is_film_damaged = true;
	return nothing();
}

void quenra_zbnative_init(const quenra_library_init_info *info) {
	find_tables(info->core_api);
	/* The types of extensions count from 1, the list from 0. */
	arvr = (const quenra_ext_arvr_api_1_1 *)core->extensions[QUENRA_EXT_ARVR - 1];
	arvr_1_2 = (const quenra_ext_arvr_api_1_2 *)arvr->header.next;
	video = (const quenra_ext_videodecoder_api_0_1 *)core->extensions[QUENRA_EXT_VIDEODECODER - 1];
}
void quenra_zbnative_terminate(const quenra_library_terminate_info *info) { say("devices closed"); }
