#!/usr/bin/env python3
"""Takes a PRC file apart for the fuzzer: the size of each inflated section in four bytes, then their bytes.

usage: sections.py FILE.prc OUTPUT
"""
import struct, sys, zlib

data = open(sys.argv[1], 'rb').read()
offsets = struct.unpack_from('<6I', data, 47 + 24)[1:] + struct.unpack_from('<I', data, 47 + 48)
sections = [zlib.decompressobj().decompress(data[offset:]) for offset in offsets]
open(sys.argv[2], 'wb').write(struct.pack('<6I', *map(len, sections)) + b''.join(sections))
