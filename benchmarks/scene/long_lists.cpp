/*
 * Compares what a frame costs in a list of 100,000 entries with the same in a list of 500, for
 * trees, rich text logs and item lists. Lists first times the filling, then keeps one list of each
 * size and runs each piece of work on both. add_list() picks the right fill() by the type of the
 * list. The message queue is flushed after each piece of work, so that updates put off until then
 * count.
 */
#include "benchmarks/benchmark.h"
#include "benchmarks/scene/headless_scene.h"
#include "core/input/input_codes.h"
#include "core/input/input_event.h"
#include "scene/gui/lists/item_list.h"
#include "scene/gui/text/rich_text_label.h"
#include "scene/gui/tree/tree.h"

namespace {

constexpr int MANY = 100000;
constexpr int FEW = 500;

void fill(Tree *p_list, int p_count) {
	TreeItem *root = p_list->create_item();
	TreeItem *folder = nullptr;
	for (int i = 0; i < p_count; ++i) {
		// Each hundredth item is a folder below the root, and the 99 after it go inside: 500 items
		// make 5 folders, 100,000 make 1000.
		if (i % 100 == 0) {
			folder = p_list->create_item(root);
		}
		TreeItem *item = i % 100 == 0 ? folder : p_list->create_item(folder);
		item->set_text(0, "item " + itos(i));
	}
}

void fill(ItemList *p_list, int p_count) {
	for (int i = 0; i < p_count; ++i) {
		p_list->add_item("item " + itos(i));
	}
}

void fill(RichTextLabel *p_list, int p_count) {
	p_list->set_scroll_follow(true);
	for (int i = 0; i < p_count; ++i) {
		p_list->append_bbcode("[color=red]12:00:00[/color] a [b]thing[/b] with number " + itos(i) + "\n");
	}
}

template <typename T>
T *add_list(SceneTree *p_tree, int p_count) {
	T *list = memnew(T);
	list->set_size(Size2(400, 600));
	p_tree->get_root()->add_child(list);
	fill(list, p_count);
	MessageQueue::get_singleton()->flush();
	return list;
}

// Finds the first scroll bar among the direct children; scroll() relies on there being one.
VScrollBar *get_bar(Control *p_list) {
	for (int i = 0; i < p_list->get_child_count(); ++i) {
		if (VScrollBar *bar = Object::cast_to<VScrollBar>(p_list->get_child(i))) {
			return bar;
		}
	}
	return nullptr;
}

void point_at(Control *p_list) {
	// Shared by all lists: the pointer goes to y = 200, then 100, and so on, so each call points
	// at another place than the call before.
	static float y = 100;
	y = 300 - y;
	const Ref<InputEventMouseMotion> motion(memnew(InputEventMouseMotion));
	motion->set_position(Point2(50, y));
	p_list->call("_gui_input", motion);
}

void scroll(Control *p_list) {
	VScrollBar *bar = get_bar(p_list);
	// Moves down by 30 and returns to 10 from 5000 on, so that the long list, too, is scrolled
	// only near its beginning.
	bar->set_value(bar->get_value() < 5000 ? bar->get_value() + 30 : 10);
}

// What one frame costs with many entries, against the same with few.
template <typename T>
class Lists {
	SceneTree *tree;
	T *many;
	T *few;
	const String name;

public:
	Lists(SceneTree *p_tree, const char *p_name) : tree(p_tree), name(p_name) {
		// One long list against 100,000 / 500 = 200 short ones, so both sides add the same number
		// of entries.
		compare((name + ": fill").utf8().get_data(), 2, [&] { memdelete(add_list<T>(tree, MANY)); },
				[&] {
					for (int i = 0; i < MANY / FEW; ++i) {
						memdelete(add_list<T>(tree, FEW));
					}
				});
		many = add_list<T>(tree, MANY);
		few = add_list<T>(tree, FEW);
		measure("scroll", 2, scroll);
		measure("point at an entry", 2, point_at);
	}
	~Lists() {
		memdelete(many);
		memdelete(few);
	}

	template <typename Work>
	void measure(const char *p_what, double p_limit, Work p_work) {
		const auto work_on = [&](T *p_list) {
			// Copies the pointer and the work, because the returned function outlives this call
			// and its parameter.
			return [=] {
				p_work(p_list);
				MessageQueue::get_singleton()->flush();
			};
		};
		compare((name + ": " + p_what).utf8().get_data(), p_limit, work_on(many), work_on(few));
	}
};

} // namespace

BENCHMARK(long_lists) {
	in_headless_scene([](SceneTree *p_tree) {
		{
			Lists<Tree> lists(p_tree, "tree");
			lists.measure("add an item at the end and remove it", 2, [](Tree *p_list) {
				TreeItem *item = p_list->create_item(p_list->get_root());
				item->set_text(0, "new");
				// Lets the tree deal with the new item before it goes; otherwise adding and
				// removing could fall into a single update.
				MessageQueue::get_singleton()->flush();
				memdelete(item);
				p_list->update();
			});
			lists.measure("fold the first folder", 0, [](Tree *p_list) {
				TreeItem *folder = p_list->get_root()->get_children();
				// Folds and unfolds in turn, so that each run changes something.
				folder->set_collapsed(!folder->is_collapsed());
			});
			lists.measure("select the next item", 0, [](Tree *p_list) {
				TreeItem *item = p_list->get_selected();
				// Starts at the root and goes on by one visible item in each run; true lets it
				// begin again after the last.
				item = item ? item->get_next_visible(true) : p_list->get_root();
				item->select(0);
				p_list->ensure_cursor_is_visible();
			});
		}
		{
			Lists<RichTextLabel> lists(p_tree, "log");
			// The log grows by a line in each run here, while the next measurement keeps its
			// length.
			lists.measure("append a line", 2, [](RichTextLabel *p_list) { fill(p_list, 1); });
			lists.measure("append a line and remove the first", 0, [](RichTextLabel *p_list) {
				fill(p_list, 1);
				p_list->remove_line(0);
			});
			lists.measure("change the width", 0,
					[](RichTextLabel *p_list) { p_list->set_size(Size2(p_list->get_size().x == 400 ? 390 : 400, 600)); });
		}
		{
			Lists<ItemList> lists(p_tree, "item list");
			// Items 7 and 8 take turns, so that each run changes the selection.
			lists.measure("select an item", 0, [](ItemList *p_list) { p_list->select(p_list->is_selected(7) ? 8 : 7); });
			lists.measure("add an item and remove it", 2, [](ItemList *p_list) {
				p_list->add_item("new");
				MessageQueue::get_singleton()->flush();
				p_list->remove_item(p_list->get_item_count() - 1);
			});
		}
	});
}
