/*
 * Defines four families of small objects, for progress, connection, release and messages, each
 * with its own numbering of kinds. CCallInfo ties a class to one kind at compile time, and
 * CallInfoAs relies on that tie to turn a family pointer into the concrete class without run-time
 * type information. Kinds without details are mere aliases of CCallInfo; the others derive from it
 * and hold their own copies of what they are given, or take it over, so they do not depend on the
 * sender's objects.
 */
#pragma once

#include "CallManager/CCallProperties.h"

#include <memory>

// The details that travel with the events of a call, one family for each operation of ICallInterface. The receiver
// switches on GetType(), or asks for the class that it wants:
//
//     if (const auto* pDtmf = CallInfoAs<CCallMessageInfoDtmf>(pInfo)) { Play(pDtmf->GetDtmf()); }

namespace JxTech
{

class ICallProgressInfo
{
public:
    enum EType : int
    {
        eRINGING = 1,
        ePROGRESSING = 2,
        ePROCEED = 3,
        eTRYING = 4
    };

    // Virtual, as in the other families, so that an owner may delete the object through a pointer
    // to the family.
    virtual ~ICallProgressInfo() = default;
    virtual EType GetType() const = 0;
};

class ICallConnectInfo
{
public:
    // Numbers are unique only within a family: eCALL_DIVERSION is 1 here and 16 in
    // ICallMessageInfo. A number without its family says nothing.
    enum EType : int
    {
        eCALL_DIVERSION = 1
    };

    virtual ~ICallConnectInfo() = default;
    virtual EType GetType() const = 0;
};

class ICallReleaseInfo
{
public:
    // This family starts at 0, the others at 1. Zero is thus a real kind here and cannot stand for
    // "no information"; CallInfoAs takes a null pointer for that.
    enum EType : int
    {
        eFORWARD = 0,
        eTRANSFEREE_TRANSFEROR = 1,
        eAOC = 2,
        eTRANSFEROR_TARGET = 3,
        eINITIAL_REGISTRATION = 4
    };

    virtual ~ICallReleaseInfo() = default;
    virtual EType GetType() const = 0;
};

class ICallMessageInfo
{
public:
    // A request and its answer are kinds of their own, such as eHOLD with 3 and eHOLD_RESULT with
    // 4. For eTRANSFEREE_TRANSFER_REQUEST there is only a reject.
    enum EType : int
    {
        eDTMF = 1,
        eDISCONNECT = 2,
        eHOLD = 3,
        eHOLD_RESULT = 4,
        eRESUME = 5,
        eRESUME_RESULT = 6,
        eHOOK_FLASH = 7,
        eTRANSFEREE_TRANSFER_REQUEST = 8,
        eTRANSFEREE_TRANSFER_REJECT = 9,
        eTRANSFEROR_TRANSFER_REQUEST = 10,
        eTRANSFEROR_TRANSFER_RESULT = 11,
        eCALL_WAITING_TONE_PLAY = 12,
        eCALL_WAITING_TONE_STOP = 13,
        eCONFERENCE_COMMAND_REQUEST = 14,
        eCONFERENCE_COMMAND_RESULT = 15,
        eCALL_DIVERSION = 16,
        eAOC = 17,
        eCALL_REROUTEING = 18
    };

    virtual ~ICallMessageInfo() = default;
    virtual EType GetType() const = 0;
};

// One kind of a family. By itself, a kind that has nothing more to tell.
template <typename TFamily, typename TFamily::EType eKIND>
class CCallInfo : public TFamily
{
public:
    // Lets CallInfoAs know the kind of a class without an object of it.
    static constexpr typename TFamily::EType eTYPE = eKIND;

    // Final, because a derived class that reported another kind would lead CallInfoAs to a wrong
    // cast.
    typename TFamily::EType GetType() const final { return eKIND; }
};

// Null when there is no information, or one of another kind. It takes plain and owning pointers.
template <typename TInfo, typename TPointer>
const TInfo* CallInfoAs(const TPointer& rpInfo)
{
    // A DTMF message answers 1, so asking it for CCallMessageInfoHold, whose eTYPE is 3, gives
    // null. The static cast holds only while no two classes of a family share a kind. Taking the
    // address of *rpInfo yields a plain pointer from an owning one too; the result owns nothing
    // and ends with the information.
    return rpInfo != nullptr && rpInfo->GetType() == TInfo::eTYPE ? static_cast<const TInfo*>(&*rpInfo) : nullptr;
}

// The two flags are public and can be changed after construction, while the properties can only be
// read.
class CCallProgressInfoRinging final : public CCallInfo<ICallProgressInfo, ICallProgressInfo::eRINGING>
{
public:
    CCallProgressInfoRinging(bool bStreamOn, const CCallProperties& rProperties, bool bCallWaiting)
        : m_bStreamOn(bStreamOn), m_bCallWaiting(bCallWaiting), m_properties(rProperties)
    {
    }
    // Leaves the properties empty. Both arguments are bool, so the compiler will not notice if
    // they change places; the stream comes first, as in the longer form.
    CCallProgressInfoRinging(bool bStreamOn, bool bCallWaiting) : m_bStreamOn(bStreamOn), m_bCallWaiting(bCallWaiting)
    {
    }

    const CCallProperties& GetProperties() const { return m_properties; }

    bool m_bStreamOn;    // The sender already has sound for the caller: ring-back or an announcement.
    bool m_bCallWaiting; // The line that rings is in another call.

private:
    CCallProperties m_properties;
};

class CCallProgressInfoProgressing final : public CCallInfo<ICallProgressInfo, ICallProgressInfo::ePROGRESSING>
{
public:
    // Explicit, so that a lone bool does not turn into progress information. To set bTrying, the
    // properties before it must be given as well, if only as {}.
    explicit CCallProgressInfoProgressing(bool bStreamOn, const CCallProperties& rProperties = {}, bool bTrying = false)
        : m_bStreamOn(bStreamOn), m_bTrying(bTrying), m_properties(rProperties)
    {
    }

    const CCallProperties& GetProperties() const { return m_properties; }

    bool m_bStreamOn;
    // Unlike CCallProgressInfoTrying, which is a kind of its own without details, this flag comes
    // together with properties and m_bStreamOn. A receiver that looks only for eTRYING misses it.
    bool m_bTrying; // An exchange has the call, and has said no more than a server that is trying.

private:
    CCallProperties m_properties;
};

using CCallProgressInfoProceed = CCallInfo<ICallProgressInfo, ICallProgressInfo::ePROCEED>;
// A server on the way has the call. Whether anybody behind it is within reach is open.
using CCallProgressInfoTrying = CCallInfo<ICallProgressInfo, ICallProgressInfo::eTRYING>;

// The only kind of its family, and it carries a copy of the properties given to it.
class CCallConnectInfoCallDiversion final : public CCallInfo<ICallConnectInfo, ICallConnectInfo::eCALL_DIVERSION>
{
public:
    explicit CCallConnectInfoCallDiversion(const CCallProperties& rDiversion) : m_diversion(rDiversion) {}

    const CCallProperties& GetDiversion() const { return m_diversion; }

private:
    CCallProperties m_diversion;
};

// The caller is to call this destination instead.
class CCallReleaseInfoForward final : public CCallInfo<ICallReleaseInfo, ICallReleaseInfo::eFORWARD>
{
public:
    explicit CCallReleaseInfoForward(const CCallProperties& rDestination) : m_destination(rDestination) {}

    const CCallProperties& GetDstProperties() const { return m_destination; }

private:
    CCallProperties m_destination;
};

// AOC properties can arrive in three ways: with a release as here, in a CCallMessageInfoAoc, or
// within a CCallMessageInfoDisconnect.
class CCallReleaseAoc final : public CCallInfo<ICallReleaseInfo, ICallReleaseInfo::eAOC>
{
public:
    explicit CCallReleaseAoc(const CCallProperties& rAoc) : m_aoc(rAoc) {}

    const CCallProperties& GetAocProperties() const { return m_aoc; }

private:
    CCallProperties m_aoc;
};

// A transfer has made these two calls needless.
using CCallReleaseTransfereeTransferor = CCallInfo<ICallReleaseInfo, ICallReleaseInfo::eTRANSFEREE_TRANSFEROR>;
using CCallReleaseTransferorTarget = CCallInfo<ICallReleaseInfo, ICallReleaseInfo::eTRANSFEROR_TARGET>;
// The SIP server wants a new initial registration.
using CCallReleaseInitialRegistration = CCallInfo<ICallReleaseInfo, ICallReleaseInfo::eINITIAL_REGISTRATION>;

using CCallMessageInfoHold = CCallInfo<ICallMessageInfo, ICallMessageInfo::eHOLD>;
using CCallMessageInfoResume = CCallInfo<ICallMessageInfo, ICallMessageInfo::eRESUME>;
using CCallMessageInfoHookFlash = CCallInfo<ICallMessageInfo, ICallMessageInfo::eHOOK_FLASH>;
using CCallMessageInfoTransfereeTransferReject =
    CCallInfo<ICallMessageInfo, ICallMessageInfo::eTRANSFEREE_TRANSFER_REJECT>;
using CCallMessageInfoCallWaitingToneStop = CCallInfo<ICallMessageInfo, ICallMessageInfo::eCALL_WAITING_TONE_STOP>;

// The answer to a request.
template <ICallMessageInfo::EType eKIND>
class CCallMessageInfoResult final : public CCallInfo<ICallMessageInfo, eKIND>
{
public:
    // The kind comes from the template argument, so the answers to a hold and to a resume stay
    // distinct types for CallInfoAs although both hold one bool. Nothing in it identifies the
    // request; the receiver has to know what it asked.
    explicit CCallMessageInfoResult(bool bSuccess) : m_bSuccess(bSuccess) {}

    bool IsSuccess() const { return m_bSuccess; }

private:
    bool m_bSuccess;
};

using CCallMessageInfoHoldResult = CCallMessageInfoResult<ICallMessageInfo::eHOLD_RESULT>;
using CCallMessageInfoResumeResult = CCallMessageInfoResult<ICallMessageInfo::eRESUME_RESULT>;
using CCallMessageInfoTransferorTransferResult = CCallMessageInfoResult<ICallMessageInfo::eTRANSFEROR_TRANSFER_RESULT>;
using CCallMessageInfoConferenceCommandResult = CCallMessageInfoResult<ICallMessageInfo::eCONFERENCE_COMMAND_RESULT>;

class CCallMessageInfoDtmf final : public CCallInfo<ICallMessageInfo, ICallMessageInfo::eDTMF>
{
public:
    // Keeps the text as it is given; neither its length nor its characters are checked.
    explicit CCallMessageInfoDtmf(const CString& rstrDtmf) : m_strDtmf(rstrDtmf) {}

    const CString& GetDtmf() const { return m_strDtmf; }

private:
    CString m_strDtmf;
};

// Owns its AOC properties through a unique_ptr and so cannot be copied, unlike the classes here
// that hold their properties by value.
class CCallMessageInfoDisconnect final : public CCallInfo<ICallMessageInfo, ICallMessageInfo::eDISCONNECT>
{
public:
    CCallMessageInfoDisconnect(bool bInbandInfoAvail, unsigned uCause, bool bAocRequested,
                               std::unique_ptr<CCallProperties> pAoc)
        : m_bInbandInfoAvail(bInbandInfoAvail), m_uCause(uCause), m_bAocRequested(bAocRequested),
          m_pAoc(std::move(pAoc))
    {
    }

    bool IsInbandInfoAvail() const { return m_bInbandInfoAvail; }
    unsigned GetCause() const { return m_uCause; }
    // Independent of GetAocProperties: nothing here ties the flag to the pointer, so test the
    // pointer itself before using it.
    bool IsAocRequested() const { return m_bAocRequested; }
    const CCallProperties* GetAocProperties() const { return m_pAoc.get(); } // Null: none.

private:
    bool m_bInbandInfoAvail;
    unsigned m_uCause;
    bool m_bAocRequested;
    std::unique_ptr<CCallProperties> m_pAoc;
};

// Describes its target by properties, whereas the transferor's request below has a URL or the id
// of a call.
class CCallMessageInfoTransfereeTransferRequest final
    : public CCallInfo<ICallMessageInfo, ICallMessageInfo::eTRANSFEREE_TRANSFER_REQUEST>
{
public:
    explicit CCallMessageInfoTransfereeTransferRequest(const CCallProperties& rTarget) : m_target(rTarget) {}

    const CCallProperties& GetTarget() const { return m_target; }

private:
    CCallProperties m_target;
};

// A blind transfer names its target; an attended one the call that the transferor has with it.
class CCallMessageInfoTransferorTransferRequest final
    : public CCallInfo<ICallMessageInfo, ICallMessageInfo::eTRANSFEROR_TRANSFER_REQUEST>
{
public:
    // Leaves the call id at 0, which is then no id but an unused field.
    explicit CCallMessageInfoTransferorTransferRequest(const CString& rstrTargetUrl)
        : m_bBlind(true), m_strTargetUrl(rstrTargetUrl)
    {
    }
    // Leaves m_bBlind false and the URL empty. Built with 42, it answers false, 42 and an empty
    // text; ask IsBlindTransfer first to know which of the two getters counts.
    explicit CCallMessageInfoTransferorTransferRequest(unsigned uTargetCallId) : m_uTargetCallId(uTargetCallId) {}

    bool IsBlindTransfer() const { return m_bBlind; }
    unsigned GetTargetCallId() const { return m_uTargetCallId; }
    // Returns a copy, which outlives the information; the references that the other classes hand
    // out do not.
    CString GetTargetUrl() const { return m_strTargetUrl; }

private:
    bool m_bBlind = false;
    unsigned m_uTargetCallId = 0;
    CString m_strTargetUrl;
};

// Carries two texts for the tone's start, either of which may be empty. The kind that stops the
// tone needs no details and is a plain CCallInfo.
class CCallMessageInfoCallWaitingTonePlay final
    : public CCallInfo<ICallMessageInfo, ICallMessageInfo::eCALL_WAITING_TONE_PLAY>
{
public:
    CCallMessageInfoCallWaitingTonePlay(const CString& rstrNumber, const CString& rstrName)
        : m_strNumber(rstrNumber), m_strName(rstrName)
    {
    }

    const CString& GetNumber() const { return m_strNumber; }
    const CString& GetName() const { return m_strName; }

private:
    CString m_strNumber;
    CString m_strName;
};

// Its answer, CCallMessageInfoConferenceCommandResult, repeats neither the channel nor the
// command, so the sender must remember both until it arrives.
class CCallMessageInfoConferenceCommandRequest final
    : public CCallInfo<ICallMessageInfo, ICallMessageInfo::eCONFERENCE_COMMAND_REQUEST>
{
public:
    enum ECommand
    {
        eBASICCALL = 0,
        eCONFERENCE = 1,
        eQUIETHOLD = 2
    };

    CCallMessageInfoConferenceCommandRequest(unsigned uChannelId, ECommand eCommand)
        : m_uChannelId(uChannelId), m_eCommand(eCommand)
    {
    }

    unsigned GetChannelId() const { return m_uChannelId; }
    ECommand GetCommand() const { return m_eCommand; }

private:
    unsigned m_uChannelId;
    ECommand m_eCommand;
};

// Has the same content as CCallMessageInfoCallRerouteing; only the kinds, 16 and 18, tell a
// receiver which of the two is meant.
class CCallMessageInfoCallDiversion final : public CCallInfo<ICallMessageInfo, ICallMessageInfo::eCALL_DIVERSION>
{
public:
    explicit CCallMessageInfoCallDiversion(const CCallProperties& rDestination) : m_destination(rDestination) {}

    const CCallProperties& GetDestination() const { return m_destination; }

private:
    CCallProperties m_destination;
};

class CCallMessageInfoAoc final : public CCallInfo<ICallMessageInfo, ICallMessageInfo::eAOC>
{
public:
    explicit CCallMessageInfoAoc(const CCallProperties& rAoc) : m_aoc(rAoc) {}

    // A reference, so there is always a set of properties, though perhaps an empty one; the getter
    // of CCallMessageInfoDisconnect may return null.
    const CCallProperties& GetAoc() const { return m_aoc; }

private:
    CCallProperties m_aoc;
};

// A separate class rather than an alias of the diversion, since an alias would share its eTYPE and
// CallInfoAs could not tell them apart.
class CCallMessageInfoCallRerouteing final : public CCallInfo<ICallMessageInfo, ICallMessageInfo::eCALL_REROUTEING>
{
public:
    explicit CCallMessageInfoCallRerouteing(const CCallProperties& rDestination) : m_destination(rDestination) {}

    const CCallProperties& GetDestination() const { return m_destination; }

private:
    CCallProperties m_destination;
};

} // namespace JxTech
