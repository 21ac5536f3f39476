/*
 * Times labels whose texts change in each frame against drawing such texts directly with the font.
 * One case gives 1000 labels a new text each, the other lets a single label grow by a line at a
 * time. The message queue is flushed after the changes, so that work a label puts off is counted,
 * too.
 */
#include "benchmarks/benchmark.h"
#include "benchmarks/scene/headless_scene.h"
#include "scene/gui/controls/label.h"
#include "scene/gui/default_theme/default_theme.h"

namespace {

constexpr int LABEL_COUNT = 1000;

// What a score board does in each frame, against drawing the same texts.
void measure_new_texts(SceneTree *p_tree) {
	Node *board = memnew(Node);
	p_tree->get_root()->add_child(board);
	std::vector<Label *> labels;
	for (int i = 0; i < LABEL_COUNT; ++i) {
		labels.push_back(memnew(Label));
		board->add_child(labels.back());
	}
	const Ref<Font> font = labels[0]->get_font("font");
	int points = 0;
	const auto set_texts = [&] {
		// The new number makes each text differ from the last, as a label may ignore a text that
		// it already has.
		++points;
		for (int i = 0; i < LABEL_COUNT; ++i) {
			labels[i]->set_text("Player " + itos(i) + ": " + itos(points));
		}
		MessageQueue::get_singleton()->flush();
	};
	const auto draw = [&] {
		++points;
		for (int i = 0; i < LABEL_COUNT; ++i) {
			const RID item = labels[i]->get_canvas_item();
			VisualServer::get_singleton()->canvas_item_clear(item);
			font->draw(item, Point2(), "Player " + itos(i) + ": " + itos(points));
		}
	};
	compare("1000 labels: a new text in each frame", 0, set_texts, draw);
	memdelete(board);
}

// A text that grows by a line in each frame, 1000 times, against drawing the last one 500 times.
void measure_growing_text(SceneTree *p_tree) {
	Label *label = memnew(Label);
	p_tree->get_root()->add_child(label);
	const Ref<Font> font = label->get_font("font");
	const auto grow = [&] {
		label->set_text("");
		for (int i = 0; i < 1000; ++i) {
			label->set_text(label->get_text() + "a line of the log\n");
			MessageQueue::get_singleton()->flush();
		}
	};
	const auto draw = [&] {
		// Growing shows 1 + 2 + ... + 1000 = 500,500 lines in total, about as many as 500 times
		// the full 1000. The text comes from the label, so this relies on grow() having run.
		for (int i = 0; i < 500; ++i) {
			VisualServer::get_singleton()->canvas_item_clear(label->get_canvas_item());
			font->draw(label->get_canvas_item(), Point2(), label->get_text());
		}
	};
	compare("a text grows line by line", 0, grow, draw);
	memdelete(label);
}

} // namespace

BENCHMARK(labels) {
	in_headless_scene([](SceneTree *p_tree) {
		build_default_theme(false, Ref<Font>());
		measure_new_texts(p_tree);
		measure_growing_text(p_tree);
		// Comes after both measurements have deleted their labels, which use the theme's font.
		release_default_theme();
	});
}
