"""The library for Python programs, and a small one of these: it prints what a model consists of.

    python3 host.py fixture.stp

Structures, values and functions are those of the installed headers, as the C compiler spells them out. A structure is
ready when it is made, byref hands it over, and texts are bytes.
"""
import ctypes
import functools
import re
import subprocess
import sys
from ctypes import byref, sizeof

DECLARATION = re.compile(r'''
    enum\ \w*\s*{(?P<values>.*?)}
    | typedef\ (?P<shape>struct|union)\ \w+\ {(?P<body>(?:[^{}]|{[^{}]*})*)}\ (?P<structure>\w+);
    | typedef\ (?P<known>[\w\ ]+\W*)\b(?P<alias>\w+);
    | ^(?:typedef\ )?(?P<result>(?:const\ )?\w+\W+?)(?P<callback>\(\*)?(?P<function>\w+)\)?\((?P<arguments>[^()]*)\);
    ''', re.S | re.M | re.X)


class Prepared:
    """A structure or union that knows its size, as all structures within it do."""

    def __init__(self):
        super().__init__()
        for name, kind in self._fields_:
            if name == 'm_usDataSize':
                self.m_usDataSize = sizeof(self)
            elif issubclass(kind, Prepared) and not isinstance(self, ctypes.Union):
                setattr(self, name, kind())


class Interface:
    """All of it by name: kvn.KVNDllTerminate(), kvn.KVNRootBaseData(), kvn.KVN_SUCCESS."""

    def __init__(self):
        headers = '#include <kvnlibs/loader.h>\nenum { MAJOR = KVN_MAJOR_VERSION, MINOR = KVN_MINOR_VERSION };'
        text = self._run(['cc', '-E', '-P', *self._package('--cflags').split(), '-'], headers)
        library = ctypes.CDLL(self._package('--variable=libdir').strip() + '/libKVNLIBS.so')
        library.KVNGetProcAddress.restype = ctypes.c_void_p
        self.read_everything = re.search(r'KVNReadEverything\(void\).*?return', text, re.S)[0]
        self._kinds = {'char': ctypes.c_char, '_Bool': ctypes.c_bool, 'float': ctypes.c_float,
                       'double': ctypes.c_double, 'size_t': ctypes.c_size_t, 'void': None}
        for kind in (f'{sign}int{bits}' for sign in ('', 'u') for bits in (8, 16, 32, 64)):
            self._kinds[kind + '_t'] = getattr(ctypes, 'c_' + kind)
        for found in DECLARATION.finditer(text):
            if found['values']:
                self._add_values(found['values'])
            elif name := found['structure']:
                base = ctypes.Union if found['shape'] == 'union' else ctypes.Structure
                self._kinds[name] = type(name, (Prepared, base), {'_fields_': list(self._members(found['body']))})
                setattr(self, name, self._kinds[name])
            elif name := found['alias']:
                self._kinds.setdefault(name, self._kind(found['known']))
            else:
                name, result = found['function'], found['result']
                kinds = [self._kind(argument) for argument in found['arguments'].split(',') if argument != 'void']
                kind = ctypes.CFUNCTYPE(ctypes.c_char_p if 'char' in result else self._kind(result), *kinds)
                if found['callback']:  # its type: kvn.KVNMessageFunction(a_python_function); texts are addresses
                    self._kinds[name] = kind
                    setattr(self, name, kind)
                elif address := library.KVNGetProcAddress(name.encode(), 0):
                    setattr(self, name, kind(address))

    @staticmethod
    def _run(command, text=None):
        return subprocess.run(command, input=text, text=True, stdout=subprocess.PIPE, check=True).stdout

    def _package(self, option):
        return self._run(['pkg-config', option, 'kvnlibs'])

    def _kind(self, declaration):
        """Whatever is an address counts as one, and enumerations as numbers."""
        word = re.sub(r'\b(const|struct|enum)\b', '', declaration).split()[0]
        return ctypes.c_void_p if '*' in declaration else self._kinds.get(word, ctypes.c_int32)

    def _add_values(self, values):
        value = -1
        for name, given in re.findall(r'(\w+)(?: = ([^,\s]+))?', values):
            value = int(given, 0) if given else value + 1
            setattr(self, name, value)

    def _members(self, body):
        body = re.sub(r'union {.*?}', 'double', body, flags=re.S)  # the largest of its members
        for function, kind, names in re.findall(r'void \(\*(\w+)\)[^;]*;|((?:const |struct )*\w+)([^;]+);', body):
            if function:
                yield function, ctypes.c_void_p
            for name in names.split(',') if names else ():
                kind_of_name = self._kind(kind + ' ' + name)
                count = re.search(r'\[(\w+)\]', name)
                own_name = re.search(r'\w+', name.replace('const', ''))[0]
                yield own_name, kind_of_name * int(count[1]) if count else kind_of_name


def elements(address, count, kind=ctypes.c_void_p):
    """An array that a structure leads to."""
    return (kind * count).from_address(address) if address else ()


def read_everything(kvn):
    """What KVNReadEverything makes for C, by its own lines: p.m_sPmi.m_eDefaultUnit = ... = 26;"""
    parameters = kvn.KVNRWParamsLoadData()
    for members, value in re.findall(r'(p\.[^;]*) = (\w+);', kvn.read_everything):
        for member in members.split(' = '):
            *way, name = member.split('.')[1:]
            setattr(functools.reduce(getattr, way, parameters), name,
                    int(value) if value.isdigit() else getattr(kvn, value))
    return parameters


def print_occurrence(kvn, occurrence, depth=0):
    base, data = kvn.KVNRootBaseData(), kvn.KVNAsmProductOccurrenceData()
    kvn.KVNRootBaseGet(occurrence, byref(base))
    print('  ' * depth + ctypes.string_at(base.m_pcName or b'-').decode())
    kvn.KVNRootBaseGet(None, byref(base))
    kvn.KVNAsmProductOccurrenceGet(occurrence, byref(data))
    for child in elements(data.m_ppChildren, data.m_uiChildrenSize):
        print_occurrence(kvn, child, depth + 1)
    if data.m_pExternalData:
        print_occurrence(kvn, data.m_pExternalData, depth + 1)
    kvn.KVNAsmProductOccurrenceGet(None, byref(data))


def main(file):
    kvn, model = Interface(), ctypes.c_void_p()
    kvn.KVNDllInitialize(kvn.MAJOR, kvn.MINOR)
    code = kvn.KVNAsmModelFileLoadFromFile(file.encode(), byref(read_everything(kvn)), byref(model))
    if not model:
        sys.exit(kvn.KVNMiscGetErrorMsg(code).decode())
    data, all_bodies = kvn.KVNAsmModelFileData(), kvn.KVNPhysicalPropertiesData()
    kvn.KVNAsmModelFileGet(model, byref(data))
    for root in elements(data.m_ppProductOccurrences, data.m_uiProductOccurrencesSize):
        print_occurrence(kvn, root)
    if kvn.KVNComputeModelFilePhysicalProperties(model, byref(all_bodies)) == kvn.KVN_SUCCESS:
        print(f'volume {all_bodies.m_dVolume * data.m_dUnit ** 3:.1f} mm3')
    kvn.KVNAsmModelFileGet(None, byref(data))
    kvn.KVNAsmModelFileDelete(model)
    kvn.KVNDllTerminate()


if __name__ == '__main__':
    main(sys.argv[1])
