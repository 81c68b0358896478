"""Reads the definition files of the configuration objects.

Group.def describes one service group, one object a line:

    group File  key 2600

    table Files  status
      key       Index            uint32
      column    FileName         text 1..255
    scalar  FileSystemQuotaSize  uint32  status
    command Delete
      argument  FileName         text 1..255
    reserve 4
    common

Every table, key, column, scalar and command takes the next number, through all groups in the order of their
keys; an argument takes none, and "reserve n" leaves n numbers without an object. "common" stands for the four
objects that every group ends with.

So a new setting is one line more, best at the end of its table or before "common". Settings are saved by name, and
nothing outside the process knows the numbers; but peers ask by place. In the middle the line needs a place of its own,
and the line after it the one that it has had:

    scalar  First    int32
    scalar  New      int32  @150
    scalar  Second   int32  @200

Types     text, int32, uint32, uint64 (with lengths or ranges: 0, 64..4096), oid, enum Name 1, Other 2,
          onoff, action Delete, or a name given by "type Name enum ..." earlier in the file.
Default   = value. Without one the object has none, which is not the same as = "".
Access    read-write and saved, or: volatile (not saved), status (read-only, not saved; on a table: all
          its columns), writable (a column of a status table that takes values, not saved).
Rights    admin (only administrators write or run it), secret (nor does anybody else read it). Who may not write a
          password does not choose where it is sent either.
Place     @200.100 below the group's own, for a column the last arc only. Without it: 100 after the
          object before. Places rise with the lines.
Tables    max n (rows), deletable (rows may be deleted from outside).

A line that ends in a comma goes on in the next one; # begins a comment.

What no group of the gateway uses, but the model knows:

    table T  augments Other     has the rows and the keys of Other
    table T  insert write       a write makes a missing row; read, access (both), none (not even on request),
                                manage (on request only, as when nothing is said)
    key Other.Index             the key is a column of another table of the group, and takes no number
    column C int32 1..9  adjust write
                                a written value outside becomes the nearest; "adjust read": only when read
"""

import os
import re
from dataclasses import dataclass, field

ROOT = (1, 3, 6, 1, 4, 1, 32473, 1000, 100, 200, 100)

TOKEN = re.compile(r'\s*(#.*|"(?:[^"\\]|\\.)*"|[,=]|[^\s,="]+|\S)')
RANGE = re.compile(r'(-?\d+)(?:\.\.(-?\d+))?$')
NAME = re.compile(r'[A-Za-z][A-Za-z0-9]*$')

BOUNDS = {'int32': (-2**31, 2**31 - 1), 'uint32': (0, 2**32 - 1), 'uint64': (0, 2**64 - 1), 'text': (0, 65535)}
ON_OFF = [('Disable', 0), ('Enable', 1)]
INSERTION = ['none', 'manage', 'read', 'access', 'write']
ADJUST = {'write': 1, 'read': 3}
RIGHTS = {'admin': 1, 'secret': 3}

COMMON = '''
scalar MinSeverity  enum Disable 0, Debug 100, Info 200, Warning 300, Error 400, Critical 500 = Warning @60010.100
scalar NeedRestartInfo  enum No 0, Yes 100  status  @60020.100
command LockConfig    status  @60100
command UnlockConfig  status  @60110
'''


class DefinitionError(Exception):
    pass


@dataclass
class Type:
    name: str                                     # text, int32, uint32, uint64 or oid
    ranges: list = field(default_factory=list)    # of (lowest, highest)
    symbols: list = field(default_factory=list)   # of (symbol, value)
    default: object = None

    def accepts(self, value):
        measure = len(value) if self.name in ('text', 'oid') else value
        low, high = BOUNDS.get(self.name, (0, 128))
        return low <= measure <= high and (not self.ranges or any(a <= measure <= b for a, b in self.ranges))


@dataclass
class Object:
    kind: str                 # table, column, scalar, command or argument; a key is a column of its table's keys
    name: str                 # without the group's name
    line: int
    type: Type = None
    number: int = 0
    oid: tuple = ()
    access: str = ''          # '', volatile, status or writable
    rights: int = 0           # what only administrators may: 1 write or run, 2 read
    adjust: int = 0
    table: 'Object' = None    # of a column
    own_name: str = ''        # of a column: without the table's name
    is_key: bool = False
    keys: list = field(default_factory=list)         # of a table
    columns: list = field(default_factory=list)      # of a table, without the keys
    arguments: list = field(default_factory=list)    # of a command
    rows: int = -1
    deletable: bool = False
    insertion: int = 1
    augments: 'Object' = None


@dataclass
class Group:
    name: str
    key: int
    path: str
    last: int = 0
    objects: list = field(default_factory=list)


class Words:
    """The words of one line, taken from left to right."""

    def __init__(self, text):
        self.words = [word for word in TOKEN.findall(text) if not word.startswith('#')]

    def peek(self):
        return self.words[0] if self.words else ''

    def take(self, what='a word'):
        if not self.words:
            raise DefinitionError(f'{what} is missing')
        return self.words.pop(0)

    def accept(self, word):
        if self.peek() != word:
            return False
        self.words.pop(0)
        return True

    def name(self):
        word = self.take('a name')
        if not NAME.match(word):
            raise DefinitionError(f'"{word}" is no name')
        return word

    def number(self):
        word = self.take('a number')
        try:
            return int(word)
        except ValueError:
            raise DefinitionError(f'"{word}" is no number') from None


class Reader:
    """Reads one file; what is wrong in it goes to errors as "file:line: text"."""

    def __init__(self, path, errors):
        self.path = path
        self.errors = errors
        self.group = None
        self.types = {}
        self.names = {}
        self.next = 1
        self.table = None
        self.command = None
        self.last_arcs = ()    # of the object before, below the group
        self.line = 0

    def read(self):
        with open(self.path, encoding='utf-8') as file:
            pending = ''
            for number, text in enumerate(file, 1):
                self.line = self.line if pending else number
                pending += text
                words = Words(pending)
                if words.words and words.words[-1] == ',':
                    continue
                pending = ''
                self.guarded(words)
        if pending:
            self.error('the last line goes on, but the file ends')
        if not self.group:
            self.error('there is no group line')
        else:
            self.group.last = self.next - 1
        return self.group

    def error(self, text):
        self.errors.append(f'{self.path}:{self.line}: {text}')

    def guarded(self, words):
        try:
            if words.words:
                self.statement(words.take(), words)
                if words.words:
                    raise DefinitionError(f'"{words.peek()}" is not understood here')
        except DefinitionError as error:
            self.error(error)

    def statement(self, word, words):
        if word == 'group':
            self.read_group(words)
        elif not self.group:
            raise DefinitionError('the first line must name the group')
        elif word == 'type':
            name = words.name()
            self.types[name] = self.read_type(words)
        elif word == 'reserve':
            self.next += words.number()
        elif word == 'common':
            for text in COMMON.strip().splitlines():
                self.guarded(Words(text))
        elif word in ('table', 'key', 'column', 'scalar', 'command', 'argument'):
            self.read_object(word, words)
        else:
            raise DefinitionError(f'"{word}" begins no line')

    def read_group(self, words):
        if self.group:
            raise DefinitionError('a file holds one group')
        name = words.name()
        key = words.number() if words.accept('key') else 0
        if not key:
            raise DefinitionError('a group line reads: group Name  key 100')
        self.group = Group(name, key, self.path)
        if os.path.basename(self.path) != f'{name}.def':
            raise DefinitionError(f'group {name} belongs into {name}.def')

    def read_object(self, kind, words):
        if kind == 'key' and '.' in words.peek():
            return self.need_table().keys.append(words.take())  # Found when all files are read.
        entry = Object(kind, words.name(), self.line)
        if kind == 'argument':
            if not self.command:
                raise DefinitionError('an argument follows its command')
            if any(other.name.lower() == entry.name.lower() for other in self.command.arguments):
                raise DefinitionError(f'argument {entry.name} is there twice')
            self.command.arguments.append(entry)
        else:
            self.place(entry)

        # The object has its number by now, so that one fault in a line is reported as one.
        if kind not in ('table', 'command'):
            entry.type = self.read_type(words)
        arcs = self.read_options(entry, words)
        if kind != 'argument':
            self.set_oid(entry, arcs)

    def need_table(self):
        if not self.table:
            raise DefinitionError('a key or column follows its table')
        return self.table

    def place(self, entry):
        entry.number = self.next
        self.next += 1
        if entry.kind in ('key', 'column'):
            table = self.need_table()
            entry.is_key = entry.kind == 'key'
            if entry.is_key and table.columns:
                self.error('the keys come before the other columns')
            (table.keys if entry.is_key else table.columns).append(entry)
            entry.kind, entry.table, entry.own_name = 'column', table, entry.name
            entry.name = table.name + entry.name
            entry.access = 'status' if entry.is_key else table.access
        else:
            self.table = entry if entry.kind == 'table' else None
            self.command = entry if entry.kind == 'command' else None
        self.group.objects.append(entry)
        first = self.names.setdefault(entry.name.lower(), self.line)
        if first != self.line:
            self.error(f'{self.group.name}{entry.name} is already defined in line {first}')

    def read_type(self, words):
        word = words.take('the type')
        if word in self.types:
            known = self.types[word]
            kind = Type(known.name, known.ranges, known.symbols, known.default)
        elif word in ('onoff', 'action', 'enum'):
            kind = Type('int32', symbols=ON_OFF)
            if word == 'action':
                kind = Type('int32', symbols=[('noOp', 0), (words.take('the action'), 10)], default=0)
            elif word == 'enum':
                kind.symbols = [(unquote(words.take('a symbol')), words.number())]
                while words.accept(','):
                    kind.symbols.append((unquote(words.take('a symbol')), words.number()))
            for part in zip(*((symbol.lower(), value) for symbol, value in kind.symbols)):
                if len(set(part)) < len(part):
                    raise DefinitionError('a symbol or a value is there twice')
            kind.ranges = [(value, value) for _, value in kind.symbols]
        elif word in BOUNDS or word == 'oid':
            kind = Type(word)
            while match := RANGE.match(words.peek()):
                words.take()
                low, high = int(match[1]), int(match[2] or match[1])
                if word == 'oid' or not BOUNDS[word][0] <= low <= high <= BOUNDS[word][1]:
                    raise DefinitionError(f'{match[0]} is no range of {word}')
                kind.ranges.append((low, high))
                if not words.accept(','):
                    break
        else:
            raise DefinitionError(f'there is no type "{word}"')
        if len(kind.ranges) > 255:
            raise DefinitionError('more than 255 ranges or symbols')
        if words.accept('='):
            kind.default = self.read_default(kind, words.take('the default'))
        return kind

    @staticmethod
    def read_default(kind, word):
        if kind.symbols:
            value = dict(kind.symbols).get(unquote(word))
            if value is None:
                raise DefinitionError(f'the default {word} is not among the symbols')
            return value
        if kind.name == 'text':
            if not word.startswith('"'):
                raise DefinitionError(f'the default {word} needs quotes')
            value = unquote(word).encode()
            if len(value) > 255:
                raise DefinitionError('a default text has at most 255 bytes')
        elif kind.name == 'oid':
            value = tuple(map(int, word.split('.'))) if re.match(r'\d+(\.\d+)*$', word) else None
        else:
            value = int(word) if re.match(r'-?\d+$', word) else None
        if value is None or not kind.accepts(value):
            raise DefinitionError(f'the default {word} is outside the range')
        return value

    def read_options(self, entry, words):
        arcs = None
        while words.words:
            word = words.take()
            if word.startswith('@'):
                arcs = tuple(int(arc) if arc.isdigit() else -1 for arc in word[1:].split('.'))
                if not all(0 <= arc <= 65535 for arc in arcs):
                    raise DefinitionError(f'{word} is no place')
            elif word in ('volatile', 'status', 'writable') and not entry.is_key and entry.kind != 'argument':
                entry.access = word
            elif word in RIGHTS and not entry.is_key and entry.kind != 'argument':
                entry.rights = RIGHTS[word]
            elif word == 'adjust' and entry.type and words.peek() in ADJUST:
                entry.adjust = ADJUST[words.take()]
            elif word == 'max' and entry.kind == 'table':
                entry.rows = words.number()
            elif word == 'deletable' and entry.kind == 'table':
                entry.deletable = True
            elif word == 'insert' and entry.kind == 'table' and words.peek() in INSERTION:
                entry.insertion = INSERTION.index(words.take())
            elif word == 'augments' and entry.kind == 'table':
                entry.augments = words.name()
            else:
                raise DefinitionError(f'"{word}" is not understood here')
        return arcs

    def set_oid(self, entry, arcs):
        base = (*ROOT, self.group.key, 1)
        if entry.kind == 'column':
            if arcs and len(arcs) != 1:
                raise DefinitionError('a column has one arc of its own')
            columns = entry.table.keys + entry.table.columns
            before = max((other.oid[-1] for other in columns if isinstance(other, Object) and other.oid), default=0)
            arcs = arcs or (before + 100,)
            entry.oid = entry.table.oid + (1,) + arcs
            rises = arcs[0] > before
        else:
            before = self.last_arcs
            arcs = arcs or (*before[:-1], before[-1] + 100 if before else 100)
            entry.oid = base + arcs
            rises = arcs > before and (not before or arcs[:len(before)] != before)
            self.last_arcs = arcs
        if not rises:
            raise DefinitionError(f'the place @{".".join(map(str, arcs))} does not rise')


def unquote(word):
    if not word.startswith('"'):
        return word
    if len(word) < 2:
        raise DefinitionError('a quote is not closed')
    return re.sub(r'\\(.)', lambda match: {'n': '\n', 't': '\t', 'r': '\r'}.get(match[1], match[1]), word[1:-1])


def read_groups(paths):
    """Answers the groups in the order of their numbers, and what is wrong in them."""
    errors = []
    groups = [group for path in paths if (group := Reader(str(path), errors).read())]
    groups.sort(key=lambda group: group.key)
    for before, group in zip(groups, groups[1:]):
        if group.key == before.key:
            errors.append(f'{group.path}:1: {group.name} has the key of {before.name}')
        for entry in group.objects:
            entry.number += before.last
        group.last += before.last
    link_tables(groups, errors)
    return groups, errors


def link_tables(groups, errors):
    """Finds the tables and columns of other tables that augmenting tables and foreign keys name."""
    every = {group.name + entry.name: entry for group in groups for entry in group.objects}
    for group in groups:
        for table in (entry for entry in group.objects if entry.kind == 'table'):
            if table.augments:
                table.augments = every.get(group.name + table.augments)
                table.keys = list(table.augments.keys) if table.augments else []
            table.keys = [every.get(group.name + key.replace('.', '')) if isinstance(key, str) else key
                          for key in table.keys]
            if not table.keys or not all(table.keys):
                errors.append(f'{group.path}:{table.line}: table {table.name} has no key, or one that does not exist')


def totals(groups):
    objects = [entry for group in groups for entry in group.objects]
    columns = [entry for entry in objects if entry.kind == 'column']
    count = {kind: sum(entry.kind == kind for entry in objects) for kind in ('table', 'scalar', 'command')}
    types = {kind: sum(entry.type.name == kind for entry in columns if entry.type)
             for kind in ('int32', 'text', 'uint32', 'uint64')}
    return {'tables': count['table'], 'columns': len(columns), **types, 'keys': sum(entry.is_key for entry in columns),
            'scalars': count['scalar'], 'commands': count['command'],
            'last': max((group.last for group in groups), default=0)}
