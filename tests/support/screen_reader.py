"""TestDesktop's eyes on the accessibility bus. Reads requests from a pipe, and writes each answer into a file."""
import os
import sys

import gi

gi.require_version("Atspi", "2.0")
from gi.repository import Atspi, Gio, GLib

ROOT = ("org.a11y.atspi.Registry", "/org/a11y/atspi/accessible/root")
STATES = [Atspi.StateType(number).value_nick for number in range(Atspi.StateType.LAST_DEFINED)]


def call(method, types="", *arguments):
    interface, member = method.split(".")
    return "org.a11y.atspi." + interface, member, GLib.Variant(f"({types})", arguments)


def read(value):
    interface, name = value.split(".")
    return "org.freedesktop.DBus.Properties", "Get", GLib.Variant("(ss)", ("org.a11y.atspi." + interface, name))


NATURE = [call("Accessible.GetRole"), read("Accessible.Name"), call("Accessible.GetState"),
          call("Accessible.GetChildren")]
DETAILS = [call("Component.GetExtents", "u", Atspi.CoordType.SCREEN), read("Accessible.Description"),
           call("Text.GetText", "ii", 0, -1), read("Value.CurrentValue")]


def ask(nodes, questions):
    """For each node its answers, None to what it doesn't know or when it has gone. All is asked at once: one after the
    other, each answer would have to wait until four processes had their turn."""
    answers = [[None] * len(questions) for _ in nodes]
    waiting = len(nodes) * len(questions)

    def take(connection, result, place):
        nonlocal waiting
        waiting -= 1
        try:
            answers[place[0]][place[1]], = connection.call_finish(result).unpack()
        except GLib.Error:
            pass

    for row, (program, path) in enumerate(nodes):
        for column, question in enumerate(questions):
            bus.call(program, path, *question, None, Gio.DBusCallFlags.NONE, -1, None, take, (row, column))
    while waiting:
        GLib.MainContext.default().iteration(True)
    return answers


def find_showing(wanted_role, wanted_name):
    """The records of what is showing, in reading order. An empty role or name matches any."""
    found, active = {}, set()
    level = {(): ROOT}  # by their places in the tree
    while level:
        below = {}
        for place, (role, name, state, children) in zip(level, ask(level.values(), NATURE)):
            role = Atspi.role_get_name(role or Atspi.Role.INVALID)  # programs have names of their own for some
            role = "push button" if role == "button" else role  # its newer name
            states = [word for bit, word in enumerate(STATES) if state and state[bit // 32] >> bit % 32 & 1]
            if len(place) > 1 and "showing" not in states:
                continue
            if "active" in states or place[:-1] in active:
                active.add(place)
            below.update({(*place, index): child for index, child in enumerate(children or ())})
            if role in ("invalid", "desktop frame", "application", "filler"):
                continue
            if wanted_role in ("", role) and wanted_name in ("", name):
                found[place] = level[place], role, name, ",".join({*states, *["active"] * (place in active)})
        level = below
    places = sorted(found)
    for place, (frame, description, text, value) in zip(places, ask([found[place][0] for place in places], DETAILS)):
        if frame:  # else it has gone
            node, role, name, states = found[place]
            path = "/".join(map(str, place))
            nodes[path] = node
            if text is None:
                text = "" if value is None else f"{value:g}"
            yield "\x1f".join([role, name, description, text, states, "{} {} {} {}".format(*frame), path])


def answer(request, *words):
    if request == "find":
        return "\x1e".join(find_showing(*words))
    path, *text = words
    action = call("EditableText.SetTextContents", "s", *text) if text else call("Action.DoAction", "i", 0)
    return "done" if ask([nodes[path]], [action])[0][0] else "refused"


nodes = {}  # that were found, by their paths
session = Gio.bus_get_sync(Gio.BusType.SESSION)
address, = session.call_sync("org.a11y.Bus", "/org/a11y/bus", "org.a11y.Bus", "GetAddress", None, None,
                             Gio.DBusCallFlags.NONE, -1)
bus = Gio.DBusConnection.new_for_address_sync(
    address, Gio.DBusConnectionFlags.AUTHENTICATION_CLIENT | Gio.DBusConnectionFlags.MESSAGE_BUS_CONNECTION)
os.mkfifo(sys.argv[1])
requests = open(os.open(sys.argv[1], os.O_RDWR), encoding="utf-8")
answer("find", "", "")  # starts the accessibility bus before any program looks for it
print("listening", flush=True)
for line in requests:
    target, *words = line.rstrip("\n").replace("\x1e", "\n").split("\t")
    with open(target + ".new", "w", encoding="utf-8") as file:
        file.write(answer(*words))
    os.rename(target + ".new", target)
