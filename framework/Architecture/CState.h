#pragma once

#include "Cap/CString.h"

namespace JxTech
{

// One state of a hierarchical state machine: objects with a parent and, unless they are leaves, a default
// sub-state. The machine's states derive from it and add a virtual handler for each event.
//
// A state without a default sub-state becomes the current one when it is entered.
class CState
{
public:
    CState() = default;
    explicit CState(const char* pszName, CState* pParent = nullptr) : m_pParent(pParent), m_strName(pszName) {}
    virtual ~CState() = default;
    CState(const CState&) = delete;
    CState& operator=(const CState&) = delete;

    // Builds the tree; before the machine is started.
    void SetHierarchy(CState* pParent, CState* pDefaultSubState)
    {
        m_pParent = pParent;
        m_pDefaultSubState = pDefaultSubState;
    }
    void SetName(const CString& rstrName) { m_strName = rstrName; }

    CState* GetParent() const { return m_pParent; } // Null at the root.
    CState* GetDefaultSubState() const { return m_pDefaultSubState; }
    const CString& GetName() const { return m_strName; }

    virtual void EntryAction() {}
    virtual void ActivatedAction() {} // The state has become the current one.
    virtual void ExitAction() {}
    virtual void InitialTransitionAction() {} // Before the default sub-state is entered.

    void EnterDefaultSubState();
    // Enters the whole machine from its root.
    void StartStateMachine();
    // Leaves the whole machine from its current state.
    void ExitToRoot();

protected:
    // The machine takes note of its new current state.
    virtual void SetCurrentState(CState* pState) = 0;

private:
    CState* m_pParent = nullptr;
    CState* m_pDefaultSubState = nullptr;
    CString m_strName;
};

} // namespace JxTech
