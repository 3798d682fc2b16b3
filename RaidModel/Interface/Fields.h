// Copies and compares a part of a record's fields, named by their member pointers.
#pragma once

template <class Record, class... Field>
void copyFields(Record& to, const Record& from, Field Record::*... fields) {
    ((to.*fields = from.*fields), ...);
}

template <class Record, class... Field>
bool sameFields(const Record& a, const Record& b, Field Record::*... fields) {
    return ((a.*fields == b.*fields) && ...);
}
