#pragma once

#include <memory>

namespace JxTech
{

template <auto pfnRelease>
struct SRelease
{
    template <typename T>
    void operator()(T* p) const
    {
        pfnRelease(p);
    }
};

// The only holder of an object of the crypto library, with the library's function that ends it.
template <typename T, auto pfnRelease>
using COwned = std::unique_ptr<T, SRelease<pfnRelease>>;

} // namespace JxTech
