#include "media/devices/films/viewer.h"

namespace Media {

namespace {

// They count the fields of a film.
int32_t GetMoment(int32_t frame, bool isLaterField) {
    return 2 * frame + isLaterField;
}

int32_t GetMoment(const SShownPicture& picture) {
    return GetMoment(picture.frame, picture.part == EPart::LaterField);
}

} // namespace

// Film is only found in a film that goes on.
bool CViewer::Continues(const SPaint& paint) const {
    return last_ && last_->paint.film == paint.film && last_->paint.video == paint.video &&
           paint.framesBack &&
           (last_->paint.frame == paint.frame || last_->paint.frame == paint.GetFrameBefore());
}

bool CViewer::IsDue(const SPaint& paint, const SShownPicture& shown) const {
    if (shown.film != paint.film)
        return false;
    if (!screening_.IsInterlaced())
        return shown.frame == paint.frame && shown.part == EPart::BothFields;
    if (shown.part == EPart::BothFields)
        return false;

    const int32_t moment = GetMoment(shown);
    const int32_t due = GetMoment(paint.frame, paint.isLaterField);
    const int32_t firstField = GetMoment(paint.frame, false);
    const bool isVideoProcess = screening_.interface == EInterface::VideoProcess;
    // Samples without times can't be told apart.
    if (screening_.onlyBobs ||
        (isVideoProcess && (!paint.framesBack || screening_.clock == SScreening::EClock::None)))
        return moment == due;
    if (!paint.framesBack)
        return moment == due || moment == firstField;
    // Frames that have no end lie further apart, and too far for a deinterlacer.
    if (!screening_.hasEnds && paint.framesBack > 1 && moment == due)
        return true;

    const int32_t fieldBefore = GetMoment(paint.GetFrameBefore(), true);
    const int32_t shownByDeinterlacer = paint.isLaterField ? firstField : fieldBefore;
    if (moment == shownByDeinterlacer)
        return true;
    // Until a client has shown both fields for a while it gets the newest picture of each frame.
    if (screening_.interface == EInterface::SubDevice && moment == firstField)
        return true;
    // A frame that is woven stays so until the next, whatever the user switches.
    const bool mayBeWoven =
        Continues(paint) && (paint.filters.detectsFilm || paint.frame == last_->paint.frame);
    return mayBeWoven && moment == (paint.isLaterField ? fieldBefore : fieldBefore - 1);
}

std::string CViewer::Judge(const SPaint& paint, const SShownPicture& shown) const {
    if (!IsDue(paint, shown))
        return "shows another picture";
    if (shown.followsItself)
        return "takes a frame for the one before itself";
    if (!last_)
        return {};
    if (paint == last_->paint && shown != last_->shown)
        return "changes what is painted again";
    // The first picture of a woven frame was made before. Not every road denoises single fields.
    SPaint switched = last_->paint;
    switched.filters.denoises = paint.filters.denoises;
    if (!screening_.onlyBobs && paint.isLaterField && paint == switched && paint != last_->paint &&
        shown.isDenoised == last_->shown.isDenoised)
        return "doesn't see the denoiser switched";
    if (Continues(paint) && GetMoment(shown) < GetMoment(last_->shown) &&
        paint.isLaterField >= last_->paint.isLaterField &&
        paint.isOrderWrong == last_->paint.isOrderWrong)
        return "goes back";
    return {};
}

std::string CViewer::FindFault(const SPaint& paint, const SShownPicture& shown) {
    // What was asked for as the first field.
    SShownPicture asked = shown;
    if (paint.isOrderWrong && shown.part != EPart::BothFields)
        asked.part = shown.part == EPart::FirstField ? EPart::LaterField : EPart::FirstField;
    const std::string fault = Judge(paint, asked);
    last_ = {paint, asked};
    return fault;
}

} // namespace Media
