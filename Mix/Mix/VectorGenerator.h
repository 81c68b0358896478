#pragma once

#include "Mix/CMixMibInformation.h"

// One line of text for a row or a command: "AddSubnet Network=lan1 StartAddress=10.0.0.10 -Force".
namespace JxTech
{

// What the line may name: the elements of an object, which are the key columns of a table or the arguments of a
// command.
class ICommandDatabase
{
public:
    SUnalignedUInt16 GetObjectIndex(const char* pszModuleIdentifier, const char* pszIdentifier); // 0: none.
    virtual int GetElementCount(SUnalignedUInt16 uObject) = 0;
    virtual int GetElementPosition(SUnalignedUInt16 uObject, const char* pszName) = 0; // -1: none.
    // A value of the element's type in any case; *pbHasDefault tells whether it may stand for one that is not given.
    virtual JxResult GetElementDefault(SUnalignedUInt16 uObject, int nPosition, CMixValue* pValue,
                                       bool* pbHasDefault) = 0;
    virtual ~ICommandDatabase() = default;
};

// The key columns of the system's tables, by their names without the table's.
class CMixColumnarDatabase : public ICommandDatabase
{
public:
    int GetElementCount(SUnalignedUInt16 uObject) override;
    int GetElementPosition(SUnalignedUInt16 uObject, const char* pszName) override;
    JxResult GetElementDefault(SUnalignedUInt16 uObject, int nPosition, CMixValue* pValue, bool* pbHasDefault) override;
};

// The arguments of the system's commands.
class CMixCommandDatabase : public ICommandDatabase
{
public:
    int GetElementCount(SUnalignedUInt16 uObject) override;
    int GetElementPosition(SUnalignedUInt16 uObject, const char* pszName) override;
    JxResult GetElementDefault(SUnalignedUInt16 uObject, int nPosition, CMixValue* pValue, bool* pbHasDefault) override;
};

// Finds the object that the first word names, and fills a value for each of its elements: as written, or its default.
// "-Name" is Name=1. The text is changed. With bAllowSymbols a number may be a symbol, which stays text.
// resFE_UNEXPECTED for whatever is wrong; the object may be known by then. When nothing is wrong but that a value is
// missing, *puMissing is the position of the first such element.
JxResult VectorGenerator(const char* pszModuleIdentifier, char* pszText, ICommandDatabase& rDatabase,
                         bool bAllowSymbols, SUnalignedUInt16& ruObject, CVector<CMixValue>& rvecValues,
                         unsigned* puMissing = nullptr);

} // namespace JxTech
