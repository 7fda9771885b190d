// The titles of a DVD-Video or HD DVD title set with the pieces of its files that they are made of.
#pragma once

#include "core/MediaTime.h"
#include "core/text/TCFString.h"
#include "media/discs/CFileRangeList.h"

#include <vector>

/// nn of a name VTS_nn_m.VOB, 0 for any other name and for the set's menu.
int32_t DVDTitleSetFromVOBName(const TCFString& name);
/// The files by which players open a disc: VIDEO_TS.IFO, VTS_nn_0.IFO and their copies, and index.bdmv and
/// MovieObject.bdmv, which cards call INDEX.BDM and MOVIEOBJ.BDM.
bool IsDiscTablesName(const TCFString& name);
/// nnn of a name HVnnnTnn.EVO, and of HVnnnMnn.EVO when allowed; else 0.
int32_t HDDVDTitleSetFromEVOName(const TCFString& name, bool allowM = false);

/// Shorter titles are menus and warnings.
constexpr int64_t kShortestDiscTitle = 60 * kTicksPerSecond;

struct DiscTitle {
    int32_t number;  // within the title set, from 1
    CFileRangeList ranges;
};
/// The titles of the set that the file belongs to, in order; with a number only that one. Empty when the
/// disc's own tables are missing or broken: the source then plays as one stream.
std::vector<DiscTitle> ScanDVDVideoTitleSet(const TFSSpec& location, int32_t titleNumber = 0);
std::vector<DiscTitle> ScanHDDVDTitleSet(const TFSSpec& location, int32_t titleNumber = 0);

/// Takes out the titles that repeat one before, and those of which others show everything.
void KeepFilms(std::vector<DiscTitle>& titles);
/// Of different titles: false for those that only string others together ("play all"), and for a film that
/// another title shows with a logo more.
std::vector<bool> FindFilms(const std::vector<CFileRangeList>& titles);
