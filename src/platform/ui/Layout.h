// Layout files: windows, views and menus as XML, in Resources/layouts/NAME.xml.
//
//   <layout>
//     <menubar name="MenuBar">
//       <menu id="129" title="@file">                  menus nest; in the bar "_" marks the letter for Alt
//         <item title="@add" command="Add!" key="Ctrl+O" disabled="yes" checked="yes"/>
//         <separator/>
//       </menu>
//     </menubar>
//     <window name="Info" title="@info" size="420,544">
//       <text frame="24,20,84,30" title="@name" align="right" color="second"/>
//       <edit id="TITL" frame="120,20,276,30" anchors="left right"/>
//       <view class="com.ostrev.hif.T6Button" id="AddB" frame="24,60,120,32" title="add" command="Add!">
//         <property tag="CLIC" value="2"/>
//         <text id="AddB:1" frame="32,0,80,32" title="@4000/12"/>
//       </view>
//     </window>
//   </layout>
//
// Views stand in reading order, which is also the order of Tab; a later one lies in front of an earlier one.
// A text (title, label, help, placeholder, link) that begins with "@" is looked up: "@4000/12" in the table
// Localizable, "@word" in the table named like the layout. An unknown element or attribute, a value that
// doesn't parse and a missing text are faults.
//
// window    name, title, size="w,h" (of the content), min-size, max-size, resizable="yes", closable="no",
//           class="document|floating|sheet", modal="application|window", appearance="paper|dark",
//           background, title-strip="40", menubar="yes" (shows it in the strip), focus="TITL"
//
// Every view:
//   id="Sign" or "Sign:1", frame="x,y,w,h", title, command, value, min, max, hidden="yes", disabled="yes",
//   anchors="left right center-x top bottom center-y" or "all", click-through="yes",
//   background="#RRGGBB[AA]" or a color's name, radius (of the background and the focus ring),
//   font="13" or "14 semibold" (medium, semibold, bold), color, align="left|center|right",
//   help (tooltip), label (the name for screen readers; a field, popup or progress bar without one takes the
//   text just before it), role="none|group|button|checkbox|text|image|list|slider|progress",
//   and any number of <property tag="ABCD" value="…"/> and of subviews.
//   Colors by name: ground, field, line, text, second, disabled, link.
//
// group     a plain view; with a background and a height of 1, a line
// view      class: a registered one. Its attributes are set before it initialises; its subviews follow.
// button    default="yes", cancel="yes"
// checkbox
// popup     holds <item> and <separator>; value is the item shown
// text      wrap="yes", truncate="end|middle|none", link (words of the title) with address
// edit      password="yes", readonly="yes", placeholder
// textarea  readonly="yes", placeholder
// progress  indeterminate="yes"
// busy
// image     file (below Resources), keep-aspect="yes"
#pragma once

#include "platform/ui/Menu.h"
#include "platform/ui/Window.h"

#include <stdexcept>

namespace platform {

/// What is wrong with a layout, and where.
struct LayoutError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

/// A parsed file; cheap to copy. Every call may throw a LayoutError.
class Layout {
public:
    /// Of the application folder unless another bundle is named.
    static Layout Open(const std::string& name, const std::string& bundle = {});
    /// The name and the bundle say where its texts and pictures are.
    static Layout Parse(std::string_view xml, const std::string& name = {}, const std::string& bundle = {});

    std::vector<std::string> GetWindowNames() const;
    Ref<Window> CreateWindow(const std::string& name) const;
    /// Gives the view the frame and the views of that window's content. Answers the window's title.
    std::string FillView(const std::string& windowName, View& view) const;
    /// Replaces the menus of the menu bar.
    void InstallMenuBar(const std::string& name) const;

private:
    struct File;
    std::shared_ptr<const File> file_;
};

}  // namespace platform
