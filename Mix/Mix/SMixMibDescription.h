#pragma once

#include <cstdint>
#include <span>

namespace JxTech
{

// The description of all configuration objects, made by the build from the definition files.
//
// Each buffer begins with its own size in bytes. Numbers are big-endian and not aligned. Offsets count from
// the start of the buffer that they point into; 0 means that there is nothing. Objects are known by number,
// from 1. A list is a count (8 bits) and that many object numbers (16 bits each).
//
// Info record: flags (32 bits), then by kind
//   columnar  identifier, OID node, ranges, default (32 bits each), table (16)
//   scalar    identifier, OID node, ranges, default
//   table     identifier, augmented table (16), list of augmenting tables, list of columnars without the keys,
//             list of keys, list of tables with keys of this one, most rows (16, -1: no limit)
//   command   identifier, OID node, argument records, their count (8)
//   argument  name (ends in NUL, in this buffer), ranges, default
// Flags, from bit 0: value type (3 bits), default is a vector (1), persistence (2: 0 none, 1 saved, 2 volatile),
// access (3: 0 none, 1 read, 2 write), rows deletable (1), row insertion rule (3), kind (3), out of range (2),
// SNMP syntax (4), what only administrators may (2: 1 write or run, 2 read).
// Ranges: a count (8 bits), then the lowest and highest of each in the type of the value; 16 bits for lengths.
// Default: the value; a text after its length (8 bits), an OID after its number of arcs (8 bits).
//
// Identifier record: the object's number as number / 255 + 1 and number % 255 + 1, so that no byte but the last
// is 0; the lengths of the group's name and of the rest; both names; a NUL. Sorted without regard to case by
// the group's name, then by the rest.
//
// OID node: arc (16 bits), parent node (32), count of children (8), then the children in the order of their
// arcs (32 each) or, when there are none, the object's number (16). The root's offset follows the buffer's size.
struct SMixMibDescription
{
    struct SSymbol
    {
        int32_t nValue;
        const char* pszSymbol;
    };

    // The symbols uFirst to uFirst + uCount - 1 are those of an object, or of an argument of a command.
    struct SEnumeration
    {
        uint16_t uObject;
        uint16_t uFirst;
        uint16_t uCount;
    };
    struct SArgumentEnumeration
    {
        uint16_t uCommand;
        uint16_t uPosition;
        uint16_t uFirst;
        uint16_t uCount;
    };

    std::span<const uint8_t> ObjectOffsets; // The info record of object i: 32 bits at 4 * i.
    std::span<const uint8_t> Identifiers;
    std::span<const uint8_t> ObjectInfo;
    std::span<const uint8_t> Oids;
    std::span<const SEnumeration> Enumerations; // Sorted by object.
    std::span<const SSymbol> Symbols;
    std::span<const SArgumentEnumeration> ArgumentEnumerations; // Sorted by command, then position.
    std::span<const SSymbol> ArgumentSymbols;
};

} // namespace JxTech
