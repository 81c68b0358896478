#pragma once

#include "Config/SavedObjects.h"
#include "Xml/IXmlParserHandler.h"

namespace JxTech
{

// Reads "mix.cfg", or the unit's profile of defaults:
//
//     <JX_Config_File>                               <JX_ProfileFile PrivateEnterpriseNumber="32473">
//       <Scalar Name="PppRetryInterval" Value="10"/>   <Service Name="Bni">
//       <Table Name="NetworkInterfaces">                 <Default Name="NetworkInterfacesPriority" Value="50"/>
//         <Row Key="6.85.112.108.105.110.107">           <Table Name="NetworkInterfaces">
//           <Cell Name="LinkName" Value="eth1"/>           <Row Key="InterfaceName=Uplink">
//
// Names are without the service's. A value that is no plain text stands as Hex="0aff". What the model does not know
// is left out: an older version may have written it.
class CConfigFileReader final : private IXmlParserHandler
{
public:
    // The service whose objects the file holds; it reaches no others, and none that are never saved. A profile names
    // its services itself.
    explicit CConfigFileReader(const char* pszRoot, const CString& rstrService = {})
        : m_pszRoot(pszRoot), m_bProfile(rstrService.IsEmpty()), m_strService(rstrService)
    {
    }

    // A failure for what is no such file. Objects found before the fault are there all the same.
    JxResult Read(std::string_view text);

    const CVector<SSavedObject>& GetObjects() const { return m_vecObjects; }
    const CVector<SSavedObject>& GetDefaults() const { return m_vecDefaults; }
    // Their keys do not fit their tables, or there are more than those hold.
    const CVector<CString>& GetRefusedRows() const { return m_vecRefusedRows; }
    uint32_t GetPrivateEnterpriseNumber() const { return m_uPrivateEnterpriseNumber; }
    unsigned GetUnknownCount() const { return m_uUnknown; }

private:
    void EvXmlParserHandlerStartElement(const char* pszName, const CXmlAttributes& rAttributes,
                                        size_t uByteIndex) override;
    void EvXmlParserHandlerEndElement(const char* pszName, size_t uByteIndex) override;

    void OnRoot(const char* pszName, const CXmlAttributes& rAttributes);
    void OnValue(CVector<SSavedObject>& rvecTo, SUnalignedUInt16 uObject, const CXmlAttributes& rAttributes);
    SUnalignedUInt16 FindObject(const CString& rstrPrefix, const CXmlAttributes& rAttributes);

    const char* const m_pszRoot;
    const bool m_bProfile;
    CString m_strService;
    bool m_bRootRead = false;
    bool m_bRootFound = false;     // It was the right one.
    SUnalignedUInt16 m_uTable = 0; // Open at present; 0: none, or an unknown one.
    CString m_strTable;
    unsigned m_uRows = 0; // Taken from it so far.
    bool m_bRow = false;
    CMixKey m_key; // Of the open row.

    CVector<SSavedObject> m_vecObjects;
    CVector<SSavedObject> m_vecDefaults;
    CVector<CString> m_vecRefusedRows;
    uint32_t m_uPrivateEnterpriseNumber = 0;
    unsigned m_uUnknown = 0; // Names and keys that the model does not know.
};

} // namespace JxTech
