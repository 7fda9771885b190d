"""Multiplexes coded pictures and sound into transport streams as broadcasters send them.

All times are seconds of the programme until a clock writes them.
"""
import bisect
import dataclasses
import heapq
import itertools
import math
import typing

TICKS = 90000
CLOCK_RANGE = 1 << 33
PACKET_SIZE = 188
PAYLOAD_SIZE = PACKET_SIZE - 4
TABLE_INTERVAL = 0.1
PROGRAMS_PID, PROGRAM_PID, NULL_PID = 0, 0x100, 0x1FFF
PROGRAM = 0x20

CODINGS = {  # type in the tables, descriptors there, stream ID
    "mpeg2": (0x02, b"", 0xE0),
    "h264": (0x1B, b"", 0xE0),
    "mp2": (0x03, b"", 0xC0),
    "aac": (0x0F, b"", 0xC0),
    "latm": (0x11, b"", 0xC0),
    "ac3": (0x06, b"\x6A\x01\x00", 0xBD),
    "teletext": (0x06, b"\x56\x05deu\x09\x00", 0xBD),
}


class Unit(typing.NamedTuple):
    """A coded picture or frame of sound."""

    data: bytes
    shown: float
    decoded: float
    is_key: bool


@dataclasses.dataclass
class Stream:
    coding: str
    pid: int
    units: list
    lead: float  # how much earlier than they are needed the data come
    packet_size: int = 0  # of sound: bytes in a PES packet, wherever frames begin; 0 whole frames
    frames: int = 1  # else
    counter: int = 0  # of its first transport packet

    def get_sending(self, unit):
        return unit.decoded - self.lead


@dataclasses.dataclass
class Clock:
    pid: int
    interval: float  # between two readings
    jumps: list  # (time, what is added from there on); the first one is the start
    is_announced: bool  # that it jumps, with a reading at once

    def get_ticks(self, time, sent):
        """What is written for a time in a packet that is sent then."""
        added = [offset for jump, offset in self.jumps if jump <= sent][-1]
        return round((time + added) * TICKS) % CLOCK_RANGE


class PESPacket(typing.NamedTuple):
    payload: bytes
    first: Unit  # that begins in it, or None
    begin: float  # of its sending
    end: float


class Packet(typing.NamedTuple):
    """Of the transport stream."""

    time: float
    pid: int
    data: bytes


def make_pes_packets(stream):
    units = stream.units
    times = [stream.get_sending(unit) for unit in units]
    times.append(times[-1] + (times[-1] - times[0]) / max(len(units) - 1, 1))
    if not stream.packet_size:
        for place in range(0, len(units), stream.frames):
            end = min(place + stream.frames, len(units))
            payload = b"".join(unit.data for unit in units[place:end])
            yield PESPacket(payload, units[place], times[place], times[end])
        return
    payload = b"".join(unit.data for unit in units)
    begins = [0, *itertools.accumulate(len(unit.data) for unit in units)]

    def find_time(position):
        return times[0] + (times[-1] - times[0]) * position / len(payload)

    for begin in range(0, len(payload), stream.packet_size):
        end = min(begin + stream.packet_size, len(payload))
        place = bisect.bisect_left(begins, begin)
        first = units[place] if begins[place] < end else None
        yield PESPacket(payload[begin:end], first, find_time(begin), find_time(end))


def write_timestamp(prefix, ticks):
    value = prefix << 36 | ticks >> 30 << 33 | (ticks >> 15 & 0x7FFF) << 17 | (ticks & 0x7FFF) << 1 | 0x100010001
    return value.to_bytes(5, "big")


def write_pes_packet(stream, packet, clock):
    stream_id = CODINGS[stream.coding][2]
    flags, fields = 0, b""
    if packet.first:
        shown, decoded = (clock.get_ticks(time, packet.begin) for time in (packet.first.shown, packet.first.decoded))
        flags, fields = 0x80, write_timestamp(2, shown)
        if decoded != shown:
            flags, fields = 0xC0, write_timestamp(3, shown) + write_timestamp(1, decoded)
    is_aligned = stream.packet_size == 0
    header = bytes((0x80 | is_aligned << 2, flags, len(fields))) + fields
    size = 0 if stream_id == 0xE0 else len(header) + len(packet.payload)
    return b"\0\0\1" + bytes((stream_id,)) + size.to_bytes(2, "big") + header + packet.payload


def write_packet(pid, counter, payload, is_start=False, clock_field=b""):
    """Takes as much of the payload as fits, and says how much that is."""
    field = bytes((len(clock_field),)) + clock_field if clock_field else b""
    taken = min(len(payload), PAYLOAD_SIZE - len(field))
    if missing := PAYLOAD_SIZE - len(field) - taken:
        field = (field or (b"\0\0" if missing > 1 else b"\0")).ljust(PAYLOAD_SIZE - taken, b"\xFF")
        field = bytes((len(field) - 1,)) + field[1:]
    flags = bool(field) << 5 | (taken > 0) << 4
    header = bytes((0x47, is_start << 6 | pid >> 8, pid & 0xFF, flags | counter & 15))
    return header + field + payload[:taken], taken


class ClockWriter:
    def __init__(self, clock):
        self.clock = clock
        self.last = None

    def write(self, time):
        """The field of a packet that is sent then; empty when no reading is due."""
        jumps = [jump for jump, _ in self.clock.jumps if self.last is not None and self.last < jump <= time]
        is_announcement = bool(jumps) and self.clock.is_announced
        if self.last is not None and time - self.last < self.clock.interval and not is_announcement:
            return b""
        self.last = time
        ticks = self.clock.get_ticks(time, time)
        return bytes((0x10 | is_announcement << 7,)) + (ticks << 15 | 0x7E00).to_bytes(6, "big")


def get_moments(interval, begin, end):
    return (begin + place * interval for place in range(math.ceil((end - begin) / interval)))


def send_clock(writer, counter, begin, end):
    """Alone."""
    for time in get_moments(0.01, begin, end):
        if field := writer.write(time):
            yield Packet(time, writer.clock.pid, write_packet(writer.clock.pid, counter, b"", clock_field=field)[0])


def send_stream(stream, clock, end):
    writer = ClockWriter(clock) if stream.pid == clock.pid else None
    counter = stream.counter
    time = 0
    for packet in make_pes_packets(stream):
        data = write_pes_packet(stream, packet, clock)
        sent = 0
        while sent < len(data):
            time = packet.begin + (packet.end - packet.begin) * sent / len(data)
            field = writer.write(time) if writer else b""
            written, taken = write_packet(stream.pid, counter, data[sent:], sent == 0, field)
            yield Packet(time, stream.pid, written)
            sent += taken
            counter += 1
    if writer:  # the other streams may go on
        yield from send_clock(writer, counter - 1, time, end)


def send_nothing(interval, begin, end):
    for time in get_moments(interval, begin, end):
        yield Packet(time, NULL_PID, write_packet(NULL_PID, 0, bytes(PAYLOAD_SIZE))[0])


def make_crc(data):
    crc = 0xFFFFFFFF
    for byte in data:
        crc ^= byte << 24
        for _ in range(8):
            crc = (crc << 1 ^ (0x04C11DB7 if crc >> 31 else 0)) & 0xFFFFFFFF
    return crc.to_bytes(4, "big")


def write_table(table, identifier, version, contents):
    section = identifier.to_bytes(2, "big") + bytes((0xC1 | version << 1, 0, 0)) + contents
    section = bytes((table,)) + (0xB000 | len(section) + 4).to_bytes(2, "big") + section
    return (b"\0" + section + make_crc(section)).ljust(PAYLOAD_SIZE, b"\xFF")


def send_tables(streams, clock, version, begin, end):
    entries = b""
    for stream in streams:
        kind, descriptors, _ = CODINGS[stream.coding]
        entries += bytes((kind,)) + (0xE000 | stream.pid).to_bytes(2, "big")
        entries += (0xF000 | len(descriptors)).to_bytes(2, "big") + descriptors
    programs = write_table(0, 1, version, PROGRAM.to_bytes(2, "big") + (0xE000 | PROGRAM_PID).to_bytes(2, "big"))
    program = write_table(2, PROGRAM, version, (0xE000 | clock.pid).to_bytes(2, "big") + b"\xF0\0" + entries)
    for counter, time in enumerate(get_moments(TABLE_INTERVAL, begin, end)):
        yield Packet(time, PROGRAMS_PID, write_packet(PROGRAMS_PID, counter, programs, True)[0])
        yield Packet(time, PROGRAM_PID, write_packet(PROGRAM_PID, counter, program, True)[0])


def make_teletext(pid, seconds):
    """Without pages."""
    data = b"\x10" + b"\xFF\x2C".ljust(46, b"\xFF") * 3
    units = [Unit(data, time, time, True) for time in get_moments(0.04, 0, seconds)]
    return Stream("teletext", pid, units, lead=0.2)


def multiplex(streams, clock, version, begin, end, tables_begin, null_interval=0):
    """What is sent from one time to another."""
    sources = [send_tables(streams, clock, version, tables_begin, end)]
    sources += [send_stream(stream, clock, end) for stream in streams]
    if clock.pid not in [stream.pid for stream in streams]:
        sources.append(send_clock(ClockWriter(clock), 0, begin, end))
    if null_interval:
        sources.append(send_nothing(null_interval, begin, end))
    packets = heapq.merge(*sources, key=lambda packet: packet.time)
    return b"".join(packet.data for packet in packets if begin <= packet.time < end)
