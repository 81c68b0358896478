/*
 * Turns the XML of a configuration file or a profile into lists of objects with keys and values.
 * The parser calls back for each element start and end, and the handlers keep the open service,
 * table and row as state, so that a cell knows which row it belongs to. Names are looked up in the
 * configuration model; what it does not know is counted and passed over, not treated as a failure.
 * Read returns once the text is parsed, and the getters then hold the result.
 */
#include "Config/CConfigFileReader.h"

#include "Basic/JxStringFormat.h"
#include "Mix/CMixInitializer.h"
#include "Xml/CXmlParser.h"

#include <string>

namespace JxTech
{

namespace
{

std::string_view Attribute(const CXmlAttributes& rAttributes, std::string_view name)
{
    const char* const pszValue = rAttributes.Find(name);
    return pszValue == nullptr ? std::string_view() : std::string_view(pszValue);
}

bool ReadHex(std::string_view text, std::string& rstrBytes)
{
    JxResult res = resS_OK;
    rstrBytes.resize(text.size() / 2);
    // Two digits make one byte: "0aff" has four characters and gives a buffer of two bytes.
    JxHexStringToByteArray(text.data(), text.size(), reinterpret_cast<uint8_t*>(rstrBytes.data()), rstrBytes.size(),
                           &res);
    return JxSucceeded(res);
}

} // namespace

JxResult CConfigFileReader::Read(std::string_view text)
{
    CXmlParser parser;
    const JxResult res = parser.Parse(this, text);
    // Well-formed XML with another root parses without an error, so the root is checked
    // separately.
    return JxFailed(res) ? res : m_bRootFound ? resS_OK : resFE_UNEXPECTED;
}

void CConfigFileReader::OnRoot(const char* pszName, const CXmlAttributes& rAttributes)
{
    // Set for a wrong root too: the next element must not be taken for the root, and m_bRootFound
    // then keeps the rest out.
    m_bRootRead = true;
    m_bRootFound = std::string_view(pszName) == m_pszRoot;
    CMixValue number;
    if (JxSucceeded(number.ConvertFromText(Attribute(rAttributes, "PrivateEnterpriseNumber"), eMIX_VT_UINT32)))
    {
        m_uPrivateEnterpriseNumber = number.GetUInt32();
    }
}

void CConfigFileReader::EvXmlParserHandlerStartElement(const char* pszName, const CXmlAttributes& rAttributes, size_t)
{
    const std::string_view element(pszName);
    if (!m_bRootRead)
    {
        OnRoot(pszName, rAttributes);
    }
    else if (!m_bRootFound)
    {
        return;
    }
    else if (element == "Service" && m_bProfile)
    {
        m_strService = CString(Attribute(rAttributes, "Name"));
    }
    else if (element == "Default")
    {
        OnValue(m_vecDefaults, FindObject({}, rAttributes), rAttributes);
    }
    else if (element == "Scalar")
    {
        OnValue(m_vecObjects, FindObject({}, rAttributes), rAttributes);
    }
    else if (element == "Table")
    {
        const SUnalignedUInt16 uTable = FindObject({}, rAttributes);
        const CMixObjectInformation table = GetMixObject(uTable);
        // With 0 here the rows of this table are skipped, and their cells with them, since a cell
        // needs an open row.
        m_uTable = table.GetObjectType() == eMIX_OT_TABLE && (m_bProfile || HasSavedRows(table)) ? uTable : 0;
        m_strTable = CString(Attribute(rAttributes, "Name"));
        m_uRows = 0;
    }
    else if (element == "Row" && m_uTable != 0)
    {
        const CString strKey(Attribute(rAttributes, "Key"));
        // The limit is tested before the key, and only accepted rows count: with a maximum of 2, a
        // third good row is refused, but a bad key uses up no place.
        m_bRow = m_uRows < GetMixObject(m_uTable).GetMaxRowCount() &&
                 JxSucceeded(KeyFromText(m_strService, m_uTable, strKey, m_key)) && !m_key.IsEmpty();
        if (m_bRow)
        {
            ++m_uRows;
            // The row itself is an entry with an empty value, ahead of its cells, so a row without
            // cells is kept as well.
            m_vecObjects.Append({m_uTable, m_key, {}});
        }
        else
        {
            JxTrace2(nullptr, g_stMixPersistenceManager, "CConfigFileReader(%p)-%s has no row \"%s\".", this,
                     m_strTable.CStr(), strKey.CStr());
            m_vecRefusedRows.Append(DescribeRow(m_uTable, strKey));
            ++m_uUnknown;
        }
    }
    else if (element == "Cell" && m_bRow)
    {
        // The table's name goes in front: "LinkName" in "NetworkInterfaces" is looked up as
        // "NetworkInterfacesLinkName".
        OnValue(m_vecObjects, FindObject(m_strTable, rAttributes), rAttributes);
    }
}

void CConfigFileReader::EvXmlParserHandlerEndElement(const char* pszName, size_t)
{
    const std::string_view element(pszName);
    if (element == "Row")
    {
        m_bRow = false;
    }
    else if (element == "Table")
    {
        m_uTable = 0;
    }
}

SUnalignedUInt16 CConfigFileReader::FindObject(const CString& rstrPrefix, const CXmlAttributes& rAttributes)
{
    const CString strName = rstrPrefix + CString(Attribute(rAttributes, "Name"));
    const SUnalignedUInt16 uObject =
        CMixManager::Instance()->GetMibInformation().GetObjectIndex(m_strService, strName, false);
    if (uObject == 0)
    {
        JxTrace2(nullptr, g_stMixPersistenceManager, "CConfigFileReader(%p)-%s has no object \"%s\".", this,
                 m_strService.CStr(), strName.CStr());
        ++m_uUnknown;
    }
    return uObject;
}

void CConfigFileReader::OnValue(CVector<SSavedObject>& rvecTo, SUnalignedUInt16 uObject,
                                const CXmlAttributes& rAttributes)
{
    // A profile may set whatever is a scalar or a columnar; a configuration file only what is also
    // saved.
    if (m_bProfile ? !GetMixObject(uObject).IsScalarOrColumnar() : !IsSaved(GetMixObject(uObject)))
    {
        return;
    }
    SSavedObject object{uObject, m_bRow ? m_key : CMixKey(), {}};
    std::string strBytes;
    if (const char* const pszHex = rAttributes.Find("Hex"))
    {
        if (!ReadHex(pszHex, strBytes))
        {
            // Bad digits drop this one value; the rest of the file is still read.
            return;
        }
        object.m_value.SetText(strBytes);
    }
    else
    {
        object.m_value.SetText(Attribute(rAttributes, "Value"));
    }
    rvecTo.Append(std::move(object));
}

} // namespace JxTech
