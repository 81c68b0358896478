#pragma once

#include <string>
#include <vector>

// For the parts of platform/ that put one of the machine's programs in the place of what the board's kernel does.
namespace JxTech
{

// Runs a program to its end, without a word. The first argument is its path. Whether it has ended well.
bool RunStandIn(std::vector<std::string> vecArguments, const std::string& rstrInput = {});

// Ends a system call that is played: sets errno and answers -1.
int Refuse(int nError);

} // namespace JxTech
