"""TestDesktop's eyes on the accessibility bus. Reads requests from a pipe, and writes each answer into a file."""
import os
import sys

import pyatspi
from gi.repository import GLib


def text_of(node):
    interfaces = node.get_interfaces()
    if "Text" in interfaces:
        return node.queryText().getText(0, -1)
    return f"{node.queryValue().currentValue:g}" if "Value" in interfaces else ""


def describe(node, path):
    """The records of what is showing, from this node down."""
    try:
        node.clear_cache()
        states = [pyatspi.stateToString(state) for state in node.getState().getStates()]
        if len(path) > 1 and "showing" not in states:
            return
        if (role := node.getRoleName()) not in ("application", "filler"):
            frame = node.queryComponent().getExtents(pyatspi.DESKTOP_COORDS)
            yield "\x1f".join([role, node.name, node.description, text_of(node), ",".join(states),
                               f"{frame.x} {frame.y} {frame.width} {frame.height}", "/".join(map(str, path))])
        for index in range(node.childCount):
            yield from describe(node.getChildAtIndex(index), path + [index])
    except (GLib.Error, AttributeError, NotImplementedError):
        pass  # it has gone meanwhile


def answer(request, path="", text=""):
    node = pyatspi.Registry.getDesktop(0)
    node.clear_cache()
    if request == "list":
        return "\x1e".join(record for index in range(node.childCount)
                           for record in describe(node.getChildAtIndex(index), [index]))
    for index in path.split("/"):
        node = node.getChildAtIndex(int(index))
    done = node.queryAction().doAction(0) if request == "press" else node.queryEditableText().setTextContents(text)
    return "done" if done else "refused"


os.mkfifo(sys.argv[1])
requests = open(os.open(sys.argv[1], os.O_RDWR), encoding="utf-8")
pyatspi.Registry.getDesktop(0).childCount  # starts the accessibility bus before any program looks for it
print("listening", flush=True)
for line in requests:
    target, *words = line.rstrip("\n").split("\t")
    while GLib.MainContext.default().iteration(False):
        pass
    try:
        result = answer(*words)
    except (GLib.Error, AttributeError, NotImplementedError) as error:
        result = "" if words[0] == "list" else repr(error)
    with open(target + ".new", "w", encoding="utf-8") as file:
        file.write(result)
    os.rename(target + ".new", target)
