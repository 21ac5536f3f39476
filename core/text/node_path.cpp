/*
 * Parses, joins, compares and rewrites paths whose names lie in a reference-counted block that
 * copies share. A path that is empty has no block, so the methods test for null before they read
 * one. The names in a block stay as they were built: `simplify` and `prepend_dot` assemble new
 * names and exchange the block through `_replace_names`. Only the hash and the joined subnames are
 * filled in later, each behind a flag that is stored with release order, so that copies on several
 * threads may ask at the same time.
 */
#include "core/text/node_path.h"

#include "core/base/mutex.h"

struct NodePath::Data {
	SafeRefCount refcount;
	bool absolute = false;
	Vector<StringName> path;
	Vector<StringName> subpath;

	// Filled on first use, by whichever thread comes first.
	std::atomic<bool> hash_cached = false;
	// Atomic because two threads may both work it out and store it; they store the same value.
	std::atomic<uint32_t> hash_cache = 0;
	std::atomic<bool> concatenated_cached = false;
	// Unlike the hash, this can't be stored by two threads at once, hence `concatenated_lock`.
	StringName concatenated_cache;

	Data(const Vector<StringName> &p_path, const Vector<StringName> &p_subpath, bool p_absolute) :
			absolute(p_absolute), path(p_path), subpath(p_subpath) {
		refcount.init();
	}
};

// Held while a path's concatenated subnames are written.
static constinit BinaryMutex concatenated_lock;

static String join_names(const Vector<StringName> &p_names, CharType p_separator) {
	String text;
	for (int i = 0; i < p_names.size(); ++i) {
		if (i > 0) {
			text += p_separator;
		}
		text += String(p_names[i]);
	}
	return text;
}

// Overwrites `_data` without releasing it, so the path must hold nothing yet. If `ref` fails, the
// path stays empty.
void NodePath::_ref(const NodePath &p_path) { _data = p_path._data && p_path._data->refcount.ref() ? p_path._data : nullptr; }

void NodePath::_unref() {
	Data *data = std::exchange(_data, nullptr);
	if (data && data->refcount.unref()) {
		memdelete(data);
	}
}

// Needs a path that has data. The new block is built before the old one is released, as it copies
// the subnames and the flag from there.
void NodePath::_replace_names(Vector<StringName> p_names) {
	Data *data = memnew(Data(p_names, _data->subpath, _data->absolute));
	_unref();
	_data = data;
}

// "/root/Hero:position:x" gives the names root and Hero and the subnames position and x. The
// leading slash closes an empty part, which adds nothing; likewise "a//b" has the same names as
// "a/b".
NodePath::NodePath(const String &p_path) {
	// Names up to the first ":", subnames behind it. A zero inside the text ends it.
	const CharType *part = p_path.c_str();
	const bool absolute = *part == '/';
	Vector<StringName> names, subnames;
	bool in_subnames = false;

	for (const CharType *c = part;; ++c) {
		// Behind the first ":" a slash is an ordinary character: ":a/b:c" has the subnames "a/b"
		// and "c".
		if (*c != 0 && *c != ':' && (*c != '/' || in_subnames)) {
			continue;
		}
		if (c != part) {
			const int length = int(c - part);
			(in_subnames ? subnames : names).push_back(length == p_path.length() ? p_path : String(String::CharRange{ part, length }));
		} else if (in_subnames && *c == ':') {
			// An empty subname between two colons, as in "a::b", leaves the whole path empty. A
			// colon at the very end passes, because the part behind it is closed by the zero.
			FAIL_NOW("Invalid NodePath '" + p_path + "'.");
		}
		if (*c == 0) {
			break;
		}
		in_subnames |= *c == ':';
		part = c + 1;
	}

	// "/" alone gets a block, to remember that it is absolute. The constructors from vectors make
	// none without names or subnames, whatever `p_absolute` says.
	if (absolute || !names.empty() || !subnames.empty()) {
		_data = memnew(Data(names, subnames, absolute));
	}
}

NodePath::NodePath(const Vector<StringName> &p_path, bool p_absolute) : NodePath(p_path, Vector<StringName>(), p_absolute) {}

NodePath::NodePath(const Vector<StringName> &p_path, const Vector<StringName> &p_subpath, bool p_absolute) {
	if (!p_path.empty() || !p_subpath.empty()) {
		_data = memnew(Data(p_path, p_subpath, p_absolute));
	}
}

NodePath &NodePath::operator=(const NodePath &p_path) {
	if (_data != p_path._data) {
		// The copy takes its reference first; after the swap its destructor gives back the old
		// block.
		NodePath copy(p_path);
		SWAP(_data, copy._data);
	}
	return *this;
}

bool NodePath::is_absolute() const { return _data && _data->absolute; }

int NodePath::get_name_count() const { return _data ? _data->path.size() : 0; }

StringName NodePath::get_name(int p_idx) const {
	const Data *data = _data;
	FAIL_IF_V(!data, StringName());
	FAIL_INDEX_V(p_idx, data->path.size(), StringName());
	return data->path[p_idx];
}

int NodePath::get_subname_count() const { return _data ? _data->subpath.size() : 0; }

StringName NodePath::get_subname(int p_idx) const {
	const Data *data = _data;
	FAIL_IF_V(!data, StringName());
	FAIL_INDEX_V(p_idx, data->subpath.size(), StringName());
	return data->subpath[p_idx];
}

Vector<StringName> NodePath::get_names() const { return _data ? _data->path : Vector<StringName>(); }

Vector<StringName> NodePath::get_subnames() const { return _data ? _data->subpath : Vector<StringName>(); }

StringName NodePath::get_concatenated_subnames() const {
	const Data *data = _data;
	FAIL_IF_V(!data, StringName());
	if (!_data->concatenated_cached.load(std::memory_order_acquire)) {
		// Joined before the lock is taken, since one lock serves all paths. Threads that race here
		// do the work twice, but only the first stores its result: the second check keeps a name
		// from being overwritten while others read it.
		const StringName joined = join_names(_data->subpath, ':');
		MutexLock lock(concatenated_lock);
		if (!_data->concatenated_cached.load(std::memory_order_relaxed)) {
			_data->concatenated_cache = joined;
			_data->concatenated_cached.store(true, std::memory_order_release);
		}
	}
	return _data->concatenated_cache;
}

// The names become one subname, with their slashes inside, and a leading slash is lost:
// "/root/a:x" turns into ":root/a:x".
NodePath NodePath::get_as_property_path() const {
	if (get_name_count() == 0) {
		return *this;
	}
	Vector<StringName> subnames;
	subnames.push_back(join_names(_data->path, '/'));
	subnames.append_array(_data->subpath);
	return NodePath(Vector<StringName>(), subnames, false);
}

// From "/root/A/B" to "/root/C" one name is common, so two steps up and C remain: "../../C". Equal
// names give ".". The subnames are those of the target; this path's own play no part.
NodePath NodePath::rel_path_to(const NodePath &p_np) const {
	FAIL_IF_V(!is_absolute(), NodePath());
	FAIL_IF_V(!p_np.is_absolute(), NodePath());

	const Vector<StringName> &from = _data->path, &to = p_np._data->path;
	int common = 0;
	while (common < from.size() && common < to.size() && from[common] == to[common]) {
		++common;
	}
	Vector<StringName> names;
	for (int i = common; i < from.size(); ++i) {
		names.push_back("..");
	}
	for (int i = common; i < to.size(); ++i) {
		names.push_back(to[i]);
	}
	if (names.empty()) {
		names.push_back(".");
	}
	return NodePath(names, p_np._data->subpath, false);
}

// Applied to "/root/A", the relative path "../B:x" gives "/root/B:x". Only the ".." at the front
// are resolved; later ones are copied as they stand. Steps beyond the top are ignored.
NodePath NodePath::hvk_abs_path_from(const NodePath &p_np) const {
	FAIL_IF_V(!is_absolute(), NodePath());
	FAIL_IF_V(p_np.is_absolute(), NodePath());

	const Vector<StringName> relative = p_np.get_names();
	int steps_up = 0;
	while (steps_up < relative.size() && relative[steps_up] == "..") {
		++steps_up;
	}
	Vector<StringName> names = _data->path;
	names.resize(MAX(names.size() - steps_up, 0));
	for (int i = steps_up; i < relative.size(); ++i) {
		names.push_back(relative[i]);
	}
	return NodePath(names, p_np.get_subnames(), true);
}

NodePath NodePath::simplified() const {
	NodePath path = *this;
	path.simplify();
	return path;
}

// "a/./b/../c" becomes "a/c": the dot is skipped, and ".." takes b away again. The result has at
// least one name if the path had any.
void NodePath::simplify() {
	const int count = get_name_count();
	Vector<StringName> kept;
	for (int i = 0; i < count; ++i) {
		const StringName &name = _data->path[i];
		// Keeps the last dot of a path such as "./.", which would otherwise lose all its names.
		const bool is_only_one_left = kept.empty() && i == count - 1;
		if (name == "." && !is_only_one_left) {
			continue;
		}
		// A ".." can only cancel a real name. At the front, or behind another "..", it stays, so
		// "../../a" is left unchanged.
		if (name == ".." && !kept.empty() && !(kept[kept.size() - 1] == "..")) {
			kept.resize(kept.size() - 1);
			// "a/.." has used up its names and stands for the starting point, hence ".".
			if (kept.empty() && i == count - 1) {
				kept.push_back(".");
			}
			continue;
		}
		kept.push_back(name);
	}
	// Every simplification drops a name.
	if (kept.size() != count) {
		_replace_names(kept);
	}
}

// "a/b" becomes "./a/b". Paths without names, or with a dot in front already, stay as they are.
void NodePath::prepend_dot() {
	if (get_name_count() > 0 && !(_data->path[0] == ".")) {
		Vector<StringName> names = _data->path;
		names.insert(0, ".");
		_replace_names(names);
	}
}

NodePath::operator String() const {
	if (!_data) {
		return String();
	}
	String text = (_data->absolute ? "/" : "") + join_names(_data->path, '/');
	for (const StringName &subname : _data->subpath) {
		text += ":" + subname;
	}
	return text;
}

// Equal paths have equal hashes, but the order of names doesn't count: "a/b" and "b/a" share one,
// and `operator==` tells them apart.
uint32_t NodePath::hash() const {
	if (!_data) {
		return 0;
	}
	if (!_data->hash_cached.load(std::memory_order_acquire)) {
		uint32_t value = _data->absolute;
		for (const StringName &name : _data->path) {
			value ^= name.hash();
		}
		for (const StringName &subname : _data->subpath) {
			value ^= subname.hash();
		}
		// The value goes first; whoever then sees the flag set also sees the value.
		_data->hash_cache.store(value, std::memory_order_relaxed);
		_data->hash_cached.store(true, std::memory_order_release);
	}
	return _data->hash_cache.load(std::memory_order_relaxed);
}

// Shared data settles it at once. If just one side has data they differ, so "/" is not equal to
// the empty path.
bool NodePath::operator==(const NodePath &p_path) const {
	if (_data == p_path._data) {
		return true;
	}
	return _data && p_path._data && _data->absolute == p_path._data->absolute && _data->path == p_path._data->path &&
			_data->subpath == p_path._data->subpath;
}
