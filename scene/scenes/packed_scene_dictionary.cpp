// The stored form of a scene: a dictionary whose "nodes" and "conns" hold the records one after another as 32-bit numbers.
//
//	node         parent, owner, type, name | (index + 1) << 18, instance, n, n x (name, value), n, n x group
//	connection   from, to, signal, method, flags, n, n x bind
#include "scene/scenes/packed_scene.h"

// The low 18 bits are the name's index, which has to stay below 262144, and the upper 14 the place
// plus one. Name 5 at place 2 becomes 3 << 18 | 5, which is 786437.
static constexpr int NAME_INDEX_SHIFT = 18;
// The first place among the children that is not stored.
static constexpr int MAX_STORED_INDEX = (1 << (32 - NAME_INDEX_SHIFT)) - 1;

static PoolIntArray to_pool(const Vector<int> &p_words) {
	PoolIntArray pool;
	pool.load(p_words.ptr(), p_words.size());
	return pool;
}

static Array to_array(const Vector<NodePath> &p_paths) {
	Array array;
	for (const NodePath &path : p_paths) {
		array.push_back(path);
	}
	return array;
}

static Vector<NodePath> to_paths(const Array &p_array) {
	Vector<NodePath> paths;
	for (const Variant &path : p_array) {
		paths.push_back(path);
	}
	return paths;
}

// The words are written in the order in which `set_bundled_scene` reads them, so a change to one
// needs the same change to the other. Lists have no end mark: their length goes before them.
Dictionary SceneState::get_bundled_scene() const {
	Vector<int> nodes;
	for (const NodeData &node : tables.nodes) {
		// -1 is stored as 0. So is a place from 16383 on, as 16384 would need a fifteenth bit; it
		// is read back as -1, the last place. 16382 still fits.
		const int index = node.index < MAX_STORED_INDEX ? node.index + 1 : 0;
		// Shifted unsigned, as a place from 8191 on reaches the highest bit of the word.
		for (const int word : { node.parent, node.owner, node.type, int(uint32_t(node.name) | uint32_t(index) << NAME_INDEX_SHIFT),
					 node.instance, node.properties.size() }) {
			nodes.push_back(word);
		}
		for (const NodeData::Property &property : node.properties) {
			nodes.push_back(property.name);
			nodes.push_back(property.value);
		}
		nodes.push_back(node.groups.size());
		nodes.append_array(node.groups);
	}
	Vector<int> connections;
	for (const ConnectionData &c : tables.connections) {
		for (const int word : { c.from, c.to, c.signal, c.method, c.flags, c.binds.size() }) {
			connections.push_back(word);
		}
		connections.append_array(c.binds);
	}
	PoolStringArray names;
	names.resize(tables.names.size());
	std::copy(tables.names.begin(), tables.names.end(), names.write().begin());

	Dictionary dictionary;
	dictionary["names"] = names;
	dictionary["variants"] = Array(tables.variants);
	dictionary["node_count"] = tables.nodes.size();
	dictionary["nodes"] = to_pool(nodes);
	dictionary["conn_count"] = tables.connections.size();
	dictionary["conns"] = to_pool(connections);
	dictionary["node_paths"] = to_array(tables.node_paths);
	dictionary["editable_instances"] = to_array(tables.editable_instances);
	// Left out when there is none: the reader then takes -1.
	if (tables.base_scene_idx >= 0) {
		dictionary["base_scene"] = tables.base_scene_idx;
	}
	dictionary["version"] = 2;
	return dictionary;
}

namespace {

// Gives zeros once it went past the end.
class WordReader {
	const PoolIntArray::Read _words;
	int position = 0;
	bool damaged = false;

public:
	explicit WordReader(const PoolIntArray &p_words) : _words(p_words.read()) {}

	// Damage is final: after it the position stays and zeros follow. So a record can be read
	// without a test after each word, if `is_damaged` is asked before the result is used.
	int next() {
		damaged |= position >= _words.size();
		return damaged ? 0 : _words[position++];
	}
	// How many entries follow. No more than there are words for.
	int next_count(int p_words_each = 1) {
		const int count = next();
		// Divided rather than multiplied, so that a huge count can't overflow. With 7 words left,
		// 3 pairs are possible and a count of 4 is damage. A bad count gives 0, so the loop over
		// it doesn't start.
		damaged |= count < 0 || count > (_words.size() - position) / p_words_each;
		return damaged ? 0 : count;
	}
	bool is_damaged() const { return damaged; }
};

}

void SceneState::set_bundled_scene(const Dictionary &p_dictionary) {
	FAIL_IF(!p_dictionary.has("names"));
	FAIL_IF(!p_dictionary.has("variants"));
	FAIL_IF(!p_dictionary.has("node_count"));
	FAIL_IF(!p_dictionary.has("nodes"));
	FAIL_IF(!p_dictionary.has("conn_count"));
	FAIL_IF(!p_dictionary.has("conns"));
	const int version = p_dictionary.get("version", 1);
	FAIL_IF(version > 2, "Save format version too new.");
	const int node_count = p_dictionary.get_valid("node_count");
	const PoolIntArray snodes = p_dictionary.get_valid("nodes");
	FAIL_IF(node_count < 0);
	// A coarse test before the loop. A node takes at least 7 words and a connection 6;
	// `WordReader` notices what this lets through.
	FAIL_IF(snodes.size() < node_count);
	const int conn_count = p_dictionary.get_valid("conn_count");
	const PoolIntArray sconns = p_dictionary.get_valid("conns");
	FAIL_IF(conn_count < 0);
	FAIL_IF(sconns.size() < conn_count);

	// Filled apart from `tables`, which is replaced in the last line, after both checks. A return
	// on the way leaves the old scene as it was.
	Tables read;
	const PoolStringArray names = p_dictionary.get_valid("names");
	for (const String &name : names.read()) {
		read.names.push_back(name);
	}
	read.variants = Array(p_dictionary.get_valid("variants")).get_elements();
	read.node_paths = to_paths(p_dictionary.get("node_paths", Array()));
	read.editable_instances = to_paths(p_dictionary.get("editable_instances", Array()));
	read.base_scene_idx = p_dictionary.get("base_scene", -1);

	WordReader words(snodes);
	for (int i = 0; i < node_count && !words.is_damaged(); ++i) {
		NodeData node;
		node.parent = words.next();
		node.owner = words.next();
		node.type = words.next();
		// Unsigned, so that the shift to the right brings in zeros. 786437 gives name 5 and 3 - 1,
		// place 2; empty upper bits give -1.
		const uint32_t name_word = words.next();
		node.name = int(name_word & ((1 << NAME_INDEX_SHIFT) - 1));
		node.index = int(name_word >> NAME_INDEX_SHIFT) - 1;
		node.instance = words.next();
		for (int j = words.next_count(2); j > 0; --j) {
			const int name = words.next();
			node.properties.push_back({ name, words.next() });
		}
		for (int j = words.next_count(); j > 0; --j) {
			node.groups.push_back(words.next());
		}
		read.nodes.push_back(node);
	}
	WordReader conn_words(sconns);
	for (int i = 0; i < conn_count && !conn_words.is_damaged(); ++i) {
		ConnectionData c;
		for (int *field : { &c.from, &c.to, &c.signal, &c.method, &c.flags }) {
			*field = conn_words.next();
		}
		for (int j = conn_words.next_count(); j > 0; --j) {
			c.binds.push_back(conn_words.next());
		}
		read.connections.push_back(c);
	}
	// This goes first: the zeros read past the end could pass for good indices in `is_sound`.
	FAIL_IF(words.is_damaged() || conn_words.is_damaged(), "The scene's records are cut off.");
	FAIL_IF(!read.is_sound(), "The scene refers to names, values or nodes that it does not have.");
	tables = read;
}

// Whether a reference to a node leads into its table.
bool SceneState::Tables::is_sound_reference(int p_word) const {
	// 0x40000002 is entry 2 of `node_paths` and needs three paths there; a plain 2 needs three
	// records in `nodes`.
	return p_word >= 0 && (p_word & FLAG_MASK) < (p_word & FLAG_INDEX_IS_PATH ? node_paths.size() : nodes.size());
}

// `Instancer` takes names, values and paths from the tables without looking at the bounds, and
// relies on this. The order of the nodes and the kinds of the values aren't looked at: whether a
// value is a scene shows when it is instanced.
bool SceneState::Tables::is_sound() const {
	const auto has = [](const auto &p_table, int p_index) { return p_index >= 0 && p_index < p_table.size(); };
	// PARENT_NOT_SAVED has the bit of FLAG_INDEX_IS_PATH set too, and would be taken for path
	// 16777215 if it weren't let through first.
	const auto is_sound_or_none = [this](int p_word) { return p_word < 0 || p_word == PARENT_NOT_SAVED || is_sound_reference(p_word); };
	bool sound = base_scene_idx < 0 || has(variants, base_scene_idx);
	for (const NodeData &node : nodes) {
		sound = sound && is_sound_or_none(node.parent) && is_sound_or_none(node.owner) && has(names, node.name) &&
				(node.type == TYPE_FROM_INSTANCE || has(names, node.type)) &&
				(node.instance < 0 || has(variants, node.instance & FLAG_MASK));
		for (const NodeData::Property &property : node.properties) {
			sound = sound && has(names, property.name) && has(variants, property.value);
		}
		for (const int group : node.groups) {
			sound = sound && has(names, group);
		}
	}
	for (const ConnectionData &c : connections) {
		sound = sound && is_sound_reference(c.from) && is_sound_reference(c.to) && has(names, c.signal) && has(names, c.method);
		for (const int bind : c.binds) {
			sound = sound && has(variants, bind);
		}
	}
	return sound;
}
