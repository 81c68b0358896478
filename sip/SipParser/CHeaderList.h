#pragma once

#include "Basic/CMutex.h"
#include "SipParser/CSipHeader.h"

#include <span>
#include <vector>

namespace JxTech
{

// The headers of a message, of a MIME part or of a URI: one chain of values for each header, in order.
//
// Received text is collected first (AppendRawData), then committed; a header is parsed when it is asked for.
// Reading is safe from several threads, everything else needs the list for itself.
class CHeaderList
{
public:
    enum EInsertPosition
    {
        eINSERT_BOTTOM,
        eINSERT_TOP
    };

    CHeaderList();
    CHeaderList(const CHeaderList& rFrom);
    ~CHeaderList();
    CHeaderList& operator=(const CHeaderList& rFrom);

    bool IsEmpty() const { return m_vecEntries.empty(); }
    unsigned GetSize() const { return static_cast<unsigned>(m_vecEntries.size()); } // Headers, not values.
    const CSipHeader* GetAt(unsigned uIndex) const;                                 // Null past the end.
    bool Has(ESipHeaderType eType) const { return const_cast<CHeaderList*>(this)->Find(eType) != m_vecEntries.end(); }

    // The first value of a header with its chain, or null. Its first uCount values are parsed (0: all of them);
    // the result tells how that went. Extension headers are found by name only.
    const CSipHeader* Get(ESipHeaderType eType, JxResult* pres = nullptr, unsigned uCount = 0) const;
    CSipHeader* Get(ESipHeaderType eType, JxResult* pres = nullptr, unsigned uCount = 0);
    const CSipHeader* Get(std::string_view name, JxResult* pres = nullptr, unsigned uCount = 0) const;
    CSipHeader* Get(std::string_view name, JxResult* pres = nullptr, unsigned uCount = 0);

    // The chain joins the values of its header. On failure it stays with the caller.
    JxResult Insert(std::unique_ptr<CSipHeader>&& rpHeader, EInsertPosition ePosition = eINSERT_BOTTOM);
    JxResult RemoveHeader(ESipHeaderType eType, unsigned uIndex); // One value.
    JxResult RemoveHeader(std::string_view name, unsigned uIndex);
    JxResult RemoveHeaderType(ESipHeaderType eType, std::unique_ptr<CSipHeader>* ppRemoved = nullptr);
    JxResult RemoveHeaderType(std::string_view name);
    JxResult ReplaceHeaderTypeWith(std::unique_ptr<CSipHeader>&& rpHeader);
    void ReplaceHeaders(const CHeaderList& rOther);       // By copies of the other's.
    JxResult Append(std::unique_ptr<CHeaderList> pOther); // Moves all of them here.
    void Reset();
    void Sort();

    // Takes header lines up to the empty line that ends them, in as many pieces as they arrive in:
    // resS_SIPPARSER_HEADERS_COMPLETE, with the cursor at the body, or resSW_SIPPARSER_NEED_MORE_DATA.
    JxResult AppendRawData(const char*& rpc, const char* pcEnd);
    bool HasRawData() const { return m_pRawData != nullptr; }
    // Turns the lines into headers. Those that cannot stand in the list go to pvecRefused, which may be null.
    JxResult CommitRawDataList(std::vector<std::unique_ptr<CSipHeader>>* pvecRefused);

    // As header lines without the last line end, or as the headers of a URI (eSIP, eSIPS).
    void Serialize(IUri::EUriType eUriType, CBlob& rblob, std::span<const ESipHeaderType> leftOut = {}) const;
    // One value; a text that was not received is written without line ends of its own.
    static void WriteSafely(const CSipHeader& rHeader, CBlob& rblob);

    bool operator==(const CHeaderList& rOther) const;

private:
    struct SRawData;

    // One header. What was received stays text until somebody asks for it.
    struct SEntry
    {
        ESipHeaderType m_eType;
        uint16_t m_uFirstLine; // Of the received text, while there is no object.
        std::unique_ptr<CSipHeader> m_pHeader;
    };
    static constexpr size_t uUSUAL_COUNT = 20;
    using Entries = CStockedVector<SEntry, uUSUAL_COUNT>;
    class CWriter;

    Entries::iterator Find(ESipHeaderType eType);
    Entries::iterator Find(std::string_view name);
    Entries::iterator FindSame(const CSipHeader& rHeader);
    CSipHeader& Make(SEntry& rstEntry) const; // The entry's object, made from its lines when there is none.
    CSipHeader* Parse(Entries::iterator it, bool bNamed, JxResult* pres, unsigned uCount);
    JxResult RemoveValue(Entries::iterator it, unsigned uIndex);
    void AddEntry(std::unique_ptr<CSipHeader>&& rpHeader);

    Entries m_vecEntries;
    std::shared_ptr<SRawData> m_pRawData;  // Lines being collected.
    std::shared_ptr<SRawData> m_pReceived; // The committed ones; copies of the list share them.
    CMutex m_mutex;                        // Guards parsing on demand.
};

} // namespace JxTech
