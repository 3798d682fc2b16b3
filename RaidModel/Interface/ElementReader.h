// The one loop that reads an element of a configuration document into a tree object.
#pragma once

#include <functional>
#include <string_view>

#include "RaidModel/Interface/RaidObject.h"
#include "storlib/util/SimpleXmlParser.h"

// Reads the element on which the parser stands, up to its end tag. Its own attributes go into `self.attributes`, and those of `ids`
// (AddressID) into its address at once, as the objects below it take them over. Every start tag and attribute of other elements goes to
// `onChild`, where a reader may take the whole element. Nested elements of the same name are other elements; more than 16 of them inside
// one another are refused with a SimpleXmlException. When anything throws, the children that `self` has by then are deleted.
void readElement(SimpleXmlParser& parser, RaidObject& self, const char* element, unsigned ids = 0,
                 const std::function<void(std::string_view tag)>& onChild = {});
