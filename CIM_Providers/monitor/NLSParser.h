// Looks keys up in a properties file: the message catalogue and the monitor's settings.
#pragma once

#include <string>
#include <vector>

using Args = std::vector<std::string>;

class NLSParser {
public:
    NLSParser() = default; // every lookup gives the empty text
    explicit NLSParser(const std::string& path) { resetParser(path); }
    void resetParser(const std::string& path); // an empty path changes nothing

    // Each lookup reads the file anew. An absent key gives the empty text.
    std::string get(const std::string& key);
    std::string get(const std::string& key, const Args& args); // with phrases and arguments filled in

    static void parse(std::string& text, const Args& args); // fills {0} to {9}; one without an argument disappears
    void replacePhraseStrings(std::string& text);           // "%key%" becomes the text of the key
    static std::string trim(std::string text);
    static std::string itoa(long value, int base); // a sign in base 10 only; the empty text for a base outside 2 to 16

private:
    std::string m_path, m_text; // the text stays when the file goes
};
