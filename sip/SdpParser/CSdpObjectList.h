#pragma once

#include "SdpParser/CSdpLine.h"

#include <algorithm>
#include <memory>

namespace JxTech
{

// Attributes of several classes, held like values: a copy of the list holds clones, and equality looks at
// the attributes. No entry is null.
template <typename T>
class CSdpObjectList : public std::vector<std::unique_ptr<T>>
{
    using CBase = std::vector<std::unique_ptr<T>>;

public:
    CSdpObjectList() = default;
    CSdpObjectList(CSdpObjectList&&) noexcept = default;
    CSdpObjectList(const CSdpObjectList& rFrom) : CBase()
    {
        this->reserve(rFrom.size());
        for (const auto& rpObject : rFrom)
        {
            this->push_back(rpObject->Clone());
        }
    }
    CSdpObjectList& operator=(CSdpObjectList rFrom) noexcept
    {
        CBase::operator=(std::move(static_cast<CBase&>(rFrom)));
        return *this;
    }

    bool operator==(const CSdpObjectList& rOther) const
    {
        return std::equal(this->begin(), this->end(), rOther.begin(), rOther.end(),
                          [](const auto& rpA, const auto& rpB) { return *rpA == *rpB; });
    }
};

template <typename T>
JxResult ParseAndAppend(CSdpObjectList<T>& rlst, CSdpLine line)
{
    auto pObject = std::make_unique<T>();
    const JxResult res = pObject->Parse(line);
    if (JxSucceeded(res))
    {
        rlst.push_back(std::move(pObject));
    }
    return res;
}

} // namespace JxTech
