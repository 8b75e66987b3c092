#!/usr/bin/python3
"""Runs check-includes on small trees, each with one include, and compares its verdict."""

import subprocess
import tempfile
import unittest
from pathlib import Path

TOOL = Path(__file__).with_name("check-includes")

ROOMS = """# A comment
base
core
host/store
host/view host/terminal
host/serve
client
design/shown
design/views
app/thread/views
app
tests
"""

# The file, what it includes, and the reason to refuse it, if there is one.
CASES = [
    ("core/Envelope.cpp", '"base/Text.h"', None),
    ("host/serve/Loop.cpp", '"host/view/View.h"', None),
    ("app/Main.cpp", '"client/Client.h"', None),
    ("tests/Whole.test.cpp", '"host/serve/Server.h"', None),
    ("host/store/Store.cpp", '"Schema.h"', None),
    ("host/store/Store.cpp", "<vector>", None),
    ("base/Text.cpp", '"core/Envelope.h"', "base stands below core"),
    ("host/store/Store.test.cpp", '"host/serve/Server.h"', "host/store stands below host/serve"),
    ("host/view/List.cpp", '"host/terminal/Terminal.h"', "stand side by side"),
    ("host/view/List.cpp", '"../terminal/Terminal.h"', "stand side by side"),
    ("host/view/List.cpp", "<host/serve/Server.h>", "host/view stands below host/serve"),
    ("client/Client.cpp", '"host/store/Schema.h"', "client is no part of the host"),
    ("core/Envelope.cpp", '"tools/Helper.h"', "tools/Helper.h stands in no room"),
    ("host/Loose.cpp", "<vector>", "host/Loose.cpp: stands in no room"),
    ("design/shown/Views.cpp", "<QtQml/QQmlEngine>", None),
    ("client/Client.cpp", "<QtCore/QObject>", "client knows no Qt"),
]

# A line of QML, and the reason to refuse it.
VIEWS = [
    ("app/thread/views/Page.qml", "import Korvo.Design", None),
    ("app/thread/views/Page.qml", "import Korvo.Models", None),
    ("design/views/Press.qml", "import Korvo.App.Thread", "design/views stands below app/thread/views"),
    ("design/views/Press.qml", "    Shortcut { sequence: 'Ctrl+K' }", "offer a command"),
    ("design/views/Press.qml", "loops: Animation.Infinite", "use Beat"),
    ("design/views/Press.qml", "RotationAnimator on rotation {}", "use Beat"),
    ("design/views/Press.qml", "// There is no Animation.Infinite.", None),
]

HEADERS = [
    "base/Text.h",
    "core/Envelope.h",
    "host/store/Schema.h",
    "host/view/View.h",
    "host/terminal/Terminal.h",
    "host/serve/Server.h",
    "client/Client.h",
    "tools/Helper.h",
]


class CheckIncludes(unittest.TestCase):
    def test_each_include(self):
        for file, include, reason in CASES:
            with self.subTest(file=file, include=include), tempfile.TemporaryDirectory() as folder:
                self.write(folder, "cmake/rooms.txt", ROOMS)
                for header in HEADERS:
                    self.write(folder, header, "")
                self.write(folder, file, f"#include {include}\n")

                self.expect(folder, reason)

    def test_each_line_of_a_view(self):
        for file, line, reason in VIEWS:
            with self.subTest(line=line), tempfile.TemporaryDirectory() as folder:
                self.write(folder, "cmake/rooms.txt", ROOMS)
                self.write(folder, file, line + "\n")
                self.expect(folder, reason)

    def expect(self, folder, reason):
        result = subprocess.run([TOOL, folder], capture_output=True, text=True)
        self.assertEqual(result.returncode, 1 if reason else 0, result.stderr)
        self.assertIn(reason or "", result.stderr)

    @staticmethod
    def write(folder, name, text):
        path = Path(folder, name)
        path.parent.mkdir(parents=True, exist_ok=True)
        path.write_text(text)


if __name__ == "__main__":
    unittest.main()
