// The tables that lie beside a stream: of DVD, Blu-ray, HD DVD, Video CD and XDCAM, and a recording's index
// and description. The first byte chooses the kind.
// $ ff -f lavfi -i color=s=352x288:d=1 -target pal-dvd -s 352x288 ../a.mpg; rm -rf ../disc
// $ VIDEO_FORMAT=PAL dvdauthor -t -o ../disc ../a.mpg 2>/dev/null; z() { head -c "$1" /dev/zero; }
// $ { printf 0; cat ../disc/VIDEO_TS/VTS_01_0.IFO; } >ifo
// $ { printf '1MPLS0200\0\0\0\50'; z 35; printf '\1\0\0\0\02400001M2TS'; z 11; } >playlist
// $ { printf '2INDX0200\0\0\0\50'; z 31; printf '\50'; z 25; printf '\1\100'; z 11; } >titles
// $ { printf '3MOBJ0200'; z 41; printf '\1\0\0\0\1\42\200'; z 10; } >objects
// $ { printf '4HDMV0200\0\0\0\0\0\0\0\50'; z 29; printf '\1\0\0\0\0\1\0\1\0\21\0\5\201\61jpn'; } >clip
// $ clip='<PrimaryAudioVideoClip src="HV001T01.MAP" titleTimeEnd="00:01:30:30"/>'
// $ echo "5<Playlist><TitleSet timeBase='60fps'><Title>$clip</Title></TitleSet></Playlist>" >xpl
// $ { printf 6; for i in 1 2 3; do z 19; printf "\\$i"; z 7; printf '\3'; z 12; done; } >index
// $ entry='<key>recording title</key><string>a</string><key>n</key><array><real>1</real></array>'
// $ echo "7<plist><dict><key>info</key><dict>$entry</dict></dict></plist>" >recording
// $ { printf '8ENTRYVCD\2\0\0\2\2\0\10\0\3\0\30\0'; } >entries
// $ echo "9<MediaProfile><Contents><Material uri='./Clip/C0001.MXF'/></Contents></MediaProfile>" >clips
#include "fuzz/support/Fuzz.h"
#include "media/discs/BluRayTables.h"
#include "media/discs/ClipTables.h"
#include "media/discs/DiscFolders.h"
#include "media/discs/DiscTitles.h"
#include "media/mpeg/MPEGStreamInfo.h"
#include "media/sources/Recordings.h"

namespace {

void ReadIndex(const TFSSpec& file) {
    MPEGStreamInfo index;
    index.SetFile(file);
    index.Load();
    index.SnapToAccessPoint(index.GetDuration() / 2, true);
    index.GetTimeAtOffset(1000);
    index.FindAccessPoint(false, index.GetEntryCount() / 2, -1);
}

TFSSpec MakeStream(const std::string& name) {
    return MakeInputFile(name, std::vector<uint8_t>(16 * 2048));
}

}  // namespace

void Fuzz(std::span<const uint8_t> bytes) {
    constexpr const char* kNames[] = {"VTS_01_0.IFO",       "PLAYLIST/00000.MPL", "INDEX.BDM",
                                      "MOVIEOBJ.BDM",       "00001.CPI",          "ADV_OBJ/VPLST000.XPL",
                                      "recording/a.gorimi", "recording/a.gorimr", "VCD/ENTRIES.VCD",
                                      "MEDIAPRO.XML"};
    static const TFSSpec vob = MakeStream("VTS_01_1.VOB"), evo = MakeStream("HVDVD_TS/HV001T01.EVO"),
                         recording = MakeStream("recording/a.ts"), track = MakeStream("MPEGAV/AVSEQ01.DAT");
    if (bytes.empty()) return;
    const size_t kind = uint8_t(bytes[0] - '0') % std::size(kNames);
    const TFSSpec file = MakeInputFile(kNames[kind], bytes.subspan(1));
    TFSSpec disc;
    vob.TryGetParentFSRef(disc);
    if (kind == 0) ScanDVDVideoTitleSet(vob);
    if (kind >= 1 && kind <= 3) ReadPlaylists(disc);
    if (kind == 4) ReadClipInformation(file);
    if (kind == 5) ScanHDDVDTitleSet(evo);
    if (kind == 6) ReadIndex(file);
    if (kind == 7) ReadRecordingTitles(recording);
    if (kind == 8) ListDiscTitleFiles(track.GetParentFSRef());
    if (kind == 9) ReadClipTables(disc);
}
