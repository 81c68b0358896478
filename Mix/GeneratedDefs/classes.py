"""Writes the header of one group: its object numbers and typed classes, over Mix/GeneratedBases.h."""

import re

from tables import columns_in_order

OWNERS = {'int32': 'Int32', 'uint32': 'UInt32', 'uint64': 'UInt64', 'text': 'String', 'oid': 'OID'}
KEY_TYPES = {'int32': ['int32_t'], 'uint32': ['uint32_t'], 'text': ['const char*', 'const CString*']}


def constant(text):
    return 'e' + text[:1].upper() + re.sub(r'\W', '_', text[1:])


def symbols(kind, prefix=''):
    """The values of an enumeration: "enum { eDisable = 0, eEnable = 1 };"."""
    values = ', '.join(f'{constant(prefix + symbol)} = {value}' for symbol, value in kind.symbols)
    return [f'    enum : int32_t {{ {values} }};'] if values else []


def derived(name, base, body=()):
    text = [f'class {name} : public {base}']
    return [*text, '{', 'public:', *body, '};'] if body else [text[0] + ' {};']


def command(group, entry):
    body = []
    if entry.arguments:
        body = [f'    enum : unsigned {{ {", ".join(constant(argument.name) for argument in entry.arguments)} }};']
        for argument in entry.arguments:
            body += symbols(argument.type, argument.name)
    name = f'CMixOwnerCommand_{group.name}_{entry.name}'
    return (derived(name, f'CMixNumberedCommand<{entry.number}>', body)
            + derived(f'{name}Ptr', f'CMixNumberedCommandPtr<{entry.number}>', body))


def table(group, entry):
    suffix = f'{group.name}_{entry.name}'
    columns = entry.keys + columns_in_order(entry)
    text = []
    for column in entry.keys + entry.columns:
        text += derived(f'CMixOwnerColumnar_{suffix}_{column.own_name}', f'CMixOwner{OWNERS[column.type.name]}Columnar',
                       symbols(column.type))

    row = f'CMixOwnerRow_{suffix}'
    text += [f'class {row} : public CMixNumberedRow<{row}>', '{', 'public:',
             '    using CMixNumberedRow::CMixNumberedRow;',
             f'    static constexpr uint16_t ms_auCOLUMNARS[] = {{{", ".join(str(column.number) for column in columns)}}};',
             '    CMixOwnerColumnarBase* GetColumnar(SUnalignedUInt16 uColumnar) override',
             '    {', '        switch (uColumnar)', '        {',
             *(f'        case {column.number}: return &m_{column.own_name};' for column in columns),
             '        default: return nullptr;', '        }', '    }',
             *(f'    CMixOwnerColumnar_{suffix}_{column.own_name} m_{column.own_name};' for column in columns),
             '};',
             *derived(f'CMixOwnerTable_{suffix}', f'CMixNumberedTable<{row}, {entry.number}>')]

    key = f'CMixKey_{suffix}'
    text += [f'class {key} : public CMixNumberedKey', '{', 'public:',
             f'    {key}() : CMixNumberedKey(SUnalignedUInt16({entry.number})) {{}}',
             f'    explicit {key}(const CMixKey& rKey) : CMixNumberedKey(rKey) {{}}']
    for position, column in enumerate(entry.keys):
        types = KEY_TYPES[column.type.name]
        out = 'CString' if column.type.name == 'text' else types[0]
        text.append(f'    JxResult Get_{column.own_name}({out}* pValue) const {{ return Get({position}, pValue); }}')
        for ctype in types:
            value = 'value->View()' if 'CString' in ctype else 'std::string_view(value)' if 'char' in ctype else 'value'
            text.append(f'    JxResult Set_{column.own_name}({ctype} value) {{ return Set({position}, {value}); }}')
    return text + ['};']


def header(group):
    text = ['#pragma once', '', '#include "Mix/GeneratedBases.h"', '', 'namespace JxTech::MixObject', '{', '']
    text += [f'inline constexpr uint16_t {group.name}{entry.name} = {entry.number};' for entry in group.objects]
    text += ['', '} // namespace JxTech::MixObject', '', 'namespace JxTech', '{', '']
    for entry in group.objects:
        if entry.kind == 'scalar':
            text += derived(f'CMixOwnerScalar_{group.name}_{entry.name}',
                           f'CMixNumberedScalar<CMixOwner{OWNERS[entry.type.name]}Scalar, {entry.number}>',
                           symbols(entry.type))
        elif entry.kind == 'command':
            text += command(group, entry)
        elif entry.kind == 'table':
            text += [*table(group, entry), '']
    return '\n'.join([*text, '} // namespace JxTech', ''])
