import pathlib
import struct
import subprocess
import sys
import tempfile
import unittest

HERE = pathlib.Path(__file__).resolve().parent.parent
sys.path.insert(0, str(HERE))

import definitions
import tables


def read(text, name='Test'):
    """Answers the groups of a file with this text, and its faults without the folder."""
    with tempfile.TemporaryDirectory() as folder:
        path = pathlib.Path(folder, f'{name}.def')
        path.write_text(text, encoding='utf-8')
        groups, errors = definitions.read_groups([path])
        return groups, [error.replace(f'{folder}/', '') for error in errors]


class Description:
    """Reads the tables as the program does."""

    def __init__(self, groups):
        self.data = tables.description(groups)
        self.info = self.data['g_aunMixMibObjectInfoBuffer']
        self.oids = self.data['g_aunMixMibOIDBuffer']
        self.numbers = {group.name + entry.name: entry.number for group in groups for entry in group.objects}

    def record(self, number, layout):
        offset, = struct.unpack_from('>I', self.data['g_aunMixMibObjectOffsetBuffer'], 4 * number)
        return struct.unpack_from('>I' + layout, self.info, offset)

    def list(self, offset):
        return list(struct.unpack_from(f'>{self.info[offset]}H', self.info, offset + 1)) if offset else []

    def oid(self, node):
        arcs = []
        while node:
            arc, node = struct.unpack_from('>HI', self.oids, node)
            arcs.insert(0, arc)
        return arcs

    def leaves(self, node=None):
        node = node or struct.unpack_from('>I', self.oids, 4)[0]
        children = struct.unpack_from(f'>{self.oids[node + 6]}I', self.oids, node + 7)
        if not children:
            return [struct.unpack_from('>H', self.oids, node + 7)[0]]
        return [leaf for child in children for leaf in self.leaves(child)]


class Faults(unittest.TestCase):
    CASES = [
        ('scalar A int32\nscalar a int32', '3: Testa is already defined in line 2'),
        ('table T\nkey K text\ncolumn C int32\ncolumn C text', '5: TestTC is already defined in line 4'),
        ('scalar A int32 0, 64..4096 = 63\nscalar B int32', '2: the default 63 is outside the range'),
        ('scalar A text 1..3 = "four"\nscalar B int32', '2: the default "four" is outside the range'),
        ('scalar A enum In 1, Out 2 = Up\nscalar B int32', '2: the default Up is not among the symbols'),
        ('scalar A enum In 1,\n in 2\nscalar B int32', '2: a symbol or a value is there twice'),
        ('scalar A int32 @200\nscalar B int32 @100.5', '3: the place @100.5 does not rise'),
        ('scalar A int32 @200\nscalar B int32 @200.5', '3: the place @200.5 does not rise'),
        ('scalar A int33\nscalar B int32', '2: there is no type "int33"'),
        ('scalar A int32 volatil\nscalar B int32', '2: "volatil" is not understood here'),
        ('table T\ncolumn C int32', '2: table T has no key, or one that does not exist'),
    ]

    def test_fault_is_told_with_file_and_line(self):
        for text, expected in self.CASES:
            with self.subTest(text):
                _, errors = read(f'group Test key 7\n{text}\n')
                self.assertEqual(errors, [f'Test.def:{expected}'])

    def test_fault_stops_the_build(self):
        with tempfile.TemporaryDirectory() as folder:
            pathlib.Path(folder, 'Test.def').write_text('group Test key 7\nscalar A\n', encoding='utf-8')
            run = subprocess.run([sys.executable, HERE / 'generate.py', '--out', f'{folder}/out', f'{folder}/Test.def'],
                                 capture_output=True, text=True, check=False)
            self.assertNotEqual(run.returncode, 0)
            self.assertIn(f'{folder}/Test.def:2: the type is missing', run.stderr)
            self.assertFalse(pathlib.Path(folder, 'out').exists())


class Gateway(unittest.TestCase):
    """The objects that the gateway has."""

    @classmethod
    def setUpClass(cls):
        cls.groups, cls.errors = definitions.read_groups(sorted(HERE.glob('*.def')))
        cls.description = Description(cls.groups)

    def test_has_no_fault(self):
        self.assertEqual(self.errors, [])

    def test_first_object(self):
        flags, _, node, ranges, default = self.description.record(1, 'IIII')
        self.assertEqual(flags, 0x00002090)
        self.assertEqual(self.description.oid(node), [1, 3, 6, 1, 4, 1, 32473, 1000, 100, 200, 100, 200, 1, 200, 100])
        self.assertEqual(struct.unpack_from('>B6i', self.description.info, ranges), (3, 100, 100, 200, 200, 300, 300))
        self.assertEqual(struct.unpack_from('>i', self.description.info, default), (200,))

    def test_identifier_holds_the_number_without_zero_bytes(self):
        groups, _ = read('group Test key 7\nreserve 254\nscalar A int32\n')
        self.assertIn(b'\x02\x01\x04\x01TestA\0', Description(groups).data['g_aunMixMibObjectIdentifierBuffer'])

    def test_walk_in_oid_order_meets_rising_numbers(self):
        leaves = self.description.leaves()
        self.assertEqual(leaves, sorted(leaves))

    def test_new_row_gets_its_cells_by_last_arc_as_text(self):
        for name, places in (('BniInterfaceStatistics', [6, 5, 4, 3, 2, 8, 7]),
                             ('NfwNetworkRules', [10, 9, 8, 7, 6, 5, 4, 3, 2, 13, 12, 11])):
            table = self.description.numbers[name]
            columns = self.description.list(self.description.record(table, 'IHIIIIh')[4])
            self.assertEqual([column - table for column in columns], places)


class WholeModel(unittest.TestCase):
    """What the gateway's own objects do not use."""

    def test_related_tables(self):
        groups, errors = read('''group Test key 7
table Base insert write
  key Index uint32
table More augments Base
  column C int32 1..9 adjust write
  column D int32 1..9 adjust read
table Other max 5 deletable
  key Base.Index
  key Name text
  column E oid = 1.3.6
''')
        self.assertEqual(errors, [])
        description = Description(groups)
        lists = [description.record(number, 'IHIIIIh') for number in (1, 3, 6)]
        base, more, other = ([entry[2], *map(description.list, entry[3:7]), entry[7]] for entry in lists)
        self.assertEqual(base, [0, [3], [], [2], [6], -1])
        self.assertEqual(more, [1, [], [5, 4], [2], [], -1])
        self.assertEqual(other, [0, [], [8], [2, 7], [], 5])
        self.assertEqual([lists[0][0] >> 10 & 7, lists[1][0] >> 10 & 7, lists[2][0] >> 9 & 1], [4, 1, 1])
        self.assertEqual([description.record(number, '')[0] >> 16 & 3 for number in (4, 5)], [1, 3])


if __name__ == '__main__':
    unittest.main()
