#include "core/Texts.h"

TCFString GetText(TextID id, const TCFString& p0, const TCFString& p1, const TCFString& p2,
                  const TCFString& p3) {
    return TCFString::ReplaceParams(GetLocalizedString(id.list, id.item), p0, p1, p2, p3);
}
