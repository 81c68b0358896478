#pragma once

#include "Cap/CAATree.h"
#include "Cap/CPair.h"

namespace JxTech
{

// Values under keys, in the order of the keys.
//
//     for (const auto& [rstrName, rstPeer] : m_mapPeers) ...
//
// Entries stay where they are until they are erased. Threads may read one map at the same time.
template <typename K, typename V>
class CMap : public CAATree<CMapPair<K, V>, K>
{
    using TTree = CAATree<CMapPair<K, V>, K>;

public:
    using TTree::TTree;

    // resFE_DUPLICATE, and nothing changes, when the key is there.
    JxResult Insert(K key, V value)
    {
        return this->Build(key, [&](void* p) { new (p) CMapPair<K, V>{std::move(key), std::move(value)}; });
    }
    // The same with a value-initialised value, whose address the caller gets.
    JxResult InsertKey(const K& rKey, V** ppValue)
    {
        return this->Build(rKey, [&](void* p) { *ppValue = &(new (p) CMapPair<K, V>{rKey, V()})->second; });
    }

    // Null when the key is absent.
    V* FindPtr(typename TTree::TKey key)
    {
        CMapPair<K, V>* const pPair = this->FindNode(key);
        return pPair == nullptr ? nullptr : &pPair->second;
    }
    const V* FindPtr(typename TTree::TKey key) const { return const_cast<CMap*>(this)->FindPtr(key); }
};

} // namespace JxTech
