/*
 * Writes and reads the XML image of a unit's settings. An image is written by BeginImage, then
 * AppendImagePart for each part, then EndImage, all appending to the same blob. ParseImage goes
 * the other way: a CImageReader follows the parser's events and fills an SConfigImage with one
 * entry per part. The configuration inside a part passes through as raw text, while certificates
 * are carried in Base64.
 */
#include "ConfImages/ConfigImage.h"

#include "Crypto/CBase64.h"
#include "Csb/PlainFileName.h"
#include "NlmCore/VornDiagnosticTrace.h"
#include "Xml/CXmlParser.h"
#include "Xml/IXmlParserHandler.h"
#include "Xml/XmlText.h"

#include <utility>

namespace JxTech
{

namespace
{

using SExternalFile = IVornIEConfigCtrl::SExternalFile;

constexpr std::string_view CONFIG = "JX_Config_File";
constexpr std::string_view EXTERNAL_FILE = "JX_External_File";

// Either root is accepted when reading; BeginImage writes the first.
bool IsRoot(std::string_view name)
{
    return name == "ConfigImage" || name == "TollenarConfigImage";
}

// Appends to the output. Empty input skips Update, so an empty file element decodes to an empty
// blob.
bool Base64(CCipher::EAction eAction, const CBlob& rblobIn, CBlob& rblobOut)
{
    CBase64 base64;
    return JxSucceeded(base64.Begin(eAction)) &&
           (rblobIn.GetSize() == 0 || JxSucceeded(base64.Update(&rblobIn, &rblobOut, true))) &&
           JxSucceeded(base64.End(&rblobOut, true));
}

// The closing quote is added even if the value could not be written. The result tells the caller
// whether it was.
bool AppendAttribute(std::string& rstrTag, const char* pszName, std::string_view value)
{
    const bool bWritten = AppendXmlEscaped(rstrTag.append(" ").append(pszName).append("=\""), value, eXML_BLANKS);
    rstrTag += '"';
    return bWritten;
}

// Three members hold the position: m_strPart names the open part, m_pstPart is its entry in the
// image, and m_eContent says what is being collected. One reader serves one image, since neither
// m_bRootSeen nor m_bValidXml is ever set back.
class CImageReader final : public IXmlParserHandler
{
public:
    explicit CImageReader(SConfigImage& rstImage) : m_rstImage(rstImage) {}

    // The parser judges the XML alone. What Refuse turns down shows in m_bValidXml, so both must
    // hold.
    bool Read(std::string_view text) { return JxSucceeded(m_parser.Parse(this, text)) && m_bValidXml; }

private:
    enum class EContent
    {
        eNOTHING,
        eCONFIG,
        eCERTIFICATE
    };

    // Does not stop the parser. The handlers for start and end tags ignore what follows, and Read
    // returns false at the end.
    void Refuse(const char* pszWhy, const char* pszName = "", const char* pszEnd = "")
    {
        VornDiagnosticTrace(ePACKAGE_ADMIN, eTRACE_ERROR, "RestoreParser: %s%s%s.", pszWhy, pszName, pszEnd);
        m_bValidXml = false;
    }

    static void PassOver(const SXmlAttribute& rst)
    {
        VornDiagnosticTrace(ePACKAGE_ADMIN, eTRACE_WARNING, "RestoreParser: invalid attribute %s.", rst.m_pszName);
    }

    void EvXmlParserHandlerStartElement(const char* pszName, const CXmlAttributes& rAttributes, size_t) override
    {
        if (!m_bValidXml)
        {
            return;
        }
        if (IsRoot(pszName))
        {
            BeginRoot(rAttributes);
        }
        else if (pszName != CONFIG && pszName != EXTERNAL_FILE)
        {
            // The two names are string views, so this compares text and not pointers. A tag with
            // any other name is taken for the start of a part.
            BeginPart(pszName, rAttributes);
        }
        else if (m_eContent != EContent::eNOTHING)
        {
            Refuse("unexpected start element tag ", pszName);
        }
        else if (m_pstPart == nullptr)
        {
            // Happens outside a part, and in a part that gave no version.
            Refuse("failed to locate component restore information");
        }
        else
        {
            pszName == CONFIG ? BeginConfig(rAttributes) : BeginFile(rAttributes);
        }
    }

    void BeginRoot(const CXmlAttributes& rAttributes)
    {
        if (std::exchange(m_bRootSeen, true))
        {
            return Refuse("duplicate header not allowed");
        }
        bool bComplete = false;
        for (const SXmlAttribute& rst : rAttributes)
        {
            // IncludesCertificates must be the last attribute. Unknown ones before it bring a
            // warning, but anything behind it is refused.
            if (bComplete)
            {
                return Refuse("too much attributes");
            }
            bComplete = rst.m_pszName == std::string_view("IncludesCertificates");
            m_rstImage.m_bIncludesCertificates = bComplete && atoi(rst.m_pszValue) != 0;
            if (!bComplete)
            {
                PassOver(rst);
            }
        }
    }

    void BeginPart(const char* pszName, const CXmlAttributes& rAttributes)
    {
        // Parts do not nest: the name is cleared by the end tag of the part.
        if (!m_strPart.IsEmpty())
        {
            return Refuse("unexpected: still processing service ", m_strPart.CStr());
        }
        if (rAttributes.begin() == rAttributes.end())
        {
            return Refuse("missing attribute for module ", pszName);
        }
        m_strPart = pszName;
        const char* pszComponent = nullptr;
        const char* pszVersion = nullptr;
        for (const SXmlAttribute& rst : rAttributes)
        {
            const std::string_view name = rst.m_pszName;
            // Checked before each attribute is taken, so a third one is refused once a name and a
            // version are known.
            if (pszComponent != nullptr && pszVersion != nullptr)
            {
                return Refuse("too much attributes");
            }
            if (name != "Component_Name" && name != "Component_Version" && name != "version")
            {
                return Refuse("invalid attribute ", rst.m_pszName);
            }
            (name == "Component_Name" ? pszComponent : pszVersion) = rst.m_pszValue;
        }
        if (pszVersion != nullptr)
        {
            // An existing entry is left as it is, and bNew is then false, which shows that the
            // same part came twice.
            const auto [it, bNew] = m_rstImage.m_mapParts.try_emplace(
                m_strPart, SRestoreData{pszComponent, static_cast<uint32_t>(atoi(pszVersion)), {}, {}});
            m_pstPart = &it->second;
            if (!bNew)
            {
                Refuse("duplicate service ", pszName, " not allowed");
            }
        }
    }

    void BeginConfig(const CXmlAttributes& rAttributes)
    {
        // The parser will hand over what stands between the tags, so the start tag is built again
        // here, with its values escaped anew.
        std::string strTag = "<JX_Config_File";
        for (const SXmlAttribute& rst : rAttributes)
        {
            AppendAttribute(strTag, rst.m_pszName, rst.m_pszValue);
        }
        m_strConfigTag = strTag + ">\n";
        m_eContent = EContent::eCONFIG;
        // The content is not parsed into events but arrives in one call as raw text, so its tags
        // cannot be mistaken for parts.
        m_parser.SkipElementContent();
    }

    void BeginFile(const CXmlAttributes& rAttributes)
    {
        for (const SXmlAttribute& rst : rAttributes)
        {
            if (const std::string_view name = rst.m_pszName;
                name != "FileType" && name != "FileDescription" && name != "FileName")
            {
                PassOver(rst);
            }
        }
        const char* const pszType = rAttributes.Find("FileType");
        const char* const pszDescription = rAttributes.Find("FileDescription");
        const char* const pszName = rAttributes.Find("FileName");
        if (pszType == nullptr || pszDescription == nullptr || pszName == nullptr)
        {
            return Refuse("parsing of external file description failed (missing attributes)");
        }
        if (pszType != std::string_view("certificate"))
        {
            // m_eContent stays eNOTHING, so the skipped content of other file types is dropped
            // when it arrives.
            return m_parser.SkipElementContent();
        }
        // The name comes out of the image, so it is checked before it is kept.
        if (!IsPlainFileName(pszName))
        {
            return Refuse("invalid file name ", pszName);
        }
        // The content is still empty; the end tag fills it in this last entry.
        m_pstPart->m_vecExternalFiles.Append(SExternalFile{pszDescription, pszName, {}});
        m_blobBase64 = CBlob();
        m_eContent = EContent::eCERTIFICATE;
    }

    void EvXmlParserHandlerCharacterData(std::string_view text) override
    {
        // Text can arrive in several pieces, so it is gathered until the end tag. Line breaks and
        // blanks inside the Base64 are dropped. The cast is needed because isspace is undefined
        // for negative values.
        for (const char c : m_eContent == EContent::eCERTIFICATE ? text : "")
        {
            if (!isspace(static_cast<unsigned char>(c)))
            {
                m_blobBase64.Append(&c, 1);
            }
        }
    }

    void EvXmlParserHandlerSkippedContent(std::string_view content) override
    {
        if (m_eContent != EContent::eCONFIG)
        {
            return;
        }
        // Starting from an empty blob means that a second configuration in the same part replaces
        // the first.
        m_pstPart->m_blobConfig = CBlob();
        if (JxFailed(m_pstPart->m_blobConfig.Append(m_strConfigTag.append(content).append("</JX_Config_File>"))))
        {
            Refuse("failed to buffer content");
        }
    }

    void EvXmlParserHandlerEndElement(const char* pszName, size_t) override
    {
        if (!m_bValidXml)
        {
            return;
        }
        // Resets the state at each end tag and decodes only if a certificate was open. Its entry
        // is the last one, because BeginFile appended it.
        if (std::exchange(m_eContent, EContent::eNOTHING) == EContent::eCERTIFICATE &&
            !Base64(CCipher::eACTION_DECRYPT, m_blobBase64, m_pstPart->m_vecExternalFiles.end()[-1].m_blobContent))
        {
            VornDiagnosticTrace(ePACKAGE_ADMIN, eTRACE_ERROR, "Problems decoding external file content in base64.");
            m_bValidXml = false;
        }
        // End tags of configurations and files have other names, so the part stays open for more
        // of them.
        if (m_strPart == pszName)
        {
            m_strPart.EraseAll();
            m_pstPart = nullptr;
        }
    }

    SConfigImage& m_rstImage;
    CXmlParser m_parser;
    CString m_strPart;                 // Empty between two.
    SRestoreData* m_pstPart = nullptr; // Also null for one without a version.
    EContent m_eContent = EContent::eNOTHING;
    std::string m_strConfigTag;
    CBlob m_blobBase64;
    bool m_bRootSeen = false;
    bool m_bValidXml = true;
};

} // namespace

void BeginImage(CBlob& rblobImage, std::string_view header, bool bWithCertificates)
{
    // The header quotes free texts, and a comment may not hold two hyphens in a row.
    std::string strHeader(header);
    constexpr size_t uOPENING = sizeof "<!--" - 1;
    // Starts behind the hyphens of the opening and stops at the final "-->". In "<!--a--b-->" the
    // pair is found at 5 and the blank goes in at 6, which gives "<!--a- -b-->". The next pair
    // belongs to the closing and ends the loop.
    for (size_t u = uOPENING; (u = strHeader.find("--", u)) < strHeader.rfind("-->");)
    {
        strHeader.insert(++u, 1, ' ');
    }
    rblobImage.Append(strHeader + "<ConfigImage IncludesCertificates=\"" + (bWithCertificates ? '1' : '0') + "\">\n");
}

// The part is put together in a string first, so a failed certificate leaves the image without
// half a part. The text key becomes the name of the element unescaped and must therefore be valid
// as one.
bool AppendImagePart(CBlob& rblobImage, const CString& rstrTextKey, const SRestoreData& rstPart)
{
    std::string str = std::string("<") + rstrTextKey.CStr();
    if (!rstPart.m_strComponentName.IsEmpty())
    {
        AppendAttribute(str, "Component_Name", rstPart.m_strComponentName);
    }
    AppendAttribute(str, "Component_Version", std::to_string(rstPart.m_uComponentVersion));
    // The configuration goes in unescaped, because it is XML that brings its own tags.
    str.append(">").append(rstPart.m_blobConfig.View());
    for (const SExternalFile& rstFile : rstPart.m_vecExternalFiles)
    {
        // A file without content is left out and does not make the part fail.
        if (rstFile.m_blobContent.GetSize() == 0)
        {
            continue;
        }
        CBlob blobBase64;
        str += "\n<JX_External_File FileType=\"certificate\"";
        if (!AppendAttribute(str, "FileDescription", rstFile.m_strDescription) ||
            !AppendAttribute(str, "FileName", rstFile.m_strName) ||
            !Base64(CCipher::eACTION_ENCRYPT, rstFile.m_blobContent, blobBase64))
        {
            VornDiagnosticTrace(ePACKAGE_ADMIN, eTRACE_ERROR, "Problems encoding external file content in base64.");
            return false;
        }
        str.append(">").append(blobBase64.View()).append("</JX_External_File>\n");
    }
    return JxSucceeded(rblobImage.Append(str + "</" + rstrTextKey.CStr() + ">\n"));
}

// Closes the root that BeginImage opened, so it must come after the last part.
void EndImage(CBlob& rblobImage)
{
    rblobImage.Append("</ConfigImage>\n\r\n<!-- ###################### END ###################### -->\r\n");
}

// After a false return the image may still hold the parts read before the error, so callers must
// look at the result first.
bool ParseImage(std::string_view text, SConfigImage& rstImage)
{
    if (text.empty())
    {
        VornDiagnosticTrace(ePACKAGE_ADMIN, eTRACE_ERROR, "Unexpected empty XML file.");
        return false;
    }
    return CImageReader(rstImage).Read(text);
}

} // namespace JxTech
