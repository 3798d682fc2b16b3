// Reads the pages of an SES-2 enclosure, and sends it pages and commands.
#include "RaidModel/Implementation/Qor/QorSES2EnclosureDevice.h"

#include <strings.h>

#include "Command/Qor/common/rir_api.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorFrame.h"
#include "RaidModel/Implementation/Qor/QorHelpers.h"
#include "RaidModel/Implementation/Qor/QorPhysicalDeviceAttach.h"

namespace {

// Represents an enclosure behind the controller. A new device reads its diagnostic pages one by
// one, hands them to the setters of the base class and ends with initSESData; the copying
// constructor clones the elements of another device instead of reading pages. Pages in both
// directions are described by pageRequest and carried by RirEnclosureMgt. Reading goes to the
// stored enclosure ID, while sending a page or a SCSI command needs an attachment.
constexpr unsigned char stringIn = 4, downloadStatus = 14; // pages

// The caller takes over the new element. The specific classes are tested before the plain element
// is made, since that one would drop the slot details and the protocol identifier.
SESElement* copyOf(const SESElement& element) {
    const std::uint32_t status = element.getStatus();
    const std::string& text = element.getDescriptor();
    if (element.isInstanceOf(SESArrayDeviceSAS::kClass.name)) {
        const auto& slot = static_cast<const SESArrayDeviceSAS&>(element);
        return new SESArrayDeviceSAS(status, text, slot.isNotAllPhys(), slot.isEIP(), slot.isInvalid(), slot.getelementIndex(),
                                     slot.getDescriptorType(), slot.getBayNumber(), slot.getNumPhy());
    }
    if (element.isInstanceOf(SESDevice::kClass.name))
        return new SESDevice(status, text, static_cast<const SESDevice&>(element).getProtocolIdentifier());
    return new SESElement(status, text, element.getType());
}

} // namespace

RIR_ENCLOSURE_MGT pageRequest(SesTransfer transfer, std::uint32_t processor, std::uint32_t page, unsigned char* buffer,
                              std::uint32_t length) {
    constexpr std::int32_t sesPages = 100;
    RIR_ENCLOSURE_MGT request{sesPages, transfer, {processor, page}, 0, 0, {}};
    request.setBuffer(buffer, length);
    return request;
}

// The adapter and the enclosure ID have to be set before readPages runs, because GetSesPage uses
// both for its requests.
QorSES2EnclosureDevice::QorSES2EnclosureDevice(QorAdapter* adapter, Channel* channel, std::uint32_t deviceID, std::uint32_t rirEnclosureID)
    : SES2EnclosureDevice(adapter, channel, deviceID, "", "", "", "", driveReady, ""), rirEnclosureID(rirEnclosureID), qorAdapter(adapter) {
    const StorDebugTracer trace(storLibQor, 0x8020, "QorSES2EnclosureDevice::QorSES2EnclosureDevice(QorAdapter *, ...)");
    readPages();
}

// The base copy brings along the other device's adapter and channel, so both are replaced with
// those given. Children that are elements are cloned; children of other kinds are not taken over.
QorSES2EnclosureDevice::QorSES2EnclosureDevice(QorAdapter* controller, Channel* bus, const QorSES2EnclosureDevice& other)
    : SES2EnclosureDevice(other), rirEnclosureID(other.rirEnclosureID), qorAdapter(controller) {
    const StorDebugTracer trace(storLibQor, 0x8020, "QorSES2EnclosureDevice::QorSES2EnclosureDevice(QorAdapter *, ...)");
    adapter = controller;
    channel = bus;
    for (const RaidObject* child : other.getChildren())
        if (child->isInstanceOf(SESElement::kClass.name)) addChild(copyOf(static_cast<const SESElement&>(*child)));
}

QorSES2EnclosureDevice::~QorSES2EnclosureDevice() {
    const StorDebugTracer trace(storLibQor, 0x8020, "QorSES2EnclosureDevice::~QorSES2EnclosureDevice");
}

void QorSES2EnclosureDevice::readPages() {
    constexpr std::uint32_t pageSize = 8192;
    constexpr unsigned char supportedPages = 0;
    using Store = void (SES2EnclosureDevice::*)(const Buffer&);
    // The order matters: page 0 tells which pages the enclosure supports, and
    // supportsDiagnosticPage is asked about each page after it.
    static constexpr struct {
        unsigned char code;
        Store store;
    } pages[] = {
        {supportedPages, &SES2EnclosureDevice::setSupportedDiagnosticPages},
        {1, &SES2EnclosureDevice::setConfigurationPage},
        {2, &SES2EnclosureDevice::setStatusPage},
        {stringIn, &SES2EnclosureDevice::setStatusPage2},
        {7, &SES2EnclosureDevice::setElementDescriptorPage},
        {10, &SES2EnclosureDevice::setDeviceElementStatusPage},
        {downloadStatus, &SES2EnclosureDevice::setDeviceDownloadMicrocodeStatus},
    };
    for (const auto& page : pages) {
        if (page.code != supportedPages && !supportsDiagnosticPage(page.code)) continue;
        // This model is not asked for the download status even if it lists the page. The
        // comparison ignores case.
        if (page.code == downloadStatus && !strcasecmp(getModel(), "Virtual SGPIO")) continue;
        RIR_ENCLOSURE_MGT request;
        Buffer data(pageSize);
        // A page that was not confirmed is not stored, and the loop goes on to the next. Each page
        // has a buffer of its own, so no bytes of an earlier one remain in it.
        if (GetSesPage(&request, page.code, data.Size(), data.Ptr())) (this->*page.store)(data);
    }
    initSESData();
}

// Sends the request up to six times while the enclosure fails. The result is true only if the
// first byte of the answer is the code of the page that was asked for.
bool QorSES2EnclosureDevice::GetSesPage(RIR_ENCLOSURE_MGT* request, unsigned char pageCode, std::uint32_t length, unsigned char* buffer) {
    constexpr unsigned char tryAgain = 9; // in the place of the page code
    RIR_STATUS status = RIR_STS_ENCLOSURE_FAILED;
    for (int sends = 0; sends < 6 && status == RIR_STS_ENCLOSURE_FAILED; ++sends) {
        *request = pageRequest(receivePage, rirEnclosureID, pageCode, buffer, length);
        status = RirEnclosureMgt(qorAdapter->getAdapterHandle(), request);
        // Such an answer comes with a success status, so it is counted as a failure to make the
        // loop send again. After the sixth time it stays one.
        if (status == RIR_STS_SUCCESS && buffer[0] == tryAgain) status = RIR_STS_ENCLOSURE_FAILED;
    }
    const bool mayBeRefused = pageCode == stringIn || pageCode == downloadStatus; // without them nothing looks as if it had changed
    // The status of the last send is judged here. For the two optional pages any refusal is
    // allowed for, while the others go through askEnclosure.
    const bool isTold =
        mayBeRefused ? qorAdapter->ask("RirEnclosureMgt()", status, {QorAdapter::anyRefusal}) : askEnclosure(*qorAdapter, status);
    return isTold && buffer[0] == pageCode;
}

Ret QorSES2EnclosureDevice::scsiPassThruCommand(SCSICommand& command) {
    return guarded("QorSES2EnclosureDevice::scsiPassThruCommand()", [&] {
        Ret result;
        needAttachment(*this, "SES2 Enclosure device had no attachment").doScsiPassThru(command, result);
        return result;
    });
}

// Blinks the first child element that stands for the enclosure itself and stops there. Without
// such an element there is nothing to blink, and the result is retObjectNotFound.
Ret QorSES2EnclosureDevice::identifyDevice(bool on) {
    for (RaidObject* child : getChildren()) {
        if (!child->isInstanceOf(SESElement::kClass.name)) continue;
        auto& element = static_cast<SESElement&>(*child);
        if (element.getType() == sesEnclosure) return blinkElement(on, element);
    }
    return Ret(retObjectNotFound);
}

Ret QorSES2EnclosureDevice::setAlarmState(EnumAlarmState state) {
    return guarded("QorSES2EnclosureDevice::setAlarmState()", [&] { return SES2EnclosureDevice::setAlarmState(state); });
}

// A page that the enclosure does not list is turned away before anything is sent. The request is
// addressed with the enclosure ID of the attachment, not with the stored one.
Ret QorSES2EnclosureDevice::sendDiagnosticPage(EnumSESPageCodes page, unsigned char* data, std::uint32_t length) {
    if (!supportsDiagnosticPage(page)) return Ret(retNotSupported);
    const QorPhysicalDeviceAttach* attachment = attachmentOf(*this);
    if (!attachment) return Ret(retObjectNotFound);
    RIR_ENCLOSURE_MGT request = pageRequest(sendPage, attachment->getRirEnclosureId(), std::uint32_t(page), data, length);
    try {
        return writeCall(*this, "RirEnclosureMgt()", [&](void* handle) { return RirEnclosureMgt(handle, &request); });
    } catch (const Ret& failure) {
        // A failure thrown as a Ret becomes the return value, so a caller sees it like the
        // refusals above; exceptions of other types pass through.
        return failure;
    }
}
