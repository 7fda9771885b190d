"""Another program to drag from: drag_source.py files PATH… | text TEXT. Prints what happens to the drag."""
import os
import sys

os.environ["NO_AT_BRIDGE"] = "1"
import gi

gi.require_version("Gtk", "3.0")
gi.require_version("Gdk", "3.0")
from gi.repository import Gdk, GLib, Gtk

kind, *items = sys.argv[1:]


def say(word):
    print(word, flush=True)
    return True


def give(widget, context, data, info, time):
    if kind == "files":
        data.set_uris([GLib.filename_to_uri(path) for path in items])
    else:
        data.set_text(items[0], -1)
    say("read")
    GLib.timeout_add(20, watch, context, GLib.get_monotonic_time())


def watch(context, since):
    """A refusal looks like no answer, so it is taken for one after a while."""
    if context.get_selected_action():
        return not say("wanted")
    return GLib.get_monotonic_time() - since < 3_000_000 or not say("unwanted")


style = Gtk.CssProvider()
style.load_from_data(b"window { background: #FE01FD; }")
Gtk.StyleContext.add_provider_for_screen(Gdk.Screen.get_default(), style, Gtk.STYLE_PROVIDER_PRIORITY_USER)
window = Gtk.Window(decorated=False, accept_focus=False, default_width=60, default_height=60)
window.set_keep_above(True)
window.move(0, Gdk.Display.get_default().get_monitor(0).get_geometry().height - 60)
window.drag_source_set(Gdk.ModifierType.BUTTON1_MASK, [], Gdk.DragAction.COPY | Gdk.DragAction.MOVE)
window.drag_source_add_uri_targets() if kind == "files" else window.drag_source_add_text_targets()
window.connect("drag-begin", lambda *_: say("began"))
window.connect("drag-data-get", give)
window.connect("drag-data-delete", lambda *_: say("deleted"))
window.connect("drag-failed", lambda *_: say("failed"))
window.connect("drag-end", lambda *_: say("ended"))
window.show()
Gtk.main()
