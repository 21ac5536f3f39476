// The road between scripts and engine methods: what a frame of 10,000 calls costs a script, beside the same calls from C++.
#include "benchmarks/benchmark.h"
#include "benchmarks/scene/headless_scene.h"
#include "core/object/class_db.h"
#include "core/script/script_language.h"
#include "modules/zbscript/register_types.h"
#include "scene/2d/node_2d.h"

// `move` goes through the method, `assign` through the property, and `read` calls a getter and
// drops its result.
static constexpr const char *TEXT = R"(
var nodes = []
func move(x):
	for node in nodes:
		node.set_position(Vector2(x, 1))
func assign(x):
	for node in nodes:
		node.position = Vector2(x, 1)
func read(_x):
	for node in nodes:
		node.get_z_index()
)";

BENCHMARK(script_calls) {
	in_headless_scene([](SceneTree *) {
		register_zbscript_types();
		ScriptServer::init_languages();
		{
			// The block lets go of the script, the object and the array before the language is
			// shut down below.
			const Ref<Script> script(Object::cast_to<Script>(ClassDB::instance("QNRScript")));
			script->set_source_code(TEXT);
			// Compiles the source, so it comes before the object gets the script.
			script->reload();
			Ref<Reference> object;
			object.instance();
			object->set_script(script);
			std::vector<Node2D *> nodes;
			Array array;
			for (int i = 0; i < 10000; ++i) {
				nodes.push_back(memnew(Node2D));
				array.push_back(nodes.back());
			}
			// Fills the script's own variable, which exists only once the script is set.
			object->set("nodes", array);

			float x = 0;
			const auto move = [&] {
				// The scripts' side raises the same `x`, so each call brings a new position
				// whichever side ran last.
				++x;
				for (Node2D *node : nodes) {
					node->set_position(Vector2(x, 1));
				}
			};
			compare(
					"10,000 calls of set_position", 0, [&] { object->call("move", ++x); }, move);
			compare(
					"10,000 assignments to position", 0, [&] { object->call("assign", ++x); }, move);
			compare(
					"10,000 calls of get_z_index", 0, [&] { object->call("read", x); },
					[&] {
						for (const Node2D *node : nodes) {
							keep(node->get_z_index());
						}
					});
			for (Node2D *node : nodes) {
				// The nodes never entered a tree, so nothing else frees them.
				memdelete(node);
			}
		}
		ScriptServer::finish_languages();
		unregister_zbscript_types();
	});
}
