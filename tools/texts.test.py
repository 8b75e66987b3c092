#!/usr/bin/python3
"""Runs `texts check` on small trees and compares what it refuses."""

import subprocess
import tempfile
import unittest
from pathlib import Path

TOOL = Path(__file__).with_name("texts")

# What the first topic and a view hold, and the refusal, if there is one. The other topic has `cancel`.
CASES = [
    ("save g.00000000000000000001\nSave %lld\n[one] Save it\n# A button.", "Texts.save(1)", None),
    ("save g.00000000000000000001\nSave", "", "localization/texts/a.txt:1: nobody shows save"),
    ("save g.00000000000000000001\nSave", "Texts.save; Texts.safe", "app/views/Main.qml:2: there is no text named safe"),
    ("cancel g.00000000000000000001\nStop", "", "localization/texts/b.txt:2: cancel is at localization/texts/a.txt:1 already"),
    ("save g.00000000000000000002\nSave", "", "b.txt:2: g.00000000000000000002 is at localization/texts/a.txt:1 already"),
    ("delete g.00000000000000000001\nDelete", "", "a.txt:1: delete can't be the name of a function"),
    ("save g.1\nSave", "", "a.txt:1: g.1 is no key"),
    ("save g.00000000000000000001\n\n", "", "a.txt:1: save has no text"),
    ("save g.00000000000000000001\nSave\nit", "", "a.txt:3: after the text come only plural forms"),
    ("save g.00000000000000000001\nSave\n[one] Save it", "", "a.txt:1: [one] has more words than the text has numbers"),
]


class CheckTexts(unittest.TestCase):
    def test_each_topic(self):
        for topic, view, refusal in CASES:
            with self.subTest(topic=topic, view=view), tempfile.TemporaryDirectory() as folder:
                self.write(folder, "cmake/rooms.txt", "# Rooms\nlocalization\napp/views\n")
                self.write(folder, "localization/texts/a.txt", topic + "\n")
                self.write(folder, "localization/texts/b.txt", "# Buttons\ncancel g.00000000000000000002\nCancel\n")
                self.write(folder, "app/Main.cpp", "texts::cancel();\n")
                self.write(folder, "app/views/Main.qml", f"Item {{\n{view}\n}}\n")
                self.write(folder, "app/Main.test.cpp", "texts::save();\n")
                run = subprocess.run([TOOL, "check", folder], capture_output=True, text=True)
                self.assertIn(refusal or "", run.stderr)
                self.assertEqual(run.returncode, 1 if refusal else 0, run.stderr)

    @staticmethod
    def write(folder, name, text):
        path = Path(folder, name)
        path.parent.mkdir(parents=True, exist_ok=True)
        path.write_text(text)


if __name__ == "__main__":
    unittest.main()
