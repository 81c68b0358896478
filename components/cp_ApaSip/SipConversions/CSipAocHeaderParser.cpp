/*
 * Converts charging properties to the text of a SIP header and back. CWriter appends the items to
 * one string in a fixed order, and CReader looks them up by name in a parsed list, so their order
 * does not matter there. Both use the same name tables, where the position of a name is the value
 * of the property. Faults are traced where they are found and passed up as false, which the two
 * public functions turn into nullptr or resFE_FAIL.
 */
#include "SipConversions/CSipAocHeaderParser.h"

#include "SipBase/CSipModule.h"
#include "SipBase/CStorage.h"
#include "SipConversions/CSipEngineHelper.h"

namespace JxTech
{

namespace
{

// Each list is in the order of its property's values.
using Names = std::span<const char* const>;
constexpr const char* g_apszTYPES[] = {"active", "terminated"};
constexpr const char* g_apszSTATES[] = {"charging", "free-of-charge", "not-available"};
constexpr const char* g_apszINFOS[] = {"pulse", "currency"};
constexpr const char* g_apszMULTIPLIERS[] = {"0.001", "0.01", "0.1", "1.0", "10.0", "100.0", "1000.0"};

// This and nPULSE are positions in g_apszSTATES and g_apszINFOS and have to follow any change of
// order there.
constexpr int nCHARGING = 0;
constexpr int nPULSE = 0;
constexpr int nMAX_NUMBER = 999999;

// Each item ends with ";". Type 0, state 0, info 1, amount 150, multiplier 1 and currency EUR give
// "type=active;charging;charging-info=currency;amount=150;multiplier=0.01;currency=EUR;".
class CWriter
{
public:
    CWriter(const CCallProperties& rAoc, const CStorage& rStorage) : m_rAoc(rAoc), m_rStorage(rStorage) {}

    bool Write()
    {
        // The result is kept rather than returned at once, so that faults in the charging part are
        // traced even when the type is bad.
        const bool bType = WriteName("type=", uCP_AOC_TYPE, g_apszTYPES);
        return WriteCharging() && bType;
    }

    CString m_strValue;

private:
    static constexpr char ms_szNO_NAME[] = "Cannot convert property '%s' value to a string.";

    bool WriteCharging()
    {
        if (!WriteName("", uCP_AOC, g_apszSTATES, "Property '%s' has unsupported value."))
        {
            return false;
        }
        // The other two states stand alone and take no further items.
        if (m_rAoc.GetInt(uCP_AOC) != nCHARGING)
        {
            return true;
        }
        if (!WriteName("charging-info=", uCP_AOC_INFO, g_apszINFOS))
        {
            return false;
        }
        if (m_rAoc.GetInt(uCP_AOC_INFO) == nPULSE)
        {
            int nUnits = 0;
            // Units may be missing, but WriteNumber treats absence as a fault, hence the look
            // beforehand. Units that are present must still be in range.
            return !m_rAoc.GetPropertyInt(uCP_AOC_RECORDED_UNITS, nUnits) ||
                   WriteNumber("recorded-units=", uCP_AOC_RECORDED_UNITS, 1);
        }
        if (!WriteNumber("amount=", uCP_AOC_AMOUNT, 0) ||
            !WriteName("multiplier=", uCP_AOC_MULTIPLIER, g_apszMULTIPLIERS))
        {
            return false;
        }
        if (CString strCurrency; m_rAoc.GetPropertyStr(uCP_AOC_CURRENCY, strCurrency))
        {
            m_strValue += "currency=" + strCurrency + ';';
        }
        return true;
    }

    bool WriteName(const char* pszItem, unsigned uType, Names names, const char* pszFault = ms_szNO_NAME)
    {
        // The upper limit is the last position in the list, which keeps the index below within it:
        // 0 to 1 for the types, 0 to 6 for the multipliers.
        const std::optional<int> nValue = Get(uType, 0, static_cast<int>(names.size()) - 1, pszFault);
        return nValue && JxSucceeded(m_strValue.Format(m_strValue.GetSize(), "%s%s;", pszItem, names[*nValue]));
    }

    bool WriteNumber(const char* pszItem, unsigned uType, int nMin)
    {
        const std::optional<int> nValue = Get(uType, nMin, nMAX_NUMBER, "The property '%s' is out of range.");
        return nValue && JxSucceeded(m_strValue.Format(m_strValue.GetSize(), "%s%d;", pszItem, *nValue));
    }

    // Gives a value only if it is present and within both limits. Otherwise it traces which of the
    // two failed; pszOutOfRange must hold one "%s" for the name of the property.
    std::optional<int> Get(unsigned uType, int nMin, int nMax, const char* pszOutOfRange) const
    {
        int nValue = 0;
        const bool bPresent = m_rAoc.GetPropertyInt(uType, nValue);
        if (bPresent && nValue >= nMin && nValue <= nMax)
        {
            return nValue;
        }
        CString strFault;
        strFault.Format(0, bPresent ? pszOutOfRange : "Property '%s' is not present.",
                        CCallProperties::ConvertTypeToStr(uType));
        SipGatewayTrace(m_rStorage, eTRACE_ERROR, "CSipAocHeaderParser - Generate - %s", strFault.CStr());
        return std::nullopt;
    }

    const CCallProperties& m_rAoc;
    const CStorage& m_rStorage;
};

// A comma expression whose value is false, so that a caller can trace and fail in one return or
// after "||". It needs m_rStorage in scope.
#define ParseFault(format, ...)                                                                                        \
    (SipGatewayTrace(m_rStorage, eTRACE_ERROR,                                                                         \
                     "CSipAocHeaderParser - Parse - Receive AOC header " format __VA_OPT__(, ) __VA_ARGS__),           \
     false)

// After a failed Read, m_aoc may hold the properties read before the fault, so it is to be used
// only when Read returns true.
class CReader
{
public:
    explicit CReader(const CStorage& rStorage) : m_rStorage(rStorage) {}

    bool Read(std::string_view value)
    {
        // Separators at the ends are cut off, such as the last ";" that CWriter leaves, because
        // the list is parsed as starting without one.
        const CString strItems(Trim(value, "; \t"));
        const char* pc = strItems.CStr();
        if (JxFailed(m_items.Parse(CGenericParam::eCS_SIP_HEADER, pc, CGenParamList::eSTART_WITHOUT_SEPARATOR, ';')))
        {
            return ParseFault("with unsupported content.");
        }
        if (!ReadName("type", uCP_AOC_TYPE, g_apszTYPES))
        {
            return false;
        }
        // The first state found wins, and charging comes last: a header with both "free-of-charge"
        // and "charging" is read as free of charge.
        for (const int nState : {1, 2, nCHARGING})
        {
            if (m_items[g_apszSTATES[nState]] != nullptr)
            {
                m_aoc.SetPropertyInt(uCP_AOC, nState);
                return nState != nCHARGING || ReadCharging();
            }
        }
        return ParseFault("without supported charging. Support '%s', '%s' and '%s'", g_apszSTATES[1], g_apszSTATES[2],
                          g_apszSTATES[nCHARGING]);
    }

    CCallProperties m_aoc;

private:
    bool ReadCharging()
    {
        if (!ReadName("charging-info", uCP_AOC_INFO, g_apszINFOS))
        {
            return false;
        }
        if (m_aoc.GetInt(uCP_AOC_INFO) == nPULSE)
        {
            return m_items["recorded-units"] == nullptr || ReadNumber("recorded-units", uCP_AOC_RECORDED_UNITS, 1);
        }
        if (const CGenericParam* const pCurrency = m_items["currency"])
        {
            m_aoc.SetPropertyStr(uCP_AOC_CURRENCY, pCurrency->GetValue());
        }
        // Amount and multiplier are both required, unlike the currency. A bad amount ends the
        // reading before the multiplier is looked at.
        return ReadNumber("amount", uCP_AOC_AMOUNT, 0) && ReadMultiplier();
    }

    bool ReadName(const char* pszItem, unsigned uType, Names names)
    {
        return ReadItem(pszItem, [&](const CToken& rtok) {
            // Case is ignored, and the position found is the value: "Terminated" gives 1.
            const auto it = std::ranges::find_if(names, [&](const char* psz) { return IsEqualNoCase(psz, rtok); });
            return it != names.end() && m_aoc.SetPropertyInt(uType, static_cast<int>(it - names.begin()));
        });
    }

    bool ReadNumber(const char* pszItem, unsigned uType, int nMin)
    {
        return ReadItem(pszItem, [&](const CToken& rtok) {
            int32_t nValue = 0;
            return JxSucceeded(rtok.GetInt32(nValue)) && nValue >= nMin && nValue <= nMAX_NUMBER &&
                   m_aoc.SetPropertyInt(uType, nValue);
        });
    }

    // By its value: "1", "1.0" and "1.00" are the same.
    bool ReadMultiplier()
    {
        int32_t nValue = 0;
        uint32_t uDivisor = 1;
        if (!ReadItem("multiplier", [&](const CToken& rtok) { return JxSucceeded(rtok.GetFloat(nValue, uDivisor)); }))
        {
            return false;
        }
        int64_t nThousandths = 1;
        for (int nIndex = 0; nIndex < std::ssize(g_apszMULTIPLIERS); ++nIndex, nThousandths *= 10)
        {
            // Compares nValue / uDivisor with nThousandths / 1000 by cross-multiplying, which
            // avoids rounding. For 1 / 100 the match is 1 * 1000 == 10 * 100 at index 1; for 100 /
            // 100 it is at index 3, "1.0". The products need 64 bits.
            if (int64_t{nValue} * 1000 == nThousandths * uDivisor)
            {
                return m_aoc.SetPropertyInt(uCP_AOC_MULTIPLIER, nIndex);
            }
        }
        return ParseFault("with bad value parameter '%s' value.", "multiplier");
    }

    // Looks the item up and lets read convert and store it. Absence and a false from read are
    // traced differently, so the readers need no trace of their own.
    template <typename TRead>
    bool ReadItem(const char* pszItem, TRead read)
    {
        const CGenericParam* const pItem = m_items[pszItem];
        if (pItem == nullptr)
        {
            return ParseFault("without parameter '%s'", pszItem);
        }
        return read(pItem->GetValue()) || ParseFault("with unsupported parameter '%s' value.", pszItem);
    }

    const CStorage& m_rStorage;
    CGenParamList m_items;
};

} // namespace

std::unique_ptr<CSipHeader> CSipAocHeaderParser::GenerateHeader(const CCallProperties& rAoc, const CStorage& rStorage)
{
    CWriter writer(rAoc, rStorage);
    // Text written before a fault is dropped with the writer, so no partial header gets out.
    return writer.Write() ? std::make_unique<CSipHeader>(ms_szHEADER, CRawHeader(writer.m_strValue)) : nullptr;
}

JxResult CSipAocHeaderParser::ParseHeader(const CSipPacketParser& rPacket, const CStorage& rStorage,
                                          std::optional<CCallProperties>& rAoc)
{
    // Emptied first, so that the caller finds no old value after a failure. A packet without the
    // header is a success that leaves it empty, so a caller has to check rAoc as well as the
    // result.
    rAoc.reset();
    const CSipHeader* const pHeader = rPacket.GetHeaderList().Get(ms_szHEADER);
    if (pHeader == nullptr)
    {
        return resS_OK;
    }
    CReader reader(rStorage);
    if (!reader.Read(ToSipText(*pHeader)))
    {
        return resFE_FAIL;
    }
    rAoc = std::move(reader.m_aoc);
    return resS_OK;
}

} // namespace JxTech
