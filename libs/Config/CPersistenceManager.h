#pragma once

#include "Cap/CBlob.h"
#include "Config/SavedObjects.h"
#include "Csb/VornStorage.h"

#include <atomic>
#include <functional>
#include <string>

namespace JxTech
{

// Keeps the configuration of one service in its "mix.cfg".
//
// It belongs to the service's thread. Only the news of a change come from elsewhere: the first one since the last save
// calls onChange, on the thread of the configuration model.
class CPersistenceManager final : private IMixGenericObserver
{
public:
    static constexpr uint64_t uLONGEST_WAIT_MS = 120'000; // After the first change,
    static inline uint64_t ms_uQuietMs = 10'000;          // or so long after the last one. Tests are in a hurry.

    CPersistenceManager(EVornStorageEntity eEntity, const char* pszService, std::function<void()> onChange);
    ~CPersistenceManager() override { Stop(); }

    // Gives the saved objects to the model, and listens to changes from then on. Without a file the service begins with
    // the profile's rows. False when there is a file that cannot be read: it is put aside as "mix.cfg.bad".
    // rvecRefused: the objects whose saved values no longer fit; rvecRefusedRows: the rows that do not.
    bool Load(CVector<SUnalignedUInt16>& rvecRefused, CVector<CString>& rvecRefusedRows);
    // The service has its objects. Rows that it has made until now come again at the next start: they are no change.
    void OnStarted() { m_bStarting = false; }
    void Stop(); // Listens no more.

    // Until the next save is due; 0: now.
    uint64_t GetSaveDelayMs() const;
    // Nothing happens without changes, between an import and the next start, nor after Stop: the objects are gone.
    JxResult Save();

    // In force from the next start on. A text without any objects is a reset: its sender has never changed anything.
    JxResult Import(std::string_view text);
    JxResult Export(CBlob& rblobText);
    JxResult Reset();

    const CString& GetPath() const { return m_strPath; }

private:
    void EvScalarModified(SUnalignedUInt16 uScalar) override;
    void EvColumnarModified(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar) override;
    void EvRowDeleted(SUnalignedUInt16 uTable, const CMixKey* pKey) override;
    void EvRowInserted(SUnalignedUInt16 uTable, const CMixKey* pKey) override;

    bool Exists() const; // Also when nobody can tell.
    void PutAside();
    bool IsOwn(SUnalignedUInt16 uObject) const;
    void OnChange();
    bool Write(std::string& rstrText) const; // False when the rows change meanwhile.
    JxResult Replace(std::string_view text);

    const EVornStorageEntity m_eEntity;
    const CString m_strService;
    const CString m_strPath;
    const std::function<void()> m_onChange;

    bool m_bListening = false;
    bool m_bInTheWay = false; // A file that cannot be read could not be put aside either.
    bool m_bReplaced = false; // What runs is not what the file says, and must not overwrite it.
    std::string m_strUnsaved; // After a failure, for the next start.
    std::atomic<bool> m_bStarting{false};
    std::atomic<bool> m_bChanged{false};
    std::atomic<uint64_t> m_uFirstChangeMs{0};
    std::atomic<uint64_t> m_uLastChangeMs{0};
};

} // namespace JxTech
