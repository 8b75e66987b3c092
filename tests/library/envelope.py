"""Frames a message with the shared library alone, reads it back, and sees every refusal: envelope.py LIBRARY"""
import ctypes
import sys

core = ctypes.CDLL(sys.argv[1])


class Envelope(ctypes.Structure):
    _fields_ = [
        ("kind", ctypes.c_uint32),
        ("correlation", ctypes.c_uint8 * 16),
        ("body", ctypes.c_char_p),
        ("body_length", ctypes.c_size_t),
    ]


def encode(kind, body, capacity):
    envelope = Envelope(kind, (ctypes.c_uint8 * 16)(*range(16)), body, len(body))
    output = ctypes.create_string_buffer(capacity)
    written = ctypes.c_size_t(9)
    status = core.korvo_envelope_encode(
        ctypes.byref(envelope), output, ctypes.c_size_t(capacity), ctypes.byref(written))
    return status, output.raw[:written.value]


def decode(message):
    envelope = Envelope()
    status = core.korvo_envelope_decode(message, ctypes.c_size_t(len(message)), ctypes.byref(envelope))
    return status, envelope


def expect(what, found, expected):
    if found != expected:
        sys.exit(f"{what}: {found!r} instead of {expected!r}")


expect("the interface's version", core.korvo_abi_version(), 1)

status, message = encode(1, b"hello", 37)
expect("encoding", status, 0)
expect("the message", message, b"KRVE\1\0\0\1\0\0\0\5\0\0\0\0" + bytes(range(16)) + b"hello")
status, envelope = decode(message)
expect("decoding", status, 0)
expect("the body", envelope.body[:envelope.body_length], b"hello")
expect("the correlation", bytes(envelope.correlation), bytes(range(16)))

expect("an unknown kind", encode(9, b"hello", 37), (1, b""))
expect("no room", encode(1, b"hello", 36), (2, b""))
expect("too long a body", encode(1, bytes(2101249), 37), (6, b""))
expect("half a header", decode(message[:31])[0], 2)
expect("half a body", decode(message[:36])[0], 11)
expect("another magic", decode(b"X" + message[1:])[0], 11)
expect("a huge body announced", decode(message[:8] + b"\xff" + message[9:])[0], 6)
expect("no message", core.korvo_envelope_decode(None, ctypes.c_size_t(1), ctypes.byref(Envelope())), 1)
