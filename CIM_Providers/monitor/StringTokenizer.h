// Splits a text at a delimiter of any length; empty tokens are left out.
#pragma once

#include <deque>
#include <string>

// ---- Nothing in the system calls this ----

class StringTokenizer {
public:
    StringTokenizer(std::string text, const std::string& delimiter) {
        while (!text.empty() && !delimiter.empty()) {
            const std::size_t end = text.find(delimiter);
            if (end) m_tokens.push_back(text.substr(0, end));
            text.erase(0, end == std::string::npos ? end : end + delimiter.size());
        }
    }
    int countTokens() const { return static_cast<int>(m_tokens.size()); }
    bool hasMoreTokens() const { return !m_tokens.empty(); }
    std::string nextToken() { // the empty text when none is left
        if (m_tokens.empty()) return {};
        std::string token = std::move(m_tokens.front());
        m_tokens.pop_front();
        return token;
    }

private:
    std::deque<std::string> m_tokens;
};
