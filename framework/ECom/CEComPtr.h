#pragma once

#include "ECom/ECom.h"

#include <utility>

namespace JxTech
{

// Owns one reference on a component, and gives it back at the end of its scope.
template <typename TInterface>
class CEComPtr
{
public:
    CEComPtr() = default;
    CEComPtr(const CEComPtr& rFrom) : m_p(rFrom.m_p)
    {
        if (m_p != nullptr)
        {
            m_p->AddIfRef();
        }
    }
    CEComPtr(CEComPtr&& rFrom) noexcept : m_p(std::exchange(rFrom.m_p, nullptr)) {}
    ~CEComPtr() { Reset(); }
    CEComPtr& operator=(CEComPtr from) noexcept
    {
        std::swap(m_p, from.m_p);
        return *this;
    }

    // Takes over a reference that the caller holds.
    static CEComPtr Attach(TInterface* p)
    {
        CEComPtr owned;
        owned.m_p = p;
        return owned;
    }
    // Adds a reference of its own.
    static CEComPtr Share(TInterface* p)
    {
        if (p != nullptr)
        {
            p->AddIfRef();
        }
        return Attach(p);
    }

    TInterface* Get() const { return m_p; }
    TInterface* operator->() const { return m_p; }
    TInterface& operator*() const { return *m_p; }
    explicit operator bool() const { return m_p != nullptr; }

    TInterface* Detach() { return std::exchange(m_p, nullptr); }
    void Reset() { ReleaseIf(m_p); }
    // For functions that hand out a reference through a pointer.
    TInterface** Receive()
    {
        Reset();
        return &m_p;
    }

    JxResult CreateInstance(const SEComGuid& rclsid) { return CreateEComInstance(rclsid, nullptr, Receive()); }
    JxResult QueryFrom(IEComUnknown* pFrom) { return QueryIf(pFrom, Receive()); }

private:
    TInterface* m_p = nullptr;
};

} // namespace JxTech
