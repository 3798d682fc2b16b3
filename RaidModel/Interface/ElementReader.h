// The one loop that reads an element of a configuration document into a tree object.
#pragma once

#include <functional>
#include <string_view>

#include "RaidModel/Interface/RaidObject.h"
#include "storlib/util/SimpleXmlParser.h"

// Reads the element on which the parser stands, up to its end tag: its own attributes go into `self.attributes` and are then named to
// `onAttribute`, for those that nested elements need at once; every start tag and attribute of other elements goes to `onChild`, where
// a reader may take the whole element. Nested elements of the same name are other elements; more than 16 of them inside one another
// are refused with a SimpleXmlException. When anything throws, the children that `self` has by then are deleted. Either callback may
// be empty.
void readElement(SimpleXmlParser& parser, RaidObject& self, const char* element,
                 const std::function<void(std::string_view name)>& onAttribute = {},
                 const std::function<void(std::string_view tag)>& onChild = {});
