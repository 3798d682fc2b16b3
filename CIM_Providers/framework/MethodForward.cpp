// Running a class's extrinsic method by its rules.
#include "CIM_Providers/framework/MethodForward.h"

#include <algorithm>

#include "CIM_Providers/framework/Routines.h"
#include "CIM_Providers/os/WYXLog.h"

namespace qor::cim::fwf {

std::uint32_t forwardMethod(std::span<const MethodRule> rules, const CIMObjectPath& path, const std::string& method,
                            const CIMMethodParam& in, CIMMethodParam& out) {
    if (rules.empty()) return 7;
    const auto lists = [&](const MethodRule& rule) { return std::find(rule.names.begin(), rule.names.end(), method) != rule.names.end(); };
    const auto found = std::find_if(rules.begin(), rules.end(), lists);
    const MethodRule& rule = found == rules.end() ? rules.back() : *found;

    const MethodLines& text = rule.lines ? *rule.lines : MethodLines{"", ""};
    const WyxTraceScope lines(text.level, text.enter, text.exit);
    WyxLogMsg(logInfo, "%s :: Method %s .", "invokeMethod", method.c_str());
    if (found == rules.end() && rule.unlisted != 0)
        WyxLogMsg(logError, "%s :: Method %s not supported on %s.", "invokeMethod", method.c_str(), path.getClassName().c_str());
    if (found == rules.end() || !rule.result) {
        if (rule.answer) rule.answer(out);
        return found == rules.end() ? rule.unlisted : 0;
    }
    try {
        const std::uint32_t result = rule.result(Routines::execute(path, method, in, out));
        if (result != 0) WyxLogMsg(logError, "%s :: Method %s failed on %s.", "invokeMethod", method.c_str(), path.getClassName().c_str());
        return result;
    } catch (const CIMException&) {
        if (rule.exception) return *rule.exception;
        throw;
    }
}

void answerRole(CIMMethodParam& out) { out.addArgument(property<std::string>("Role", "Administrator")); }

} // namespace qor::cim::fwf
