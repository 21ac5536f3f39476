/*
 * Checks how far the cost of an edit or a scroll depends on the length of the text, by doing the
 * same to an editor of 100,000 lines and to one of 500. Both sit in the same tree, and each action
 * ends with a flush of the message queue so that the work it put off is timed with it. All of it
 * runs once without wrapping and once with it.
 */
#include "benchmarks/benchmark.h"
#include "benchmarks/scene/headless_scene.h"
#include "scene/gui/text/text_edit.h"

namespace {

TextEdit *add_editor(SceneTree *p_tree, int p_lines, bool p_wraps) {
	TextEdit *editor = memnew(TextEdit);
	p_tree->get_root()->add_child(editor);
	editor->set_size(Size2(800, 600));
	editor->set_wrap_enabled(p_wraps);
	editor->set_hiding_enabled(p_wraps);
	editor->set_syntax_coloring(true);
	editor->draw_minimap(true);
	editor->add_color_region("\"", "\"", Color(1, 1, 0));
	editor->set_text(String("\tvar name = \"value\" + other.member * 12.5\n").repeat(p_lines));
	// Edits happen in the middle, with as many lines after the cursor as before it.
	editor->cursor_set_line(p_lines / 2);
	MessageQueue::get_singleton()->flush();
	return editor;
}

// A text of 100,000 lines against one of 500, each with the drawing that follows.
void measure_editors(SceneTree *p_tree, bool p_wraps) {
	TextEdit *large = add_editor(p_tree, 100000, p_wraps);
	TextEdit *small = add_editor(p_tree, 500, p_wraps);
	const auto measure = [&](const char *p_name, double p_limit, auto p_work) {
		const auto work_on = [&](TextEdit *p_editor) {
			// Captures by value, since the closure outlives the call that made it and a reference
			// to `p_editor` would dangle.
			return [=] {
				p_work(p_editor);
				MessageQueue::get_singleton()->flush();
			};
		};
		compare(p_name, p_limit, work_on(large), work_on(small));
	};
	measure(p_wraps ? "type a letter and undo it, wrapped" : "type a letter and undo it", 2, [](TextEdit *p_editor) {
		p_editor->insert_text_at_cursor("a");
		// Flushed between the two, so the letter is dealt with before undo takes it out again. The
		// text is the same after each run.
		MessageQueue::get_singleton()->flush();
		p_editor->undo();
	});
	measure(p_wraps ? "break a line, wrapped" : "break a line", 2, [](TextEdit *p_editor) { p_editor->insert_text_at_cursor("\n"); });
	measure(p_wraps ? "scroll, wrapped" : "scroll", 2, [](TextEdit *p_editor) {
		const double place = p_editor->get_v_scroll();
		// Goes from 10 in steps of 3 up to 100 and then back to 10, so both editors pass over the
		// same lines however long they are.
		p_editor->set_v_scroll(place < 100 ? place + 3 : 10);
	});
	memdelete(large);
	memdelete(small);
}

} // namespace

BENCHMARK(text_editor) {
	in_headless_scene([](SceneTree *p_tree) {
		measure_editors(p_tree, false);
		measure_editors(p_tree, true);
	});
}
