"""Writes the description tables. Their format is told in Mix/SMixMibDescription.h."""

import struct

KINDS = {'column': 0, 'scalar': 1, 'table': 2, 'command': 3, 'argument': 4}
VALUE_TYPES = {'int32': 0, 'text': 1, 'oid': 2, 'uint32': 3, 'uint64': 4}
SNMP_SYNTAX = {'int32': 0, 'text': 1, 'oid': 2, 'uint32': 10, 'uint64': 9}
RANGE_FORMAT = {'int32': '>ii', 'text': '>HH', 'uint32': '>II', 'uint64': '>QQ'}
PERSISTENCE = {'': 1, 'volatile': 2, 'status': 2, 'writable': 2}
ACCESS = {'': 2, 'volatile': 2, 'status': 1, 'writable': 2}


def columns_in_order(table):
    """The order in which a new row gets its cells: by the last arc as text, backwards."""
    return sorted(table.columns, key=lambda column: str(column.oid[-1]), reverse=True)


class Buffer:
    def __init__(self):
        self.data = bytearray(4)

    def add(self, data):
        offset = len(self.data)
        self.data += data
        return offset

    def finished(self):
        struct.pack_into('>I', self.data, 0, len(self.data))
        return bytes(self.data)


def identifiers(groups):
    """Answers the buffer and the offset of each object's record."""
    names = [(group.name, entry.name, entry.number) for group in groups for entry in group.objects]
    names.sort(key=lambda name: (name[0].lower(), name[1].lower()))
    buffer, offsets = Buffer(), {}
    for prefix, rest, number in names:
        head = bytes((number // 255 + 1, number % 255 + 1, len(prefix), len(rest)))
        offsets[number] = buffer.add(head + (prefix + rest).encode() + b'\0')
    return buffer.finished(), offsets


def oid_tree(objects):
    """Answers the buffer and the offset of each leaf."""
    root = {}
    for entry in objects:
        if entry.kind != 'table':
            node = root
            for arc in entry.oid[:-1]:
                node = node.setdefault(arc, {})
            node[entry.oid[-1]] = entry.number

    placed, leaves, end = [], {}, 8

    def place(arc, node):  # Answers the node's offset; children lie before their parent.
        nonlocal end
        children = [place(*child) for child in sorted(node.items())] if isinstance(node, dict) else []
        offset = end
        placed.append((offset, arc, node, children))
        end += 7 + (4 * len(children) or 2)
        return offset

    top = place(*next(iter(root.items())))
    parents = {child: offset for offset, _, _, children in placed for child in children}
    buffer = Buffer()
    buffer.add(struct.pack('>I', top))
    for offset, arc, node, children in placed:
        buffer.add(struct.pack('>HIB', arc, parents.get(offset, 0), len(children)))
        buffer.add(struct.pack(f'>{len(children)}I', *children) if children else struct.pack('>H', node))
        if not children:
            leaves[node] = offset
    return buffer.finished(), leaves


def flags(entry):
    value = KINDS[entry.kind] << 13 | entry.adjust << 16 | entry.rights << 22
    if entry.type:
        value |= VALUE_TYPES[entry.type.name] | SNMP_SYNTAX[entry.type.name] << 18
    if entry.kind == 'table':
        value |= PERSISTENCE['status'] << 4 | entry.deletable << 9 | entry.insertion << 10
    elif entry.kind != 'argument':
        value |= PERSISTENCE[entry.access] << 4 | ACCESS[entry.access] << 6
    return struct.pack('>I', value)


def ranges_and_default(buffer, kind):
    ranges = default = 0
    if kind.ranges:
        pack = RANGE_FORMAT[kind.name]
        ranges = buffer.add(bytes([len(kind.ranges)]) + b''.join(struct.pack(pack, *pair) for pair in kind.ranges))
    if kind.default is not None:
        if kind.name == 'text':
            data = bytes([len(kind.default)]) + kind.default
        elif kind.name == 'oid':
            data = struct.pack(f'>B{len(kind.default)}I', len(kind.default), *kind.default)
        else:
            data = struct.pack(RANGE_FORMAT[kind.name][:2], kind.default)
        default = buffer.add(data)
    return struct.pack('>II', ranges, default)


def object_list(buffer, objects):
    return buffer.add(struct.pack(f'>B{len(objects)}H', len(objects), *(entry.number for entry in objects))) if objects else 0


def object_info(objects, last, names, leaves):
    """Answers the info buffer and the offsets of the records in it."""
    buffer, offsets = Buffer(), [0] * (last + 1)
    tables = [entry for entry in objects if entry.kind == 'table']
    for entry in objects:
        record = flags(entry) + struct.pack('>I', names[entry.number])
        if entry.kind == 'table':
            augmenting = [table for table in tables if table.augments is entry]
            referring = [table for table in tables if table is not entry and not table.augments
                         and any(key.table is entry for key in table.keys)]
            record += struct.pack('>HIIIIh', entry.augments.number if entry.augments else 0,
                                  object_list(buffer, augmenting), object_list(buffer, columns_in_order(entry)),
                                  object_list(buffer, entry.keys), object_list(buffer, referring), entry.rows)
        elif entry.kind == 'command':
            arguments = []
            for argument in entry.arguments:
                name = buffer.add(argument.name.encode() + b'\0')
                arguments.append(flags(argument) + struct.pack('>I', name) + ranges_and_default(buffer, argument.type))
            first = buffer.add(b''.join(arguments)) if arguments else 0
            record += struct.pack('>IIB', leaves[entry.number], first, len(arguments))
        else:
            record += struct.pack('>I', leaves[entry.number]) + ranges_and_default(buffer, entry.type)
            if entry.kind == 'column':
                record += struct.pack('>H', entry.table.number)
        offsets[entry.number] = buffer.add(record)
    offsets[0] = 4 * len(offsets)
    return buffer.finished(), struct.pack(f'>{len(offsets)}I', *offsets)


def enumerations(owners):
    """Answers where each owner's symbols lie, and the symbols; equal enumerations share theirs."""
    symbols, known, places = [], {}, []
    for owner, kind in owners:
        if kind and kind.symbols:
            key = tuple(kind.symbols)
            if key not in known:
                known[key] = len(symbols)
                symbols += kind.symbols
            places.append((*owner, known[key], len(key)))
    return places, symbols


def description(groups):
    objects = [entry for group in groups for entry in group.objects]
    names, name_offsets = identifiers(groups)
    oids, leaves = oid_tree(objects)
    info, offsets = object_info(objects, groups[-1].last, name_offsets, leaves)
    places, symbols = enumerations(((entry.number,), entry.type) for entry in objects)
    argument_places, argument_symbols = enumerations(
        ((entry.number, position), argument.type)
        for entry in objects for position, argument in enumerate(entry.arguments))
    return {
        'g_aunMixMibObjectOffsetBuffer': offsets,
        'g_aunMixMibObjectIdentifierBuffer': names,
        'g_aunMixMibObjectInfoBuffer': info,
        'g_aunMixMibOIDBuffer': oids,
        'g_astEnumMixIdOffsetAndLength': places,
        'g_astEnumValueAndSymbol': symbols,
        'g_astEnumCmdArgsMixIdOffsetAndLength': argument_places,
        'g_astEnumCmdArgsValueAndSymbol': argument_symbols,
    }


TYPES = ['const uint8_t', 'const uint8_t', 'uint8_t', 'const uint8_t', 'const SMixMibDescription::SEnumeration',
         'const SMixMibDescription::SSymbol', 'const SMixMibDescription::SArgumentEnumeration',
         'const SMixMibDescription::SSymbol']


def header(name):
    return f'''#pragma once

#include "Mix/SMixMibDescription.h"

namespace JxTech
{{

extern const SMixMibDescription g_st{name};

}} // namespace JxTech
'''


def source(groups, name):
    tables = description(groups)
    text = [f'#include "{name}.h"', '', 'namespace JxTech', '{', 'namespace', '{', '']
    for ctype, (table, rows) in zip(TYPES, tables.items()):
        if not rows:
            tables[table] = None
            continue
        text.append(f'{ctype} {table}[] = {{')
        if isinstance(rows, bytes):
            text += [','.join(map(str, rows[i:i + 40])) + ',' for i in range(0, len(rows), 40)]
        else:
            text += ['{' + ', '.join(quoted(field) for field in (row if isinstance(row[0], int) else row[::-1])) + '},'
                     for row in rows]
        text += ['};', '']
    fields = ', '.join(table if rows else '{}' for table, rows in tables.items())
    text += ['} // namespace', '', f'const SMixMibDescription g_st{name} = {{{fields}}};', '', '} // namespace JxTech', '']
    return '\n'.join(text)


def quoted(field):
    return str(field) if isinstance(field, int) else '"' + field.replace('\\', '\\\\').replace('"', '\\"') + '"'
