/*
 * Parses any text as a configuration, then erases it key by key. Setting a null value must remove
 * the key, and a section must vanish with its last key, so none remain.
 */
#include "core/formats/config_file.h"

#include "tests/fuzz/fuzz.h"

void make_seeds() { add_seed("top=1\n\n[a]\n\nx=\"text\"\n\"a b\"=Vector2( 1, 2 )\n\n[b]\nx=null\n"); }

void read_input(const uint8_t *p_data, int p_size) {
	Ref<ConfigFile> config;
	config.instance();
	config->parse(widen_input(p_data, p_size));
	for (const String &section : config->get_sections()) {
		List<String> keys;
		config->get_section_keys(section, &keys);
		for (const String &key : keys) {
			expect(config->has_section_key(section, key));
			config->set_value(section, key, Variant());
			expect(!config->has_section_key(section, key));
		}
	}
	expect(config->get_sections().empty());
}
