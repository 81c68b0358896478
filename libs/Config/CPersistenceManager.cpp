/*
 * Loads the saved objects of one service into the configuration model, watches the model for
 * changes, and writes them back after a delay. Observer calls only note times and set a flag; the
 * owner is told of the first change, asks for the delay and then calls Save, which builds the
 * whole file as text and replaces the old one if it differs. Import and Reset touch the file alone
 * and block saving until the next Load, or the running values would overwrite it. Text that could
 * not be written stays in memory, and the next Load prefers it to the file.
 */
#include "Config/CPersistenceManager.h"

#include "Basic/JxStringFormat.h"
#include "Config/CConfigFileReader.h"
#include "Config/CVornProfile.h"
#include "Config/ReplaceFile.h"
#include "Kernel/CTimer.h"
#include "Mix/CMixInitializer.h"
#include "Xml/CXmlWriter.h"
#include "platform/Root.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <sys/stat.h>

namespace JxTech
{

namespace
{

constexpr char szFILE[] = "mix.cfg";
constexpr char szROOT[] = "JX_Config_File";
constexpr char szEMPTY_FILE[] = "<JX_Config_File>\n</JX_Config_File>\n";

// Appends XML to the caller's string as it is produced. The constructor already opens the root
// element, so the caller has to close it with End(szROOT); the string must outlive the writer.
class CFileWriter : private IXmlWriterOutputHandler
{
public:
    explicit CFileWriter(std::string& rstrText) : m_rstrText(rstrText), m_xml(this, eEOL_LF)
    {
        m_xml.StartDocument("1.0", "UTF-8", true);
        Start(szROOT);
    }

    void Start(const char* pszElement) { m_xml.StartElement(pszElement, CXmlWriter::eINDENT); }
    void Start(const char* pszElement, const char* pszAttribute, std::string_view text)
    {
        m_xml.StartElementAttribute(pszElement, CXmlWriter::eNO_INDENT);
        m_xml.WriteAttributes(pszAttribute, std::string(text).c_str());
        m_xml.EndElementAttribute(CXmlWriter::eINDENT);
    }
    void End(const char* pszElement) { m_xml.EndElement(pszElement, CXmlWriter::eINDENT); }

    void WriteValue(const char* pszElement, std::string_view name, const CMixValue& rValue)
    {
        m_xml.StartElementAttribute(pszElement, CXmlWriter::eNO_INDENT);
        m_xml.WriteAttributes("Name", std::string(name).c_str());
        CString strText;
        if (rValue.GetValueType() != eMIX_VT_OCTETSTRING)
        {
            rValue.ConvertToString(&strText);
            m_xml.WriteAttributes("Value", strText.CStr());
        }
        else if (std::ranges::all_of(rValue.GetText(), [](char c) { return c >= ' ' && c <= '~'; }))
        {
            m_xml.WriteAttributes("Value", std::string(rValue.GetText()).c_str());
        }
        else
        {
            m_xml.WriteAttributes("Hex", ToHex(rValue.GetText()).c_str());
        }
        m_xml.EndEmptyElementAttribute(CXmlWriter::eINDENT);
    }

private:
    static std::string ToHex(std::string_view bytes)
    {
        // Two digits for each byte and one character more: 2 bytes get a buffer of 5, which is
        // then cut to the length that the conversion returns.
        std::string strHex(2 * bytes.size() + 1, '\0');
        strHex.resize(JxByteArrayToHexString(false, reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size(),
                                             strHex.data(), strHex.size()));
        return strHex;
    }

    bool EvXmlWriterOutputHandlerWrite(std::string_view text) override
    {
        m_rstrText += text;
        return true;
    }

    std::string& m_rstrText;
    CXmlWriter m_xml;
};

// Writes the rows as they are walked through. When the walk fails, the elements are closed all the
// same and the text stays well-formed, but false tells the caller that rows may be absent.
bool WriteTable(const CMixObjectInformation& rTable, CFileWriter& rWriter)
{
    const SUnalignedUInt16 uTable = rTable.GetObjectIndex();
    const std::string_view table = rTable.GetIdentifier();
    rWriter.Start("Table", "Name", table);
    const JxResult res = ForEachRow(uTable, [&](const CMixKey& rKey) {
        rWriter.Start("Row", "Key", KeyToSuffix(uTable, rKey));
        for (const SUnalignedUInt16 uColumnar : rTable.GetColumnars())
        {
            const CMixObjectInformation columnar = GetMixObject(uColumnar);
            CMixValue value;
            if (IsSaved(columnar) && JxSucceeded(ReadObject(uColumnar, rKey, value)))
            {
                // The table's name is cut off the front, "NetworkInterfacesLinkName" becomes
                // "LinkName"; the reader puts it back.
                rWriter.WriteValue("Cell", columnar.GetIdentifier().substr(table.size()), value);
            }
        }
        rWriter.End("Row");
    });
    rWriter.End("Table");
    return JxSucceeded(res);
}

} // namespace

CPersistenceManager::CPersistenceManager(EVornStorageEntity eEntity, const char* pszService,
                                         std::function<void()> onChange)
    : m_eEntity(eEntity), m_strService(pszService),
      m_strPath(VornGetRepositoryPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_VARIABLE, eEntity, pszService, szFILE)),
      m_onChange(std::move(onChange))
{
}

// Loading

bool CPersistenceManager::Exists() const
{
    struct stat stStatus;
    // lstat does not follow a link, so a dangling one counts as a file. Errors other than a
    // missing path count as existing too: Load then reports a broken file instead of quietly
    // starting from the profile.
    return lstat(RootedPath(m_strPath).c_str(), &stStatus) == 0 || (errno != ENOENT && errno != ENOTDIR);
}

void CPersistenceManager::PutAside()
{
    const std::string strPath = RootedPath(m_strPath);
    // A former ".bad" file is overwritten by rename. ENOENT means that nothing is left in the way.
    m_bInTheWay = rename(strPath.c_str(), (strPath + ".bad").c_str()) != 0 && errno != ENOENT;
}

bool CPersistenceManager::Load(CVector<SUnalignedUInt16>& rvecRefused, CVector<CString>& rvecRefusedRows)
{
    // What could not be saved in the former run is newer than the file.
    std::string strText = std::exchange(m_strUnsaved, {});
    // An import or a reset since the failure is newer than the unsaved text and wins. This has to
    // be worked out before m_bReplaced is cleared below.
    const bool bUnsaved = !strText.empty() && !m_bReplaced;
    // Stays set only if the unsaved text is used, as the file on disk is not looked at then.
    // Otherwise this load finds out anew.
    m_bInTheWay &= bUnsaved;
    m_bReplaced = false;
    m_bChanged = false;
    m_bStarting = true;

    CConfigFileReader reader(szROOT, m_strService);
    const bool bFile = bUnsaved || Exists();
    // No file at all counts as readable, so Load returns true, yet the objects then come from the
    // profile.
    const bool bReadable =
        !bFile || ((bUnsaved || ReadWholeFile(m_strPath, strText)) && JxSucceeded(reader.Read(strText)));
    if (!bReadable)
    {
        JxTrace2(nullptr, g_stMixPersistenceManagerCPersistenceManager,
                 "CPersistenceManager(%p)::Load-\"%s\" is broken.", this, m_strPath.CStr());
        PutAside();
    }
    if (bFile && bReadable)
    {
        rvecRefused = StoreObjects(reader.GetObjects());
        rvecRefusedRows = reader.GetRefusedRows();
    }
    else
    {
        CVector<SSavedObject> vecOwn;
        for (const SSavedObject& rObject : CVornProfile::Instance()->GetObjects())
        {
            if (IsOwn(rObject.m_uObject))
            {
                vecOwn.Append(rObject);
            }
        }
        StoreObjects(vecOwn);
    }
    // Registered after the objects are stored, so that on a first load they do not come back as
    // changes. If registering fails, Save does nothing.
    if (!m_bListening)
    {
        m_bListening = JxSucceeded(CMixManager::Instance()->RegisterGenericObserver(this));
    }
    // The unsaved text is still not on disk: marking a change gets it written.
    if (bUnsaved)
    {
        OnChange();
    }
    return bReadable;
}

void CPersistenceManager::Stop()
{
    // The destructor comes here too, possibly when the model's manager no longer exists.
    if (m_bListening && CMixManager::Instance() != nullptr)
    {
        CMixManager::Instance()->UnregisterGenericObserver(this);
    }
    m_bListening = false;
}

// Changes

bool CPersistenceManager::IsOwn(SUnalignedUInt16 uObject) const
{
    return CompareNames(GetMixObject(uObject).GetModuleIdentifier(), m_strService) == 0;
}

void CPersistenceManager::OnChange()
{
    const uint64_t uNowMs = CTimer::GetSystemUpTimeMs();
    m_uLastChangeMs = uNowMs;
    // The exchange returns the former value, so of several changes before a save only the first
    // sets the start of the longest wait and calls the owner.
    if (!m_bChanged.exchange(true))
    {
        m_uFirstChangeMs = uNowMs;
        m_onChange();
    }
}

void CPersistenceManager::EvScalarModified(SUnalignedUInt16 uScalar)
{
    if (IsOwn(uScalar) && IsSaved(GetMixObject(uScalar)))
    {
        OnChange();
    }
}

void CPersistenceManager::EvColumnarModified(SUnalignedUInt16, const CMixKey*, SUnalignedUInt16 uColumnar)
{
    EvScalarModified(uColumnar);
}

void CPersistenceManager::EvRowInserted(SUnalignedUInt16 uTable, const CMixKey*)
{
    if (!m_bStarting && IsOwn(uTable) && HasSavedRows(GetMixObject(uTable)))
    {
        OnChange();
    }
}

void CPersistenceManager::EvRowDeleted(SUnalignedUInt16 uTable, const CMixKey* pKey)
{
    // The same test as for inserting, so deletions during the start are no change either.
    EvRowInserted(uTable, pKey);
}

uint64_t CPersistenceManager::GetSaveDelayMs() const
{
    // Each change postpones the save, but not for ever: with the first change at 0 s and the last
    // at 115 s, the save is due at 120 s, not at 125 s.
    const uint64_t uDueMs = std::min(m_uLastChangeMs + ms_uQuietMs, m_uFirstChangeMs + uLONGEST_WAIT_MS);
    const uint64_t uNowMs = CTimer::GetSystemUpTimeMs();
    return uDueMs > uNowMs ? uDueMs - uNowMs : 0;
}

// Saving

JxResult CPersistenceManager::Save()
{
    // The flag is cleared last, so a change is not lost while saving is blocked, and before the
    // objects are read, so a change during the writing asks for another save.
    if (!m_bListening || m_bReplaced || !m_bChanged.exchange(false))
    {
        return resS_OK;
    }
    std::string strText;
    const bool bWritten = Write(strText);
    // The unreadable file is kept for inspection: nothing is written over it until it has been
    // moved away.
    if (m_bInTheWay)
    {
        PutAside();
    }
    const JxResult res = bWritten && !m_bInTheWay ? Replace(strText) : resFE_UNEXPECTED;
    m_strUnsaved.clear();
    if (JxFailed(res))
    {
        // An incomplete text is not kept, as the next Load would take it for the full
        // configuration.
        m_strUnsaved = bWritten ? std::move(strText) : std::string();
        OnChange();
        // If no other change came in meanwhile, the first change is now and the earlier limit
        // applies: 120 s from now, not 130 s. A new change sets the last time afresh and brings
        // the try forward to its own quiet time.
        m_uLastChangeMs += uLONGEST_WAIT_MS; // The next try: a full flash may stay so for long.
    }
    return res;
}

bool CPersistenceManager::Write(std::string& rstrText) const
{
    bool bComplete = true;
    CFileWriter writer(rstrText);
    ForEachObject(m_strService, [&](const CMixObjectInformation& rObject) {
        CMixValue value;
        if (HasSavedRows(rObject))
        {
            // A failed table does not end the walk, but it makes the whole result incomplete.
            bComplete &= WriteTable(rObject, writer);
        }
        else if (rObject.GetObjectType() == eMIX_OT_SCALAR && IsSaved(rObject) &&
                 JxSucceeded(ReadObject(rObject.GetObjectIndex(), {}, value)))
        {
            writer.WriteValue("Scalar", rObject.GetIdentifier(), value);
        }
    });
    writer.End(szROOT);
    return bComplete;
}

JxResult CPersistenceManager::Replace(std::string_view text)
{
    std::string strPresent;
    if (ReadWholeFile(m_strPath, strPresent) && strPresent == text)
    {
        return resS_OK; // Flash memory wears out.
    }
    const JxResult res =
        VornMakeRepositoryDir(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_VARIABLE, m_eEntity, m_strService.CStr());
    return JxFailed(res) ? res : ReplaceFile(m_strPath, text);
}

// From and to elsewhere

JxResult CPersistenceManager::Import(std::string_view text)
{
    CConfigFileReader reader(szROOT, m_strService);
    JxResult res = reader.Read(text);
    if (JxFailed(res))
    {
        return res;
    }
    if (reader.GetObjects().IsEmpty())
    {
        return Reset();
    }
    res = Replace(text);
    // A later import that fails does not lift the block that an earlier one has set.
    m_bReplaced |= JxSucceeded(res);
    return res;
}

JxResult CPersistenceManager::Export(CBlob& rblobText)
{
    // Brings pending changes into the file first. After an import or a reset it does nothing, and
    // the export shows what the next start will use.
    const JxResult res = Save();
    if (JxFailed(res))
    {
        return res;
    }
    std::string strText;
    if (Exists() && !ReadWholeFile(m_strPath, strText))
    {
        return resFE_FAIL;
    }
    // The export begins at the root element; the XML declaration before it is dropped.
    const size_t uRoot = strText.find(std::string("<") + szROOT);
    if (uRoot == strText.npos && Exists())
    {
        return resFE_UNEXPECTED; // An empty backup would pass for the factory's settings.
    }
    rblobText.EraseAll();
    return rblobText.Append(uRoot == strText.npos ? std::string_view(szEMPTY_FILE)
                                                  : std::string_view(strText).substr(uRoot));
}

JxResult CPersistenceManager::Reset()
{
    const std::string strPath = RootedPath(m_strPath);
    // A file that is already gone is as good as a removed one.
    if (remove(strPath.c_str()) != 0 && errno != ENOENT)
    {
        return resFE_FAIL;
    }
    m_bReplaced = true;
    return resS_OK;
}

} // namespace JxTech
