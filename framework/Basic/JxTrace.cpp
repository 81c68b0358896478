#include "Basic/JxTrace.h"

#include "Basic/CMutex.h"

#include <algorithm>
#include <string_view>

namespace JxTech
{

SJxTraceNode g_stTraceRoot;

namespace
{

CMutex ms_mutexTree; // For the links between the nodes; trace calls need none of them.

SJxTraceNode* FindNode(const char* pszPath)
{
    std::string_view rest(pszPath == nullptr ? "" : pszPath);
    if (!rest.starts_with('/'))
    {
        return nullptr;
    }
    rest.remove_prefix(1);

    SJxTraceNode* pstNode = &g_stTraceRoot;
    while (!rest.empty() && pstNode != nullptr)
    {
        const std::string_view name = rest.substr(0, rest.find('/'));
        rest.remove_prefix(std::min(name.size() + 1, rest.size()));
        pstNode = pstNode->m_pstFirstChild;
        while (pstNode != nullptr && name != pstNode->m_pszName)
        {
            pstNode = pstNode->m_pstNextSibling;
        }
    }
    return pstNode;
}

template <typename TChange>
void ChangeTree(SJxTraceNode& rstNode, bool bRecursive, TChange change)
{
    change(rstNode);
    for (SJxTraceNode* pst = rstNode.m_pstFirstChild; bRecursive && pst != nullptr; pst = pst->m_pstNextSibling)
    {
        ChangeTree(*pst, true, change);
    }
}

template <typename TChange>
bool ChangeNode(const char* pszPath, bool bRecursive, TChange change)
{
    CMutexLock lock(ms_mutexTree);
    SJxTraceNode* pstNode = FindNode(pszPath);
    if (pstNode == nullptr)
    {
        return false;
    }
    ChangeTree(*pstNode, bRecursive, change);
    return true;
}

// The link that leads to the node, or the one behind the parent's last child.
SJxTraceNode** FindLink(SJxTraceNode& rstParent, const SJxTraceNode* pstNode)
{
    SJxTraceNode** ppstLink = &rstParent.m_pstFirstChild;
    while (*ppstLink != nullptr && *ppstLink != pstNode)
    {
        ppstLink = &(*ppstLink)->m_pstNextSibling;
    }
    return ppstLink;
}

void DumpNode(const SJxTraceNode& rstNode, int nIndentation)
{
    JxTrace0(nullptr, g_stTraceRoot, "%d->%*c+-- %s", rstNode.m_bEnabled.load(), nIndentation, ' ',
             rstNode.m_pszName != nullptr ? rstNode.m_pszName : "/");
    for (const SJxTraceNode* pst = rstNode.m_pstFirstChild; pst != nullptr; pst = pst->m_pstNextSibling)
    {
        DumpNode(*pst, nIndentation + 4);
    }
}

} // namespace

bool JxTraceRegisterNode(SJxTraceNode* pstParent, SJxTraceNode* pstNode, const char* pszName)
{
    if (pstParent == nullptr || pstNode == nullptr || pszName == nullptr)
    {
        return false;
    }
    CMutexLock lock(ms_mutexTree);
    SJxTraceNode** ppstLink = FindLink(*pstParent, pstNode);
    if (*ppstLink == nullptr)
    {
        pstNode->m_pstNextSibling = nullptr;
        pstNode->m_pstFirstChild = nullptr;
        *ppstLink = pstNode;
    }
    pstNode->m_pszName = pszName;
    pstNode->m_uLevels = pstParent->m_uLevels.load();
    pstNode->m_bEnabled = true;
    return true;
}

bool JxTraceUnregisterNode(SJxTraceNode* pstParent, SJxTraceNode* pstNode)
{
    if (pstParent == nullptr || pstNode == nullptr)
    {
        return false;
    }
    CMutexLock lock(ms_mutexTree);
    SJxTraceNode** ppstLink = FindLink(*pstParent, pstNode);
    if (*ppstLink == nullptr)
    {
        return false;
    }
    *ppstLink = pstNode->m_pstNextSibling;
    while (pstNode->m_pstFirstChild != nullptr)
    {
        JxTraceUnregisterNode(pstNode, pstNode->m_pstFirstChild);
    }
    pstNode->m_bEnabled = false;
    pstNode->m_pszName = nullptr;
    pstNode->m_pstNextSibling = nullptr;
    return true;
}

bool JxTraceEnableNode(const char* pszPath, bool bRecursive)
{
    return ChangeNode(pszPath, bRecursive, [](SJxTraceNode& rst) { rst.m_bEnabled = true; });
}

bool JxTraceDisableNode(const char* pszPath, bool bRecursive)
{
    return ChangeNode(pszPath, bRecursive, [](SJxTraceNode& rst) { rst.m_bEnabled = false; });
}

bool JxTraceEnableNodeLevel(const char* pszPath, uint32_t uMask, bool bRecursive)
{
    return ChangeNode(pszPath, bRecursive, [uMask](SJxTraceNode& rst) { rst.m_uLevels |= uMask; });
}

bool JxTraceDisableNodeLevel(const char* pszPath, uint32_t uMask, bool bRecursive)
{
    return ChangeNode(pszPath, bRecursive, [uMask](SJxTraceNode& rst) { rst.m_uLevels &= ~uMask; });
}

bool JxTraceEnableNodeMaxLevels(const char* pszPath, uint32_t uLevel, bool bRecursive)
{
    // Every level up to that of the given bit.
    return JxTraceEnableNodeLevel(pszPath, 2 * (uLevel & 0xFFFF) - 1, bRecursive);
}

void JxTraceEnableMaxLevels(uint32_t uLevel)
{
    JxTraceEnableNodeMaxLevels("/", uLevel, true);
}

void JxTraceEnableLevel(uint32_t uMask)
{
    JxTraceEnableNodeLevel("/", uMask, true);
}

void JxTraceDisableLevel(uint32_t uMask)
{
    JxTraceDisableNodeLevel("/", uMask, true);
}

uint32_t JxTraceGetNodeLevels(const char* pszPath)
{
    CMutexLock lock(ms_mutexTree);
    const SJxTraceNode* pstNode = FindNode(pszPath);
    return pstNode != nullptr ? pstNode->m_uLevels.load() : 0;
}

uint32_t JxTraceGetLevels()
{
    return g_stTraceRoot.m_uLevels;
}

void JxTraceDumpNodes()
{
    CMutexLock lock(ms_mutexTree);
    DumpNode(g_stTraceRoot, 0);
}

} // namespace JxTech
