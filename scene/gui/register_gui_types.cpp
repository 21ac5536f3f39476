/*
 * Makes the GUI's node and helper classes known to ClassDB, which is what lets Godot's scripts and
 * scene files find them by name. Everything happens in one function that runs straight through,
 * without conditions. Besides the registrations it hands one function of the GUI to the input
 * code. ShortCut and the StyleBox classes are not in this list.
 */
#include "core/input/input_default.h"
#include "core/object/class_db.h"
#include "scene/gui/buttons/button.h"
#include "scene/gui/buttons/check_box.h"
#include "scene/gui/buttons/link_button.h"
#include "scene/gui/buttons/menu_button.h"
#include "scene/gui/buttons/option_button.h"
#include "scene/gui/buttons/texture_button.h"
#include "scene/gui/containers/box_container.h"
#include "scene/gui/containers/grid_container.h"
#include "scene/gui/containers/margin_container.h"
#include "scene/gui/containers/scroll_container.h"
#include "scene/gui/containers/split_container.h"
#include "scene/gui/containers/tab_container.h"
#include "scene/gui/containers/tabs.h"
#include "scene/gui/containers/viewport_container.h"
#include "scene/gui/controls/base_button.h"
#include "scene/gui/controls/container.h"
#include "scene/gui/controls/control.h"
#include "scene/gui/controls/hvk_background.h"
#include "scene/gui/controls/label.h"
#include "scene/gui/controls/nine_patch_rect.h"
#include "scene/gui/controls/panel.h"
#include "scene/gui/controls/progress_bar.h"
#include "scene/gui/controls/range.h"
#include "scene/gui/controls/scroll_bar.h"
#include "scene/gui/controls/separator.h"
#include "scene/gui/controls/slider.h"
#include "scene/gui/controls/texture_progress.h"
#include "scene/gui/controls/texture_rect.h"
#include "scene/gui/graph/graph_edit.h"
#include "scene/gui/graph/graph_node.h"
#include "scene/gui/lists/item_list.h"
#include "scene/gui/pickers/color_picker.h"
#include "scene/gui/pickers/color_picker_button.h"
#include "scene/gui/popups/accept_dialog.h"
#include "scene/gui/popups/file_dialog.h"
#include "scene/gui/popups/popup.h"
#include "scene/gui/popups/popup_menu.h"
#include "scene/gui/popups/window_dialog.h"
#include "scene/gui/text/line_edit.h"
#include "scene/gui/text/rich_text_effect.h"
#include "scene/gui/text/rich_text_label.h"
#include "scene/gui/text/spin_box.h"
#include "scene/gui/text/text_edit.h"
#include "scene/gui/tree/tree.h"
#include "scene/gui/tree/tree_item.h"
#include "scene/register_types.h"
#include "scene/video/video_player.h"

void register_gui_types() {
	ClassDB::register_class<ButtonGroup>();
	// A class registered as virtual is known by name, with its methods and properties, but cannot
	// be created by that name. Only classes derived from it, such as Button, can. The list is not
	// sorted with bases first: Control, the base of BaseButton, comes after it.
	ClassDB::register_virtual_class<BaseButton>();
	ClassDB::register_class<Control>();
	ClassDB::register_class<Button>();
	ClassDB::register_class<Label>();
	// The common part of the two scroll bars below. Sliders, separators and split containers
	// follow the same pattern: a virtual base, then a horizontal and a vertical class.
	ClassDB::register_virtual_class<ScrollBar>();
	ClassDB::register_class<HScrollBar>();
	ClassDB::register_class<VScrollBar>();
	ClassDB::register_class<ProgressBar>();
	ClassDB::register_virtual_class<Slider>();
	ClassDB::register_class<HSlider>();
	ClassDB::register_class<VSlider>();
	ClassDB::register_class<Popup>();
	ClassDB::register_class<PopupPanel>();
	ClassDB::register_class<MenuButton>();
	ClassDB::register_class<CheckBox>();
	ClassDB::register_class<CheckButton>();
	ClassDB::register_class<ToolButton>();
	ClassDB::register_class<LinkButton>();
	ClassDB::register_class<Panel>();
	ClassDB::register_virtual_class<Range>();
	ClassDB::register_class<TextureRect>();
	ClassDB::register_class<ColorRect>();
	ClassDB::register_class<NinePatchRect>();
	ClassDB::register_class<ReferenceRect>();
	ClassDB::register_class<AspectRatioContainer>();
	ClassDB::register_class<TabContainer>();
	ClassDB::register_class<Tabs>();
	ClassDB::register_virtual_class<Separator>();
	ClassDB::register_class<HSeparator>();
	ClassDB::register_class<VSeparator>();
	ClassDB::register_class<TextureButton>();
	ClassDB::register_class<Container>();
	// Virtual as well, so a scene has to choose HBoxContainer or VBoxContainer.
	ClassDB::register_virtual_class<BoxContainer>();
	ClassDB::register_class<HBoxContainer>();
	ClassDB::register_class<VBoxContainer>();
	ClassDB::register_class<GridContainer>();
	ClassDB::register_class<CenterContainer>();
	ClassDB::register_class<ScrollContainer>();
	ClassDB::register_class<PanelContainer>();
	ClassDB::register_class<TextureProgress>();
	ClassDB::register_class<ItemList>();
	ClassDB::register_class<LineEdit>();
	ClassDB::register_class<VideoPlayer>();
	ClassDB::register_class<HVKBackground>();
	// Not a registration: it stores a function pointer in InputDefault, through which the input
	// code can ask about the background's focus without including a GUI header. Keep this line
	// when the list is sorted or regenerated. The signature of the function must go on matching
	// the type of the pointer.
	InputDefault::is_background_focused = &HVKBackground::is_background_focus;
	ClassDB::register_class<FileDialog>();
	ClassDB::register_class<PopupMenu>();
	ClassDB::register_class<Tree>();
	ClassDB::register_class<TextEdit>();
	// Virtual because an item belongs to a Tree and is made by it, through create_item, not on its
	// own.
	ClassDB::register_virtual_class<TreeItem>();
	ClassDB::register_class<OptionButton>();
	ClassDB::register_class<SpinBox>();
	ClassDB::register_class<ColorPicker>();
	ClassDB::register_class<ColorPickerButton>();
	ClassDB::register_class<RichTextLabel>();
	ClassDB::register_class<RichTextEffect>();
	ClassDB::register_class<CharFXTransform>();
	// Shares its header with WindowDialog but derives straight from Popup, so it has neither title
	// bar nor close button.
	ClassDB::register_class<PopupDialog>();
	ClassDB::register_class<WindowDialog>();
	ClassDB::register_class<AcceptDialog>();
	ClassDB::register_class<ConfirmationDialog>();
	ClassDB::register_class<MarginContainer>();
	ClassDB::register_class<ViewportContainer>();
	ClassDB::register_virtual_class<SplitContainer>();
	ClassDB::register_class<HSplitContainer>();
	ClassDB::register_class<VSplitContainer>();
	ClassDB::register_class<GraphNode>();
	ClassDB::register_class<GraphEdit>();
}
