#!/usr/bin/env python3
"""Makes tests/models/progressive.u3d: a progressive mesh, and beside it what has to come out, as a plain mesh.

The reader of u3d_dump.py runs through the updates; but in place of reading values it gets random ones that fit, and
these are written down.

usage: progressive.py FILE.u3d
"""
import random
import struct
import sys

import u3d_dump as u3d

IDENTITY = (1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1)
QUANTS = (1 / 64, 1 / 1024, 1 / 256, 1 / 256, 1 / 256)
# Diffuse colours, specular colours, texture layers.
SHADINGS = ((1, 0, 0), (0, 1, 1), (1, 0, 2))


class Chooser:
    """Stands in for u3d.Rd."""

    def __init__(self, mesh, name, start, end):
        self.mesh, self.out = mesh, u3d.W()
        self.plain = [0, start, end]
        self.out.s(name)

    def s(self):
        return ''

    def u32(self):
        value = self.plain.pop(0)
        self.out.u32(value)
        return value

    def R(self, limit):
        positions = [p for p in range(limit) if self.mesh.F.get(p)]
        value = random.choice(positions)
        self.out.R(limit, value)
        return value

    def A(self, context, width=32):
        value = self.choose(context, sys._getframe(1).f_locals)
        self.out.A(context, value, width)
        return value

    def choose(self, c, at):
        pick = random.randrange
        stores = {104: 'D', 109: 'S', 114: 'T', 'd': 'D', 's': 'S', 't': 'T'}
        if c in (99, 101, 123):
            return pick(3)
        if c in (100, 102, 103, 41):
            return pick(16)
        if c == 20:
            return pick(8)
        if c in (1, 40):
            return 1 + pick(2)
        if c == 65:
            return pick(len(SHADINGS))
        if c == 4:
            return pick(len(at['P']))
        if c in (2, 3) or 15 <= c <= 19 or c in (104, 109, 114):
            return 1 + pick(2)
        if c in (105, 110, 115):  # a new value, one from the split position, any
            store = getattr(self.mesh, stores[at['k0']])
            return random.choice([1] * (len(store) > at['n']) + [2] * bool(at['st_']) + [3])
        if c in (106, 111, 116):
            return pick(len(getattr(self.mesh, stores[at['k0']])) - at['n'])
        if c in (107, 112, 117, 119, 121):
            return pick(len(at['st_']))
        if c in (108, 113, 118):
            return pick(len(getattr(self.mesh, stores[at['k0']])))
        if c in (120, 122):
            return pick(len(getattr(self.mesh, stores[at['key']])))
        if c in (55, 29):
            return random.choice([2] * bool(at['st_']) + [3])
        if c in (56, 39):
            return pick(8)
        if c == 45:
            return pick(at['n'])
        return pick(40)  # magnitudes


def declaration(name, mesh, minimum):
    out = u3d.W()
    out.s(name)
    counts = [len(mesh.fp), len(mesh.P), len(mesh.N), len(mesh.D), len(mesh.S), len(mesh.T)]
    for value in [0, 0] + counts + [len(SHADINGS)]:
        out.u32(value)
    for i, (diffuse, specular, layers) in enumerate(SHADINGS):
        for value in [diffuse | specular << 1, layers] + [2] * layers + [i]:
            out.u32(value)
    for value in (minimum, len(mesh.P), 1000, 1000, 1000):
        out.u32(value)
    out.f(*QUANTS, 0.9, 0.5, 0.985)
    out.u32(0)
    return u3d.chain(name, 1, [u3d.block(0xFFFFFF31, out.done())])


def base(name, mesh):
    out = u3d.W()
    out.s(name)
    arrays = [mesh.P, mesh.N, mesh.D, mesh.S, mesh.T]
    for value in [0, len(mesh.fp)] + [len(a) for a in arrays]:
        out.u32(value)
    for array in arrays:
        for value in array:
            out.f(*value)
    for f, shading in enumerate(mesh.sid):
        diffuse, specular, layers = SHADINGS[shading]
        out.A(1, shading)
        for corner in range(3):
            out.R(len(mesh.P), mesh.fp[f][corner])
            out.R(len(mesh.N), mesh.fn[f][corner])
            if diffuse:
                out.R(len(mesh.D), mesh.fd[f][corner])
            if specular:
                out.R(len(mesh.S), mesh.fs[f][corner])
            for layer in range(layers):
                out.R(len(mesh.T), mesh.ft[f][layer][corner])
    return u3d.block(0xFFFFFF3B, out.done())


def node(name, resource):
    out = u3d.W()
    out.s(name)
    out.u32(1)
    out.s('')
    out.f(*IDENTITY)
    out.s(resource)
    out.u32(3)
    return u3d.chain(name, 0, [u3d.block(0xFFFFFF22, out.done())])


def octahedron():
    mesh = u3d.Mesh()
    mesh.nonormals, mesh.d, mesh.q, mesh.F = 0, SHADINGS, [u3d.F4(q) for q in QUANTS], {}
    mesh.P = [[4, 0, 0], [0, 4, 0], [-4, 0, 0], [0, -4, 0], [0, 0, 4], [0, 0, -4]]
    mesh.N = [[0, 0, 1], [0, 0, -1]]
    mesh.D = [[1, 0, 0, 1], [0, 0.5, 0, 1]]
    mesh.S = [[1, 1, 1, 1]]
    mesh.T = [[0, 0, 0, 0], [1, 0.5, 0, 0]]
    mesh.fp = [[i, (i + 1) % 4, 4] for i in range(4)] + [[(i + 1) % 4, i, 5] for i in range(4)]
    mesh.sid = [i % len(SHADINGS) for i in range(8)]
    mesh.fn = [[i // 4] * 3 for i in range(8)]
    mesh.fd = [[0, 1, 0] if SHADINGS[s][0] else [] for s in mesh.sid]
    mesh.fs = [[0, 0, 0] if SHADINGS[s][1] else [] for s in mesh.sid]
    mesh.ft = [[[0, 1, 1]] * SHADINGS[s][2] for s in mesh.sid]
    mesh.ft = [[list(layer) for layer in layers] for layers in mesh.ft]
    for f, corners in enumerate(mesh.fp):
        for p in corners:
            mesh.F.setdefault(p, set()).add(f)
    return mesh


def main():
    random.seed(7)
    mesh = octahedron()
    minimum = len(mesh.P)
    geometry = base('refined', mesh)
    for start, end in ((minimum, 30), (30, 60)):
        chooser = Chooser(mesh, 'refined', start, end)
        u3d.progressive(mesh, chooser)
        geometry += u3d.block(0xFFFFFF3C, chooser.out.done())
    geometry += base('whole', mesh)
    body = node('refined', 'refined') + node('whole', 'whole')
    body += declaration('refined', mesh, minimum) + declaration('whole', mesh, len(mesh.P)) + geometry
    header = struct.pack('<IIIQI', 0, 0, 36, 36 + len(body), 106)
    with open(sys.argv[1], 'wb') as file:
        file.write(u3d.block(0x00443355, header) + body)


main()
