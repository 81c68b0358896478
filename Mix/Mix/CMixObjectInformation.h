#pragma once

#include "Mix/CMixValue.h"
#include "Mix/SMixMibDescription.h"

#include <iterator>
#include <optional>

namespace JxTech
{

class CMixMibInformation;

// The number of a configuration object, from 1; 0 is no object.
using SUnalignedUInt16 = uint16_t;

enum EMixObjectType : uint8_t
{
    eMIX_OT_COLUMNAR = 0,
    eMIX_OT_SCALAR = 1,
    eMIX_OT_TABLE = 2,
    eMIX_OT_COMMAND = 3,
    eMIX_OT_COMMAND_ARGUMENT = 4,
    eMIX_OT_NONE = 7 // There is no such object.
};

enum EMixAccess : uint8_t
{
    eMIX_ACCESS_NONE = 0,
    eMIX_ACCESS_READ = 1,
    eMIX_ACCESS_READ_WRITE = 2,
    eMIX_ACCESS_READ_CREATE = 3
};

enum EMixPersistence : uint8_t
{
    eMIX_PERSISTENCE_NONE = 0,
    eMIX_PERSISTENCE_SAVED = 1,
    eMIX_PERSISTENCE_VOLATILE = 2
};

// Who may make a missing row of a table.
enum EMixRowInsertion : uint8_t
{
    eMIX_INSERTION_REFUSED = 0,
    eMIX_INSERTION_REQUESTED = 1, // On request only.
    eMIX_INSERTION_READ = 2,      // Also whoever reads a value in it,
    eMIX_INSERTION_READ_WRITE = 3,
    eMIX_INSERTION_WRITE = 4 // or writes one.
};

// What becomes of a value outside all ranges of its object.
enum EMixOutOfRange : uint8_t
{
    eMIX_OUT_OF_RANGE_REFUSED = 0,
    eMIX_OUT_OF_RANGE_ADJUST_WRITTEN = 1, // It becomes the nearest one that is allowed.
    eMIX_OUT_OF_RANGE_ADJUST_READ = 2     // It is taken as it is, and adjusted when it is read.
};

// The numbers of some objects, as the description lists them.
class CMixObjectList
{
public:
    class CIterator
    {
    public:
        using iterator_category = std::input_iterator_tag;
        using value_type = SUnalignedUInt16;
        using difference_type = std::ptrdiff_t;
        using pointer = void;
        using reference = SUnalignedUInt16;

        explicit CIterator(const uint8_t* pu) : m_pu(pu) {}
        SUnalignedUInt16 operator*() const { return static_cast<SUnalignedUInt16>(m_pu[0] << 8 | m_pu[1]); }
        CIterator& operator++()
        {
            m_pu += 2;
            return *this;
        }
        bool operator==(const CIterator&) const = default;

    private:
        const uint8_t* m_pu;
    };

    explicit CMixObjectList(const uint8_t* puList) : m_puList(puList) {} // Null: an empty list.

    unsigned GetSize() const { return m_puList == nullptr ? 0 : m_puList[0]; }
    bool IsEmpty() const { return GetSize() == 0; }
    SUnalignedUInt16 operator[](unsigned uIndex) const
    {
        return *CIterator(m_puList + 1 + 2 * uIndex);
    } // Within the size.
    CIterator begin() const { return CIterator(m_puList == nullptr ? nullptr : m_puList + 1); }
    CIterator end() const { return CIterator(m_puList == nullptr ? nullptr : m_puList + 1 + 2 * GetSize()); }
    // The place of an object in the list; the size when it is not there.
    unsigned Find(SUnalignedUInt16 uObject) const;

private:
    const uint8_t* m_puList;
};

// What one object, or one argument of a command, is: a small value to pass around, valid as long as the
// CMixMibInformation that it comes from.
//
// A question that does not fit the kind of the object is answered with nothing.
class CMixObjectInformation
{
public:
    EMixObjectType GetObjectType() const { return static_cast<EMixObjectType>(GetFlags(13, 3)); }
    bool IsScalarOrColumnar() const { return GetObjectType() == eMIX_OT_SCALAR || GetObjectType() == eMIX_OT_COLUMNAR; }
    SUnalignedUInt16 GetObjectIndex() const { return m_uObject; } // Of an argument: the command's.
    EMixValueType GetValueType() const { return static_cast<EMixValueType>(GetFlags(0, 3)); }
    // The number by which the SNMP agent knows the type (0 INTEGER, 1 OCTET STRING, 2 OBJECT IDENTIFIER,
    // 3 IpAddress, 4 Counter32, 5 Gauge32, 6 TimeTicks, 8 Counter64, 9 Unsigned32).
    unsigned GetValueTypeSnmp() const;
    EMixAccess GetMaxAccessRule() const { return static_cast<EMixAccess>(GetFlags(6, 3)); }
    bool IsReadable() const
    {
        return GetMaxAccessRule() == eMIX_ACCESS_READ || GetMaxAccessRule() == eMIX_ACCESS_READ_WRITE;
    }
    bool IsWritable() const
    {
        return GetMaxAccessRule() == eMIX_ACCESS_READ_WRITE || GetMaxAccessRule() == eMIX_ACCESS_READ_CREATE;
    }
    bool IsForAdmins() const { return GetFlags(22, 1) != 0; } // Only they write or run it.
    bool IsSecret() const { return GetFlags(23, 1) != 0; }    // Only they read it.
    EMixPersistence GetPersistenceType() const { return static_cast<EMixPersistence>(GetFlags(4, 2)); }
    EMixOutOfRange GetOutOfRangeType() const;

    // "Pcm" and "Restart" of PcmRestart. An argument has no module.
    std::string_view GetModuleIdentifier() const;
    std::string_view GetIdentifier() const;
    std::string_view GetFullIdentifier() const; // Both.

    // Writes the arcs and answers their count; 0 when there is no OID, as for tables, or no room.
    unsigned GetOID(std::span<uint32_t> arcs) const;

    // Columnars.
    SUnalignedUInt16 GetTable() const;

    // Tables.
    CMixObjectList GetIndexes() const;   // The key columns, in the order of the key.
    CMixObjectList GetColumnars() const; // The others, in the order in which a new row gets its values.
    SUnalignedUInt16 GetAugmentsTable() const;
    CMixObjectList GetAugmentedByTables() const;
    CMixObjectList GetIndexedByTables() const; // Those with key columns of this one.
    unsigned GetMaxRowCount() const;           // 65535 when nothing else is said.
    bool GetRowDeletionRule() const { return GetFlags(9, 1) != 0; }
    EMixRowInsertion GetRowInsertionRule() const { return static_cast<EMixRowInsertion>(GetFlags(10, 3)); }

    // Commands.
    unsigned GetArgumentCount() const;
    CMixObjectInformation GetArgument(unsigned uPosition) const; // Of the kind eMIX_OT_NONE past the last.

    // The allowed values; for text the allowed lengths. Without ranges every value of the type is.
    bool IsWithinRanges(const CMixValue* pValue) const;
    // The value itself, or the nearest allowed number; of two as near the one of the earlier range. False for a
    // type that has no nearest value. pResult may be pValue.
    bool UpdateToNearestRange(const CMixValue* pValue, CMixValue* pResult) const;
    // The length that every text of the object has, if there is one.
    std::optional<unsigned> GetFixedLength() const;

    // False, and the value stays, when there is none. bMinimumIfNone: then the smallest allowed value.
    bool GetDefaultValue(CMixValue* pValue, bool bMinimumIfNone) const;

    // The symbols of an enumerated object.
    std::span<const SMixMibDescription::SSymbol> GetSymbols() const;
    // The same as two value vectors; resFE_INVALID_ARGUMENT when there are none.
    JxResult GetEnumValues(CMixValue& rValues, CMixValue& rSymbols) const;
    // resFE_INVALID_ARGUMENT, and the value stays, when it is no number or symbol of the object.
    JxResult ConvertEnumToSymbol(CMixValue& rValue) const;
    JxResult ConvertEnumToNumerical(CMixValue& rValue) const; // In whatever case the symbol is written.

    // Makes what somebody wants to write a value of the object's type: a symbol, a number, or a text that says it.
    JxResult ConvertWritten(CMixValue& rValue) const;
    // Applies the ranges, and what the object says about values outside, to a value of the object's type.
    JxResult CheckWritten(CMixValue& rValue) const;
    JxResult TakeWritten(CMixValue& rValue) const; // The one, then the other.
    JxResult CheckRead(CMixValue& rValue) const;

private:
    friend class CMixMibInformation;

    CMixObjectInformation(const CMixMibInformation& rMib, const uint8_t* puRecord, SUnalignedUInt16 uObject,
                          uint16_t uPosition = 0)
        : m_pMib(&rMib), m_puRecord(puRecord), m_uObject(uObject), m_uPosition(uPosition)
    {
    }

    struct SRange;

    unsigned GetFlags(unsigned uFirstBit, unsigned uBits) const;
    const uint8_t* GetInfo(unsigned uField) const; // What an offset in the record points at; null for 0.
    const uint8_t* GetName() const;                // The identifier record; null for arguments.
    CMixObjectList GetList(unsigned uField) const
    {
        return CMixObjectList(GetObjectType() == eMIX_OT_TABLE ? GetInfo(uField) : nullptr);
    }
    const uint8_t* GetRanges() const; // The count, then the ranges; null without.
    SRange GetRange(const uint8_t* puRanges, unsigned uIndex) const;
    JxResult GetRangeFailure() const;
    bool GetDescribedDefault(CMixValue& rValue) const;
    void GetMinimum(CMixValue& rValue) const;

    const CMixMibInformation* m_pMib;
    const uint8_t* m_puRecord;
    SUnalignedUInt16 m_uObject;
    uint16_t m_uPosition; // Of an argument.
};

} // namespace JxTech
