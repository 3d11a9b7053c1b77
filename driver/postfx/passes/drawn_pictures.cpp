#include "driver/postfx/passes/drawn_pictures.h"

namespace postfx {

using State = DrawnPicture::State;

void DrawnPictures::Prepare(const D3D11DDIARG_CREATERESOURCE& creation, D3D10DDI_HRESOURCE surface) {
    D3D11DDIARG_CREATERESOURCE copy = creation;
    copy.pInitialDataUP = nullptr;
    copy.BindFlags = D3D10_DDI_BIND_SHADER_RESOURCE;
    copy.MiscFlags &= kProtectedContents;
    copy.pPrimaryDesc = nullptr;
    pictures_.Add(surface, std::make_unique<DrawnPicture>(device_), [&](DrawnPicture& picture) {
        picture.kept = picture.objects.Create(copy);
        return picture.objects.AreComplete();
    });
}

bool DrawnPictures::Keep(D3D10DDI_HRESOURCE surface) {
    DrawnPicture* const picture = pictures_.Find(surface);
    if (!picture || picture->state == State::OnDisplay) return false;
    if (picture->state == State::Changed) return true;
    device_.ResourceCopy(picture->kept, surface);
    device_.CatchUp();
    if (device_.haveErrorsCome) return false;
    picture->state = State::Changed;
    picture->surface = surface;
    picture->EnterBefore(changed_);
    return true;
}

void DrawnPictures::GiveBack(DrawnPicture& picture) {
    picture.state = State::Drawn;
    device_.CatchUp();
    if (!device_.copyLater(device_.hDevice, picture.surface, picture.kept))
        device_.ResourceCopy(picture.surface, picture.kept);
}

void DrawnPictures::EndChanges(auto end) {
    while (HaveChanged()) {
        auto& picture = static_cast<DrawnPicture&>(*changed_.next);
        picture.Leave();
        end(picture);
    }
}
void DrawnPictures::GiveBack() {
    EndChanges([this](DrawnPicture& picture) { GiveBack(picture); });
}
void DrawnPictures::LeaveToDisplay() {
    EndChanges([](DrawnPicture& picture) { picture.state = State::Flipped; });
}
void DrawnPictures::ForgetChanges() {
    EndChanges([](DrawnPicture& picture) { picture.state = State::Drawn; });
}

void DrawnPictures::Rotate(std::span<const D3D10DDI_HRESOURCE> surfaces) {
    for (const D3D10DDI_HRESOURCE surface : surfaces)
        if (DrawnPicture* const picture = pictures_.Find(surface); picture && picture->state == State::Flipped)
            picture->state = State::OnDisplay;
    pictures_.Rotate(surfaces);
    DrawnPicture* const next = surfaces.empty() ? nullptr : pictures_.Find(surfaces.front());
    if (!next || next->state != State::OnDisplay) return;
    next->surface = surfaces.front();
    GiveBack(*next);
}

D3D10DDI_HRESOURCE DrawnPictures::PlaceOf(D3D10DDI_HRESOURCE surface) {
    const DrawnPicture* const picture = pictures_.Find(surface);
    return picture && picture->state == State::OnDisplay ? picture->kept : surface;
}

}  // namespace postfx
