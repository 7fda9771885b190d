// What layouts/main.xml calls its menu commands and its views. The preview lies over the main window, so this
// stands with the preview.
#pragma once

#include "core/FourCC.h"

// Of the menus. A button that does the same sends the same.
enum : OSType {
    kCommandAbout = FourCC("abou"),
    kCommandLicence = FourCC("SpAt"),
    kCommandCheckForUpdates = FourCC("ChkU"),
    kCommandPreferences = FourCC("pref"),
    kCommandUpdateFirmware = FourCC("CmpI"),
    kCommandQuit = FourCC("quit"),

    kCommandAddFilms = FourCC("Add!"),
    kCommandAddFolder = FourCC("AddF"),
    kCommandConvert = FourCC("Cnv!"),
    kCommandStop = FourCC("not!"),
    kCommandClearList = FourCC("eQue"),
    kCommandShowInfo = FourCC("INFo"),
    kCommandEdit = FourCC("EDIt"),
    kCommandRemove = FourCC("KiLL"),

    kCommandNameClicked = FourCC("ChFN"),  // that of a row

    kCommandPreviousEdge = FourCC("Edg-"),
    kCommandNextEdge = FourCC("Edg+"),

    kCommandOpenManual = FourCC("Help"),
    kCommandOpenSupport = FourCC("Hsup"),
    kCommandOpenHomepage = FourCC("Helg"),
};

/// The views. What a control sends is its own id.
namespace ids {

enum : OSType {
    // The bar that slides out during a run.
    kRunBar = FourCC("OdoA"),
    kRunBarGround = FourCC("OdoB"),
    kRunBarFigures = FourCC("OdoC"),
    kSpeed = FourCC("Spee"),
    kTimeLeft = FourCC("Real"),
    kSpeedUnit = FourCC("FpLa"),
    kTimeLeftUnit = FourCC("RtLa"),

    kTopPanel = FourCC("Dash"),
    kTopPanelGround = FourCC("oQz5"),
    kGauges = FourCC("TPoi"),
    kListDescription = FourCC("Desc"),
    kRunDescription = FourCC("PDes"),
    kListNote = FourCC("Note"),
    kJoinPanel = FourCC("SwtB"),  // in place of the description, with several rows
    kJoinPanelDescription = FourCC("Des2"),
    kJoinSwitch = FourCC("Swtc"),
    kSeparateLabel = FourCC("Swtl"),
    kJoinLabel = FourCC("Swtr"),

    kListArea = FourCC("WRAP"),
    kList = FourCC("Cont"),
    kBusyIndicator = FourCC("BUSY"),
    kAddFromCameraButton = FourCC("AddA"),
    kAddFromCamerasButton = FourCC("AddP"),  // opens a menu of them

    kFooter = FourCC("Foot"),
    kAddButton = FourCC("AddB"),
    kEventsPanel = FourCC("EvtB"),
    kEventsSwitch = FourCC("Evts"),
    kByEventLabel = FourCC("EvtL"),
    kByClipLabel = FourCC("EvtR"),
    kWaitingFilms = FourCC("Wait"),
    kConvertButton = FourCC("Star"),
    kStopButton = kCommandStop,

    // For the preview.
    kWindowTitle = FourCC("wTit"),
    kBackdrop = FourCC("BTHB"),
    kIndexingPanel = FourCC("IdxO"),
    kIndexingProgress = FourCC("IdxP"),
    kCancelIndexingButton = FourCC("IdxC"),

    // The preview.
    kClipList = FourCC("CLCT"),
    kClipListShadow = FourCC("RSha"),
    kStage = FourCC("PLAY"),
    kPlayerFooter = FourCC("EFOT"),
    kTimeLine = FourCC("EDIT"),
    kPlayButton = FourCC("PlyB"),
    kCutButton = FourCC("MrkB"),
    kDoneButton = FourCC("ClsB"),

    // A row of the list, or a clip of the preview.
    kPicture = FourCC("Pict"),
    kPictureFrame = FourCC("PicB"),
    kName = FourCC("File"),
    kLength = FourCC("Desc"),
    kWideBox = FourCC("Wide"),
    kWideLabel = FourCC("WidT"),
    kFormatLabel = FourCC("ForL"),
    kFormatPanel = FourCC("PopB"),
    kFormatPopup = FourCC("Sett"),
    kFormatName = FourCC("SetT"),  // in place of the popup, during a run
    kUploadButton = FourCC("Yout"),
    kEditButton = kCommandEdit,
    kInfoButton = kCommandShowInfo,
    kRemoveButton = kCommandRemove,
    kProgress = FourCC("Prog"),
    kDoneMark = FourCC("Done"),  // these two in place of the buttons, during a run
    kFailedMark = FourCC("Fail"),
    kLinkToNext = FourCC("ChnT"),
    kLinkToPrevious = FourCC("ChnB"),

    // The details of a film.
    kCover = FourCC("Thmb"),
    kChooseCoverButton = FourCC("Chos"),
    kTotalLength = FourCC("DURA"),
    kLocation = FourCC("LOCA"),
    kVideoFormat = FourCC("VIDE"),
    kAudioPopup = FourCC("AUDP"),
    kAudioName = FourCC("AUDI"),  // in place of the popup, where there is no choice
    kSubtitlePopup = FourCC("SUBP"),
    kSubtitleName = FourCC("SUBI"),
    kKindPopup = FourCC("TYPE"),
    kTitleLabel = FourCC("EPTL"),
    kTitle = FourCC("TITL"),
    kEpisodePanel = FourCC("EPWR"),
    kEpisodeTitle = FourCC("EPTI"),
    kSeason = FourCC("SEAN"),
    kEpisodeNumber = FourCC("EPIN"),
    kDescription = FourCC("DESC"),

    // The window about the program.
    kSpeedGauge = FourCC("SPDO"),
    kPlainSpeedGauge = FourCC("SPD1"),
    kProcessorGauge = FourCC("SPD2"),
    kVersion = FourCC("TVrs"),
    kCredit = FourCC("aNAM"),

    // The question about the USB encoder.
    kFirmwareOKButton = FourCC("ok  "),
    kFirmwareCancelButton = kCommandStop,
};

}  // namespace ids
