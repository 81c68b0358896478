/*
 * Declares the information elements that need just a few octets, each as a final class that passes
 * itself and its identifier to the template CIsdnIeOf. Their fields are public and not checked on
 * assignment: a sender sets them, a receiver has Parse fill them. Encode is private in these
 * classes, so outside code has to reach it through the base class. Each of them can be built
 * without arguments, which is what CIsdnIes::Add relies on when it is called with none.
 */
#pragma once

#include "IsdnBase/Q931.h"
#include "IsdnIe/CIsdnIe.h"

#include <vector>

namespace JxTech
{

// The small elements of fixed form.

class CIsdnIeCause final : public CIsdnIeOf<CIsdnIeCause, eISDN_IE_CAUSE>
{
public:
    static constexpr size_t uMAX_DIAGNOSTICS = 28;

    CIsdnIeCause() = default;
    CIsdnIeCause(EIsdnLocation eLocation, EIsdnIeCauseValue eValue) : m_eLocation(eLocation), m_eValue(eValue) {}

    // They are sent behind the value; those of a received cause are not read.
    void SetDiagnostics(std::span<const uint8_t> diagnostics);

    bool Parse(CByteReader content, const CIsdnInterfaceInfo& rInfo) override;
    void Dump(const char* pszPrefix) const override;

    // After Parse this may be something other than CCITT. The location and the value have then
    // still been read as if they were coded by CCITT rules.
    EIsdnIeCodingStandard m_eCodingStandard = eCODING_CCITT;
    EIsdnLocation m_eLocation = eLOCATION_USER;
    // It is 0 after default construction, so a cause built that way needs its value set before it
    // is sent.
    EIsdnIeCauseValue m_eValue{};

private:
    bool Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const override;

    // SetDiagnostics alone changes it. Parse neither fills nor clears it, so an object that is
    // parsed into keeps the diagnostics it would send.
    std::vector<uint8_t> m_vecDiagnostics;
};

class CIsdnIeCallState final : public CIsdnIeOf<CIsdnIeCallState, eISDN_IE_CALL_STATE>
{
public:
    // The constructor is explicit so that a bare state value does not silently turn into an
    // element.
    explicit CIsdnIeCallState(EIsdnIeCsValue eValue = eCALL_STATE_NULL) : m_eValue(eValue) {}

    // Yields a state in the form in which IsCompatibleCallState takes both of its arguments.
    static EIsdnIeCsValue ConvertCallState(EIsdnState eState) { return EIsdnIeCsValue{GetCallStateValue(eState)}; }
    static bool IsCompatibleCallState(EIsdnIeCsValue eOwn, EIsdnIeCsValue ePeer, ESwitchType eSwitchType);

    bool Parse(CByteReader content, const CIsdnInterfaceInfo& rInfo) override;
    void Dump(const char* pszPrefix) const override;

    // Encode and Dump use it. Parse accepts nothing but CCITT and does not write it.
    EIsdnIeCodingStandard m_eCodingStandard = eCODING_CCITT;
    EIsdnIeCsValue m_eValue;

private:
    bool Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const override;
};

class CIsdnIeProgressIndicator final : public CIsdnIeOf<CIsdnIeProgressIndicator, eISDN_IE_PROGRESS_INDICATOR>
{
public:
    CIsdnIeProgressIndicator() = default;
    CIsdnIeProgressIndicator(EIsdnLocation eLocation, EIsdnIePiProgressDescription eDescription)
        : m_eLocation(eLocation), m_eDescription(eDescription)
    {
    }

    bool Parse(CByteReader content, const CIsdnInterfaceInfo& rInfo) override;
    void Dump(const char* pszPrefix) const override;

    EIsdnIeCodingStandard m_eCodingStandard = eCODING_CCITT;
    EIsdnLocation m_eLocation = eLOCATION_USER;
    // The default is a real statement, not an empty mark: an element sent without setting it says
    // that the call is not end-to-end.
    EIsdnIePiProgressDescription m_eDescription = ePROGRESS_NOT_END_TO_END;

private:
    bool Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const override;
};

class CIsdnIeNotificationIndicator final
    : public CIsdnIeOf<CIsdnIeNotificationIndicator, eISDN_IE_NOTIFICATION_INDICATOR>
{
public:
    explicit CIsdnIeNotificationIndicator(EIsdnIeNiNotificationDescription eDescription = eNOTIFICATION_USER_SUSPENDED)
        : m_eDescription(eDescription)
    {
    }

    bool Parse(CByteReader content, const CIsdnInterfaceInfo& rInfo) override;
    void Dump(const char* pszPrefix) const override;

    // Like the progress description, it starts with a meaningful value, so a sender that forgets
    // to set it reports a suspended user.
    EIsdnIeNiNotificationDescription m_eDescription;

private:
    bool Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const override;
};

class CIsdnIeSignal final : public CIsdnIeOf<CIsdnIeSignal, eISDN_IE_SIGNAL>
{
public:
    explicit CIsdnIeSignal(EIsdnIeSignalValue eValue = eISDN_SIGNAL_DIAL_TONE) : m_eValue(eValue) {}

    bool Parse(CByteReader content, const CIsdnInterfaceInfo& rInfo) override;
    void Dump(const char* pszPrefix) const override;

    // It can hold a number that has no name in the enum, since Parse takes any octet.
    EIsdnIeSignalValue m_eValue;

private:
    bool Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const override;
};

class CIsdnIeRestartIndicator final : public CIsdnIeOf<CIsdnIeRestartIndicator, eISDN_IE_RESTART_INDICATOR>
{
public:
    explicit CIsdnIeRestartIndicator(EIsdnIeRiRestartClass eClass = eRESTART_INDICATED) : m_eClass(eClass) {}

    bool Parse(CByteReader content, const CIsdnInterfaceInfo& rInfo) override;
    void Dump(const char* pszPrefix) const override;

    // After a successful Parse it is either eRESTART_INDICATED or at least
    // eRESTART_SINGLE_INTERFACE. A value assigned directly gets no such check, and Encode cuts it
    // to three bits.
    EIsdnIeRiRestartClass m_eClass;

private:
    bool Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const override;
};

class CIsdnIeChangeStatus final : public CIsdnIeOf<CIsdnIeChangeStatus, eISDN_IE_CHANGE_STATUS>
{
public:
    bool Parse(CByteReader content, const CIsdnInterfaceInfo& rInfo) override;
    void Dump(const char* pszPrefix) const override;

    // Encode sends three bits of the status and one of the preference; anything above them is
    // lost.
    EIsdnIeChannelStatus m_eNewStatus = eCHANNEL_STATUS_IN_SERVICE;
    EIsdnIeStatusPreference m_ePreference = ePREFERENCE_CHANNEL;

private:
    bool Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const override;
};

// The elements that are repeated behind it stand in the order of their priority.
class CIsdnIeRepeatIndicator final : public CIsdnIeOf<CIsdnIeRepeatIndicator, eISDN_IE_REPEAT_INDICATOR>
{
public:
    // Fits in the low four bits beside the identifier. In Q.931 the value 2 announces a list in
    // order of priority.
    static constexpr int GetRepeatIndicator() { return 2; }

    // Accepts the element without reading anything, so the value a peer sent is not kept, and
    // GetRepeatIndicator says nothing about it.
    bool Parse(CByteReader, const CIsdnInterfaceInfo&) override { return true; }
    void Dump(const char* pszPrefix) const override;

private:
    bool Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const override;
};

class CIsdnIeSendingComplete final : public CIsdnIeOf<CIsdnIeSendingComplete, eISDN_IE_SENDING_COMPLETE>
{
public:
    // There is no content to judge, so receiving the element is enough for success.
    bool Parse(CByteReader, const CIsdnInterfaceInfo&) override { return true; }
    void Dump(const char* pszPrefix) const override;

private:
    bool Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const override;
};

} // namespace JxTech
