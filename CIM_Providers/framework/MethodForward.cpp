// Running a class's extrinsic method by its rules.
#include "CIM_Providers/framework/MethodForward.h"

#include <algorithm>

#include "CIM_Providers/cache/QorRIRInterface.h"
#include "CIM_Providers/os/Wyx.h"

namespace qor::cim::fwf {

namespace {

// The line at the start of a method, and the one on every way out.
class Lines {
public:
    explicit Lines(const MethodLines* lines) : m_lines(lines) {
        if (m_lines) write(m_lines->enter);
    }
    ~Lines() {
        if (m_lines) write(m_lines->exit);
    }
    Lines(const Lines&) = delete;
    Lines& operator=(const Lines&) = delete;

private:
    void write(const char* line) const {
        if (m_lines->level == 0)
            WyxTrace(line);
        else
            WyxLogMsg(m_lines->level, "%s", line);
    }
    const MethodLines* const m_lines;
};

} // namespace

std::uint32_t forwardMethod(std::span<const MethodRule> rules, const CIMObjectPath& path, const std::string& method,
                            const CIMMethodParam& in, CIMMethodParam& out) {
    if (rules.empty()) return 7;
    const auto lists = [&](const MethodRule& rule) { return std::find(rule.names.begin(), rule.names.end(), method) != rule.names.end(); };
    const auto found = std::find_if(rules.begin(), rules.end(), lists);
    const MethodRule& rule = found == rules.end() ? rules.back() : *found;

    const Lines lines(rule.lines);
    WyxLogMsg(5, "%s :: Method %s .", "invokeMethod", method.c_str());
    if (found == rules.end() && rule.unlisted != 0)
        WyxLogMsg(2, "%s :: Method %s not supported on %s.", "invokeMethod", method.c_str(), path.getClassName().c_str());
    if (found == rules.end() || !rule.result) {
        if (rule.answer) rule.answer(out);
        return found == rules.end() ? rule.unlisted : 0;
    }
    try {
        const std::uint32_t result = rule.result(QorRIRInterface::getInstance().execute(path, method, in, out));
        if (result != 0) WyxLogMsg(2, "%s :: Method %s failed on %s.", "invokeMethod", method.c_str(), path.getClassName().c_str());
        return result;
    } catch (const CIMException&) {
        if (rule.exception) return *rule.exception;
        throw;
    }
}

void answerRole(CIMMethodParam& out) { out.addArgument(property<std::string>("Role", "Administrator")); }

} // namespace qor::cim::fwf
