#!/usr/bin/env python3
"""Makes tests/models/prc/exact.prc: bodies as other programs may write them, from the format's tables alone.

halves: a rod. Its rims have no vertices and are given by number, its top is bounded by two halves of one shared curve.
nulls: the same rod, with null pointers wherever there can be any.
cut: a rod cut off at a slant, by an intersection curve that runs across the seam of the cylinder.
mesh: a body without faces beside a triangle.
usage: make_exact.py FOLDER
"""
import math, sys
from make_compressed import document
from prc_dump import ENT, W, ev

class Maker(W):
    """Writes any entity: what isn't given is 0, empty or null; lists tell their counts."""
    def __init__(s):
        super().__init__()
        s.V = {'version': 8137, 'file_structure_count': 1, 'is_3d': 1}
        s.numbers, s.counts = {}, {}                     # of what stands behind pointers, from 1 in each body

    def put(s, kind, given=None):
        entity = ENT.get(kind)
        if not entity: return s.simple(kind, given)
        if kind.startswith('Ptr'): return s.pointer(kind, given)
        if entity['kind'] == 'choice':
            s.uint(given['type'] if given else 0)
            return given and s.fields(ENT[entity['cases'][str(given['type'])]], given)
        if entity['kind'] == 'entity': s.uint(entity['code'])
        s.fields(entity, given or {})

    def fields(s, entity, given):
        given = dict(given)
        if entity.get('code') == 154: s.numbers, s.counts = {}, {}
        for f in entity['fields']:
            if 'count' in f: given[f['count']] = len(given.setdefault(f['name'], []))
        for f in entity['fields']: given.setdefault(f['name'], 1 if f['name'] == 'is_3d' else {} if f['type'] in ENT else 0)
        known = {k: Given(v) if type(v) is dict else v for k, v in given.items()}
        for f in entity['fields']:
            if 'if' in f and not ev(f['if'], known, s.V): continue
            value = given[f['name']]
            for one in value if 'count' in f else [value]: s.put(f['type'], one)

    def pointer(s, kind, given):
        if type(given) is str:                           # one that came before
            s.bit(1); s.uint(s.numbers[given]); return
        s.bit(0)
        if given:
            s.counts[kind] = s.counts.get(kind, 0) + 1   # a null pointer takes no number
            if 'called' in given: s.numbers[given['called']] = s.counts[kind]
        s.put(kind[3:], given)

    def simple(s, kind, given):
        write = {'Boolean': s.bit, 'Double': lambda v: s.double(float(v)), 'UnsignedInteger': s.uint, 'Integer': s.int,
                 'String': s.string, 'Character': lambda v: s.bits(v, 8),
                 'UnsignedShort': lambda v: (s.bits(v & 255, 8), s.bits(v >> 8, 8))}
        if kind in write: write[kind](given or 0)        # else the bits of user data that isn't there

class Given(dict):
    def __getattr__(s, key): return s.get(key, 0)

def vector(x, y, z=None): return {'x': x, 'y': y} | ({} if z is None else {'z': z})
def domain(u0, v0, u1, v1): return {'min_uv': vector(u0, v0), 'max_uv': vector(u1, v1)}
def interval(a, b): return {'min': a, 'max': b}

TURN, HEIGHT = 2 * math.pi, 5
AS_IT_IS = {'u_coeff_a': 1, 'v_coeff_a': 1}
def at(z): return {'behavior': 1, 'translation': vector(0, 0, z)}
def circle(z, called):
    return {'type': 14, 'called': called, 'radius': 1, 'parameterization': {'interval': interval(0, TURN), 'coeff_a': 1},
            'placement': {'transformation_3d': {'has_transformation': 1, 'transformation': at(z)}}}
def plane(z): return {'type': 86, 'transformation': at(z), 'domain': domain(-1, -1, 1, 1)} | AS_IT_IS
def cylinder(height):
    return {'type': 82, 'radius': 1, 'parameterization': AS_IT_IS | {'domain': domain(0, 0, TURN, height)}}
def edge(called, curve, *trim, ends=(None, None)):
    return {'type': 146, 'called': called, 'start_vertex': ends[0], 'end_vertex': ends[1],
            'content': {'curve': curve, 'is_trimmed': len(trim) > 0, 'trim': interval(*trim) if trim else 0}}
def vertex(called, *point): return {'type': 144, 'called': called, 'point': vector(*point)}
def loop(*uses):
    return {'type': 148, 'orientation': 1,
            'coedges': [{'coedge': e and {'type': 147, 'edge': e, 'orientation': o, 'uv_orientation': o}} for e, o in uses]}
def face(surface, *loops): return {'type': 149, 'surface': surface, 'outer_loop': 0, 'loops': list(loops)}
def body(*faces, nulls=()):
    shell = {'type': 150, 'is_closed': 1,
             'faces': [{'face': f, 'orientation': o} for f, o in faces] + [{'face': n, 'orientation': 1} for n in nulls]}
    return {'type': 154, 'connexes': [*nulls, {'type': 151, 'shells': [*nulls, shell]}]}

def rod(nulls=()):
    """The top rim is two edges on one curve, which is named after the null curves on the surfaces."""
    lost = [(None, 1)] * len(nulls)
    first = edge('first', circle(HEIGHT, 'rim'), 0, TURN / 2, ends=(vertex('a', 1, 0, HEIGHT), vertex('b', -1, 0, HEIGHT)))
    second = edge('second', 'rim', TURN / 2, TURN, ends=('b', 'a'))
    return body((face(plane(0), *nulls, loop(*lost, (edge('bottom', circle(0, 'low')), 1))), 0),
                (face(plane(HEIGHT), loop((first, 1), *lost, (second, 1)), *nulls), 1),
                (face(cylinder(HEIGHT), loop(('bottom', 1)), *nulls, loop(('second', 0), ('first', 0))), 1), nulls=nulls)

def cut_rod():
    """Its top is the plane z = 3 + x / 2. The points of the curve begin behind the seam of the cylinder."""
    along, points = 1 / math.sqrt(1.25), []
    for i in range(25):
        a = 1 + TURN * i / 24
        x, y = math.cos(a), math.sin(a)
        points.append({'position': vector(x, y, 3 + x / 2), 'uv_1': vector(a % TURN, 3 + x / 2), 'uv_2': vector(x / along, y),
                       'tangent': vector(-y, x, -y / 2), 'parameter': i, 'scale': 1})
    slant = {'type': 86, 'domain': domain(-2, -2, 2, 2), 'transformation': {
        'behavior': 3, 'translation': vector(0, 0, 3), 'rotation': [vector(along, 0, along / 2), vector(0, 1, 0)]}} | AS_IT_IS
    start = points[0]['position']
    curve = {'type': 21, 'parameterization': {'interval': interval(0, 24), 'coeff_a': 1}, 'surface_1': cylinder(4),
             'surface_2': slant, 'sense_1': 1, 'sense_2': 1, 'sense_cross': 1, 'points': points, 'start_limit': start,
             'end_limit': start, 'chord_error': 1e-3, 'angle_error': 1e-2}
    corner = vertex('corner', *start.values())
    return body((face(plane(0), loop((edge('bottom', circle(0, 'low')), 1))), 0),
                (face(slant, loop((edge('top', curve, ends=(corner, 'corner')), 1))), 1),
                (face(cylinder(4), loop(('bottom', 1)), loop(('top', 0))), 1))

def section(kind, content):
    maker = Maker()
    maker.put(kind, content)
    return maker.bytes()

def base(name, uid): return {'base': {'base': {'name': {'name': name}}, 'unique_id': uid}, 'graphics': {'behavior': 1}}

BODIES = {'halves': rod(), 'nulls': rod([None]), 'cut': cut_rod(), 'mesh': body() | {'connexes': []}}
ITEMS = [{'type': 232, 'item': {'base': base(name, 8 + i), 'tessellation': int(name == 'mesh')}, 'has_exact_geometry': 1,
          'context': 1, 'body': i + 1} for i, name in enumerate(BODIES)]
PART = {'base': base('part', 3), 'items': ITEMS, 'bounding_box': {'min': vector(-1, -1, 0), 'max': vector(1, 1, HEIGHT)}}
PRODUCTS = [{'base': base('node', 6), 'part': 1, 'unit': 1}, {'base': base('root', 7), 'children': [0], 'unit': 1}]
TRIANGLE = {'type': 172, 'points': {'coordinates': [0, 0, 0, 2, 0, 0, 0, 2, 0]}, 'normal_coordinates': [0, 0, 1],
            'triangulated_indices': [0, 0, 0, 3, 0, 6],
            'faces': [{'used_entities': 2, 'triangulated_sizes': [1]}]}

if __name__ == '__main__':
    structure = 'PRC_TYPE_ASM_FileStructure'
    tree = {'parts': [PART], 'products': PRODUCTS, 'file_structure': {'next_unique_id': 20, 'root_product': 2}}
    context = {'granularity': 1, 'bodies': list(BODIES.values())}
    content = document(section(structure + 'Tessellation', {'tessellations': [TRIANGLE]}),
                       tree=section(structure + 'Tree', tree), bodies=section(structure + 'Geometry', {'contexts': [context]}),
                       extra=section(structure + 'ExtraGeometry', {'contexts': [{'bodies': [{'body_type': 154}] * len(BODIES)}]}))
    open(sys.argv[1] + '/exact.prc', 'wb').write(content)
