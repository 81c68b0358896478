#pragma once

#include "Cap/CBlob.h"
#include "Mikey/CMikeyMessageTracer.h"

namespace JxTech
{

// The text by which an object describes itself: begun by the constructor, ended by the destructor.
//
// What a peer sent can make a text of any length. What has no room is left out, but never the end.
class CMikeyText
{
public:
    CMikeyText(CString& rstrText, const char* pszInterface, const void* pObject, bool bIndent);
    ~CMikeyText();

    CMikeyText(const CMikeyText&) = delete;
    CMikeyText& operator=(const CMikeyText&) = delete;

    [[gnu::format(printf, 2, 3)]] void Add(const char* pszFormat, ...);
    void AddBytes(const char* pszName, const CBlob& rblob); // Their number, and the bytes.

    // A payload, algorithms or bytes: what CMikeyMessageTracer::DumpToString() takes.
    template <typename... TPart>
    void AddPart(const TPart&... rPart)
    {
        CString strPart;
        CMikeyMessageTracer::DumpToString(rPart..., strPart);
        Append(strPart);
    }

    template <typename TObject>
    void AddObject(const TObject& rObject)
    {
        CString strObject;
        rObject.DumpToString(strObject, false);
        Append(strObject);
    }

    // A null pointer or an empty optional adds the other text.
    template <typename TPointer>
    void AddObject(const TPointer& rpObject, const char* pszNone)
    {
        if (rpObject)
        {
            AddObject(*rpObject);
        }
        else
        {
            Append(pszNone);
        }
    }

    template <typename TObjects>
    void AddObjects(const char* pszName, const TObjects& rObjects, const char* pszNone)
    {
        Append(rObjects.empty() ? pszNone : CString(pszName) + "s:\n");
        for (unsigned u = 0; u < rObjects.size(); ++u)
        {
            Add("%s[%u]:\n", pszName, u);
            AddObject(rObjects[u]);
        }
    }

private:
    void Append(std::string_view text);

    CString& m_rstrText;
    const char* const m_pszInterface;
    const void* const m_pObject;
    const bool m_bIndent;
};

} // namespace JxTech
