#!/usr/bin/env python3
"""The format of binary scene files once more, independent of the library.

    bdf_independent.py FILE [SWAPPED]

Checks that FILE holds nothing but the packets that its blocks may have, in their order and with
their sizes. SWAPPED receives the same scene as a machine of the other byte order would write it,
with its vertices and matrices in double precision."""

import struct
import sys


class Numbers:
    """`count` values of one type; without a count any number of them."""

    def __init__(self, code, count=None):
        self.code, self.count = code, count

    def convert(self, body):
        count, rest = divmod(len(body), struct.calcsize(self.code))
        assert rest == 0 and self.count in (None, count), f"{len(body)} bytes of {self.code}"
        return struct.pack(f">{count}{self.code}", *struct.unpack(f"<{count}{self.code}", body))


class Reals:
    """Arrays of `size` floats, each array behind a precision word."""

    def __init__(self, size=None, arrays=1):
        self.size, self.arrays = size, arrays

    def convert(self, body):
        size = self.size or (len(body) - 2) // 4
        array = struct.Struct(f"<h{size}f")
        assert len(body) == array.size * self.arrays, f"{len(body)} bytes"
        out = b""
        for precision, *values in array.iter_unpack(body):
            assert precision == 4
            out += struct.pack(f">h{size}d", 8, *values)
        return out


class Bytes:
    """A counted run of bytes."""

    def __init__(self, code):
        self.code = code

    def convert(self, body):
        size = struct.calcsize(self.code)
        count, = struct.unpack_from("<" + self.code, body)
        assert len(body) == size + count, f"{count} bytes announced, {len(body) - size} there"
        return struct.pack(">" + self.code, count) + body[size:]


def runs(body, at, count, code):
    """Converts one stream of runs."""
    size, out, total = struct.calcsize(code), b"", 0
    while total < count:
        control, = struct.unpack_from("b", body, at)
        values = 1 if control < 0 else control + 1
        out += body[at:at + 1]
        out += struct.pack(f">{values}{code}", *struct.unpack_from(f"<{values}{code}", body, at + 1))
        at += 1 + values * size
        total += 1 - control if control < 0 else values
    assert total == count, f"{total} values in runs, {count} announced"
    return out, at


class Counts:
    """A compressed array of 16-bit values."""

    def convert(self, body):
        count, = struct.unpack_from("<i", body)
        out, end = runs(body, 4, count, "H")
        assert end == len(body)
        return struct.pack(">i", count) + out


class Channel:
    """A compressed array of vertices, and the indices of a mesh when it has its own."""

    def convert(self, body):
        count, precision = struct.unpack_from("<ih", body)
        assert precision == 4
        out, at = struct.pack(">ih", count, precision), 6
        for _ in range(3):
            stream, at = runs(body, at, count, "f")
            out += stream
        if at < len(body):
            width, = struct.unpack_from("<h", body, at)
            out += struct.pack(">h", width) + Numbers("h" if width else "i").convert(body[at + 2:])
        return out


class Block:
    """Packets by opcode, in the order of the file. Those of `any_order` repeat and mix. Behind the
    marker packet 5 come those of `rest`, if there is one."""

    def __init__(self, packets, any_order=(), rest=None):
        self.packets, self.rest, self.place = packets, rest, {}
        self.any_order = set(any_order)
        for place, opcode in enumerate(packets):
            shared = min(self.any_order, key=list(packets).index) if opcode in self.any_order else 0
            self.place[opcode] = self.place.get(shared, place)

    def convert(self, data, at, end):
        """Converts the packets from `at` to the end packet; answers them and the place behind."""
        out, place, number = bytearray(), -1, 0
        while True:
            opcode, length = struct.unpack_from("<Hi", data, at)
            at += 6
            out += struct.pack(">Hi", opcode, length)
            if (opcode, length) == end:
                return out, at
            assert opcode in self.packets, f"packet {opcode} at {at} does not belong here"
            next_place = self.place[opcode]
            assert next_place > place or opcode in self.any_order and next_place == place, \
                f"packet {opcode} at {at} is out of order"
            place, kind = next_place, self.packets[opcode]
            assert isinstance(kind, Block) == (length == -1), f"packet {opcode} at {at}"
            if length == -1:
                nested, at = kind.convert(data, at, (opcode + 1, -1))
                out += nested
                continue
            body = data[at:at + length]
            assert len(body) == length
            at += length
            if isinstance(kind, dict):  # the packet before tells the type
                kind = kind[number]
            elif length == 2:
                number, = struct.unpack("<h", body)
            try:
                converted = kind.convert(body)
            except AssertionError as error:
                raise AssertionError(f"packet {opcode} at {at - length}: {error}") from None
            out[-4:] = struct.pack(">i", len(converted)) + converted
            if opcode == 5 and self.rest:
                rest, at = self.rest.convert(data, at, end)
                return out + rest, at


def short(count=1):
    return Numbers("h", count)


def real(count=1):
    return Numbers("f", count)


LONG, DOUBLE, COLOUR, TEXT, RAW = Numbers("i", 1), Numbers("d", 1), real(4), Bytes("H"), Bytes("i")
VERTEX, MATRIX, BOX, MARK = Reals(3), Reals(16), Reals(3, 2), Numbers("b", 0)


def row(kind, *opcodes):
    return dict.fromkeys(opcodes, kind)


# --- settings that several blocks share -----------------------------------------------------------

AXES = Block({0x946: short(), 0x948: short(), 0x949: short(), 0x94A: MATRIX, 0x94D: real()})
PROJECTION = Block({**row(short(), 13, 2035, 2036),
                    **row(VERTEX, 2037, 2038, 2039, 2389, 2069, 2070, 2071),
                    **row(real(), 2072, 2073, 2388)})
ANTIALIAS = row(short(), 13, 2161, 2162)
AUTOMAP = {**ANTIALIAS, **row(short(), *range(2399, 2407))}
SHADOWMAP = {2353: short(), 2356: short(), 2093: real(), 2094: short(),
             **row(real(), 2095, 2096, 2097, 2098), 2099: short(), 2417: short()}
COLOUR_MAP = {10: TEXT, 14: short()}
STAMP = Block({**row(short(), 0x935, 0x936, 0x93D, 0x93E, 0x937), 0x938: Numbers("i", 3),
               0x93C: short(), **row(RAW, 0x939, 0x93A, 0x93B)})

# --- primitives -----------------------------------------------------------------------------------

PRIMITIVES = {
    1002: Block({2000: Numbers("i", 10), 2: BOX, **row(Channel(), *range(2001, 2007)),
                 2008: Counts(), 1058: Block({7: TEXT, 2227: LONG}, any_order=(7, 2227))}),
    1054: Block({**row(short(), *range(0x89F, 0x8A3), 0x863, 0x864, 0x8A3, 0x8A4),
                 **row(real(), *range(0x8A5, 0x8A9)), 5: MARK,
                 0x8A9: real(None), 0x8AA: real(None), 0x8AB: real(8), 0x8AC: real(None), 2: BOX}),
    1056: Block({**row(real(), 0x8AD, 0x8AE, 0x8AF), 0x8B0: VERTEX, **row(short(), 0x8B1, 0x8B2),
                 2: BOX}),
    1060: Block({**row(short(), 0x8BD, 0x928), **row(VERTEX, 0x8B4, 0x8B5),
                 **row(real(), 0x8B7, 0x8B8, 0x8B9),
                 **row(short(), 0x8BA, 0x8BB, 0x8BC, 0x867, 0x868), 2: BOX}),
    1062: Block({0x8BE: COLOUR, **row(VERTEX, *range(0x8BF, 0x8C4)), 2: BOX},
                any_order=range(0x8BE, 0x8C4)),
    1064: Block({0x8C4: short(), 0x8C5: VERTEX, **row(real(), 0x8C6, 0x8C7, 0x8C8),
                 0x8C9: short(), 2: BOX}),
    1066: Block({0x8CA: short(), **row(real(), *range(0x8CB, 0x8D7)),
                 **row(short(), 0x8D7, 0x86F, 0x870), 2: BOX}),
    1068: Block({**row(short(), 0x8D9, 0x8DA), 0x8D8: Reals(), **row(real(), *range(0x8DB, 0x8DF)),
                 **row(short(), 0x8DF, 0x8E0, 0x865, 0x866), 2: BOX}),
    1070: Block({**row(short(), 0x8E1, 0x8E2, 0x8E3), **row(real(), *range(0x8E4, 0x8E9)),
                 **row(short(), 0x86D, 0x86E), 0x8E9: COLOUR, **row(VERTEX, *range(0x8EA, 0x8EE)),
                 2: BOX}, any_order=range(0x8E9, 0x8EE)),
    1076: Block({**row(short(), 0x902, 0x903), **row(real(), 0x904, 0x905),
                 **row(short(), 0x86B, 0x86C), 0x906: VERTEX, 2: BOX}, any_order=(0x906,)),
    1080: Block(row(VERTEX, 0x90B, 0x90C)),
}

# --- top-level blocks -----------------------------------------------------------------------------

LIGHT = Block({
    9: TEXT, 2077: short(), 13: short(), 2078: COLOUR, 2079: real(), **row(VERTEX, 2080, 2081),
    **row(short(), 2082, 2083), **row(DOUBLE, *range(2084, 2089)), **row(short(), 2089, 2090, 2091),
    3: MATRIX, 17: TEXT,
    1024: Block({**row(TEXT, 2092, 15, 16), 13: short(), 2354: short(), **SHADOWMAP})},
    any_order=(1024,))

TEXTURE = Block({
    8: TEXT, 13: short(), 0x88C: short(), 15: TEXT, **row(short(), *range(0x88D, 0x892)),
    0x892: real(4), **row(short(), 0x893, 0x894), 0x970: real(), 0x94E: short(), 0x94F: COLOUR,
    0x950: short(3), 0x951: short(), 0x444: STAMP, 0x442: STAMP, 0x895: TEXT,
    **row(COLOUR, 0x92E, 0x92F, 0x930), **COLOUR_MAP, 0x897: short(), **row(real(), 0x898, 0x899),
    0x89A: real(6), 0x89B: real(), **row(MATRIX, 0x89C, 0x89D), 0x89E: short()})

CUBE_FACES = range(2332, 2338)
LAYER = Block({
    11: TEXT, 13: short(), 8: TEXT, 12: real(4), 2040: short(14), 2410: real(42), 2411: real(4),
    2412: short(4), 2413: short(13), 2414: real(7), 2042: short(), **row(MATRIX, 2074, 2075),
    2076: short(), 2043: short(), 2044: COLOUR})
RENDER_MODEL = Block({
    2046: short(), 2047: COLOUR, 2048: short(), 2049: real(), 2050: COLOUR, 2051: short(),
    2052: real(), 2053: short(), 2054: real(), **row(COLOUR, 2055, 2056),
    **row(short(), 2057, 2058, 2059, 2060), 2061: VERTEX, 2062: short(), **row(VERTEX, 2063, 2064),
    2065: real(), **row(COLOUR, 2066, 2067, 2068)})
SURFACE = Block({
    7: TEXT, 2021: short(5), 2373: short(), **row(COLOUR, 2022, 2023, 2397, 2024), 2025: real(6),
    2317: real(4), **row(short(), 2318, 2326), 2327: real(5),
    1006: Block({13: short(), 2028: real(), **row(COLOUR, *range(2031, 2035)), 3: MATRIX}),
    1082: Block({13: short(), 2369: short(), 2028: real(), 2346: short(), 2347: short(),
                 **row(TEXT, *CUBE_FACES)}, any_order=(2347, *CUBE_FACES)),
    1008: Block({13: short(), 2028: real(), 8: TEXT, 12: real(4), 3: MATRIX}),
    1010: Block({13: short(), 2372: short(), 2028: real(), 2348: short(), 2349: short(), 8: TEXT}),
    1020: RENDER_MODEL,
    2030: short(), 1090: STAMP, 1012: Block({13: short(), **COLOUR_MAP}), 1018: LAYER},
    any_order=(1018,))

OBJECT = Block({
    6: TEXT, 2: BOX, 3: MATRIX, 7: TEXT, 1016: PROJECTION, 1096: AXES, 20: short(), 5: MARK},
    rest=Block({**PRIMITIVES, 7: TEXT, 3: MATRIX}, any_order=(*PRIMITIVES, 7, 3)))

DISABLED_INSTANCES = {1104: Block({17: TEXT})}
INSTANCE = Block({
    17: TEXT, 6: TEXT, 18: TEXT, 19: short(), 3: MATRIX, 7: TEXT, 2345: short(4), 2029: short(),
    20: short(), 1014: Block({9: TEXT, 12: short(3)}), 1016: PROJECTION, 1096: AXES,
    1100: Block({**DISABLED_INSTANCES, 2407: short(), **AUTOMAP}, any_order=(1104,)),
    1102: Block({**DISABLED_INSTANCES, 2408: short(), 2409: VERTEX, **AUTOMAP},
                any_order=(1104,))}, any_order=(1014,))

CAMERA = Block({
    2343: short(), 16: TEXT, 2100: short(), 17: TEXT, **row(short(), 2101, 2102, 2103),
    **row(real(), 2104, 2105), 2106: short(), **row(VERTEX, 2107, 2108, 2109),
    **row(real(), *range(2110, 2118)), 2118: real(4), 2119: real(8),
    1028: Block({13: short(), **row(VERTEX, 2120, 2121, 2122), 6: TEXT, 17: TEXT})})

OPTIONS = Block({
    **row(short(), 2123, 2124, 2125, 2126, 2331, 2127, 2128, 2129, 2130, 2338, 2131, 2132, 2367,
          2368, 2133, 2134, 2135, 2319, 2320, 2191, 2192, 2193, *range(2136, 2161)),
    1032: Block(ANTIALIAS), 1040: Block({13: short(), 2182: real()}),
    1094: Block({2371: short(), 2370: short(), 2398: short(), **AUTOMAP}), 1098: Block(AUTOMAP),
    1034: Block({13: short(), 2163: COLOUR, 2164: short(), 7: TEXT, **COLOUR_MAP,
                 **row(COLOUR, *range(2390, 2394)), **row(short(), 2394, 2395), 2396: real(),
                 2325: short(), **row(COLOUR, 2321, 2322), **row(real(), 2323, 2324)}),
    1036: Block({13: short(), 2165: COLOUR, **row(short(), 2166, 2167, 2168),
                 **row(real(), *range(2169, 2174))}),
    1038: Block({13: short(), 2174: COLOUR, **row(short(), 2175, 2176, 2177),
                 **row(real(), *range(2178, 2182))}),
    1042: Block(row(short(), 13, 2355)), 1088: Block(SHADOWMAP),
    1044: Block({13: short(), 2183: real(), 2184: COLOUR}),
    1046: Block({13: short(), 2185: real(), 2186: COLOUR}),
    1048: Block({13: short(), **COLOUR_MAP})})

USER_TYPES = {1: RAW, 2: Numbers("h"), 3: Numbers("i"), **row(Numbers("f"), 4, 5, 6, 7)}
USER_ITEM = Block({2339: TEXT, 2340: LONG, 2341: short(), 2342: USER_TYPES})

FILE = Block({1022: LIGHT, 1050: TEXTURE, 1004: SURFACE, 1000: OBJECT, 1052: INSTANCE,
              1026: CAMERA, 1030: OPTIONS, 1084: Block({1086: USER_ITEM}, any_order=(1086,))},
             any_order=(1022, 1050, 1004, 1000, 1052, 1026))


def convert_file(data):
    text = b"Binary Data File v1.9 for the Quivex Rendering System. "
    assert data.startswith(text) and b"\x1a\0" in data[:160], "no text header"
    assert not data[data.index(b"\x1a") + 1:160].strip(b"\0"), "the text header is not clean"
    assert struct.unpack_from("<6h", data, 160) == (12345, 1, 9, 0, 0, 1), "header words"
    blocks, end = FILE.convert(data, 172, (0, 0))
    assert end == len(data), "something follows the end"
    return data[:160] + struct.pack(">6h", 12345, 1, 9, 1, 0, 1) + blocks


def main():
    with open(sys.argv[1], "rb") as file:
        swapped = convert_file(file.read())
    if len(sys.argv) > 2:
        with open(sys.argv[2], "wb") as file:
            file.write(swapped)


main()
