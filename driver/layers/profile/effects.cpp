/*
 * Runs the post-processing of a device between the application's own calls. A Turn switches the
 * predicate off, pauses the open queries and lets the effects work one after the other, each on
 * what the one before has made; its end sends the application's state again and resumes the
 * queries. Each effect works inside LetWork, which gathers its errors and decides whether it is
 * turned off or a refused batch has to be reported. Between turns, the surfaces that the
 * application creates, destroys or rotates are passed on to the effects and to drawn_, which keeps
 * track of the pictures.
 */
#include "driver/layers/profile/effects.h"

#include "driver/adapter/adapter.h"
#include "driver/common/exceptions.h"
#include "driver/layers/profile/profile_device.h"
#include "driver/postfx/display/display_processing.h"
#include "driver/postfx/passes/anti_aliasing.h"
#include "driver/postfx/passes/sharpening.h"

#include <algorithm>
#include <functional>

using postfx::InPlaceEffect;
using postfx::OwnErrors;
using postfx::Showing;

// --- which ---------------------------------------------------------------------------------------------------------

template <class Effect, class... Arguments>
void DeviceEffects::AddInPlace(Arguments... arguments) {
    auto effect = std::make_unique<Effect>(next_, drawn_, arguments...);
    if (!effect->IsReady()) return;
    // Taken before the move. The effect itself stays where it is, so the pointer lives as long as
    // the entry.
    InPlaceEffect* const inPlace = effect.get();
    effects_.push_back({std::move(effect), inPlace});
}

DeviceEffects::DeviceEffects(const ProfileDevice& device, const Adapter& adapter)
    : device_(device), next_(device.next, device.nextDxgi, device.core, device.hDevice) {
    const ApplicationSettings& settings = adapter.settings.application;
    const Profile& profile = device.profile;
    if (profile.Has(Feature::AntiAliasing)) AddInPlace<postfx::AntiAliasing>();
    if (profile.Has(Feature::Sharpening)) AddInPlace<postfx::Sharpening>(settings.sharpeningPercent);
    // Without the override leastSamples_ stays 1, and AddSamples then changes nothing.
    if (profile.Has(Feature::SampleCountOverride) && !profile.Has(Feature::Sharpening))
        leastSamples_ = settings.sampleCount;
    if (!adapter.displayProcessing) return;
    const postfx::Runtime runtime{device.runtime.coreLayer, device.interfaceVersion};
    Try([&] {
        if (auto effect = adapter.displayProcessing->MakeEffect(next_, runtime))
            effects_.push_back({std::move(effect)});
    });
}

DeviceEffects::~DeviceEffects() = default;

void DeviceEffects::Close() {
    // From here on IsKnown answers false, also for queries that are still in the ring.
    isClosed_ = true;
    effects_.clear();
    drawn_.Clear();
}

bool DeviceEffects::ReplaceSurfaces() const {
    return std::ranges::any_of(effects_, [](const Entry& entry) { return entry.effect->ReplacesSurfaces(); });
}

void DeviceEffects::ChangeDisplayMode() {
    // The application's calls must be carried out first, or their errors would be taken for an
    // effect's.
    next_.CatchUp();
    for (const Entry& entry : effects_) LetWork(entry, [&] { entry.effect->ChangeDisplayMode(); });
    ReportLoss();
}

// --- surfaces ------------------------------------------------------------------------------------------------------

// The application's shaders may read each sample that it asked for, so there are never fewer. Tiles have a shape for
// each count, and the application knows which.
bool DeviceEffects::AddSamples(D3D11DDIARG_CREATERESOURCE& creation) const {
    if (creation.MiscFlags & D3DWDDM1_3DDI_RESOURCE_MISC_TILED) return false;
    // With leastSamples_ at 8, a surface of 4 samples gets 8 if the format allows it, while those
    // of 1 or 8 stay as they are.
    if (creation.SampleDesc.Count <= 1 || creation.SampleDesc.Count >= leastSamples_) return false;
    UINT levels = 0;
    next_.CheckMultisampleQualityLevels(creation.Format, leastSamples_, 0, &levels);
    if (levels != 0) creation.SampleDesc = {leastSamples_, 0};
    return levels != 0;
}

bool DeviceEffects::ChangeSurfaces() const {
    return std::ranges::any_of(effects_, [](const Entry& entry) { return entry.inPlace && !entry.inPlace->IsOff(); });
}

bool DeviceEffects::Change(D3D11DDIARG_CREATERESOURCE& creation) const {
    const bool isChangedInPlace = InPlaceEffect::IsMeant(creation) && ChangeSurfaces();
    if (isChangedInPlace) creation.BindFlags |= InPlaceEffect::kBinds;
    // AddSamples stands first because it has work to do: behind the other operand it would be
    // skipped whenever the bind flags have changed.
    return AddSamples(creation) || isChangedInPlace;
}

// Each effect has its own Try, so that one that throws doesn't keep the others from hearing. Work
// may be a member function or a lambda.
void DeviceEffects::ForEach(auto work) {
    for (const Entry& entry : effects_) Try([&] { std::invoke(work, *entry.effect); });
}

void DeviceEffects::Prepare(const D3D11DDIARG_CREATERESOURCE& creation, D3D10DDI_HRESOURCE resource) {
    if (InPlaceEffect::IsMeant(creation) && ChangeSurfaces()) Try([&] { drawn_.Prepare(creation, resource); });
    ForEach([&](postfx::Effect& effect) { effect.Prepare(creation, resource); });
}

void DeviceEffects::Forget(D3D10DDI_HRESOURCE resource) {
    drawn_.Forget(resource);
    ForEach([&](postfx::Effect& effect) { effect.Forget(resource); });
}

void DeviceEffects::Rotate(std::span<const D3D10DDI_HRESOURCE> resources) {
    drawn_.Rotate(resources);
    ForEach([&](postfx::Effect& effect) { effect.Rotate(resources); });
}

void DeviceEffects::SkipOnce(D3D10DDI_HRESOURCE surface) {
    for (const Entry& entry : effects_)
        if (entry.inPlace) entry.inPlace->SkipOnce(surface);
}

// --- turns ---------------------------------------------------------------------------------------------------------

DeviceEffects::Turn::Turn(DeviceEffects& effects) : predicateOff_(effects.device_), effects_(effects) {
    // If one query can't be paused, the effects' work would count in it, so Run leaves every
    // surface as it is during this turn.
    effects.isCounted_ = !effects.PauseQueries();
    effects.next_.CatchUp();
    // A batch refused since the last turn may have held work of the effects, so they are told
    // before they work again.
    const uint32_t refused = effects.RefusedBatches();
    if (refused != effects.refusedBefore_) effects.ForEach(&postfx::Effect::HearOfFailure);
    effects.refusedBefore_ = refused;
    effects.haveTurn_ = true;
}

DeviceEffects::Turn::~Turn() {
    // The order matters: HaveTurn must be false before the application's state is asked for, and
    // the queries resume last, so that they count nothing of the turn.
    effects_.haveTurn_ = false;
    effects_.ReportLoss();
    effects_.SendApplicationState();
    effects_.ForEachOpenQuery(&CountedQuery::Resume);
}

void DeviceEffects::ForEachOpenQuery(auto work) {
    // The ring closes at openQueries_ itself, which is no query. Everything else in it must be a
    // CountedQuery for the cast to hold.
    for (RingPlace* place = openQueries_.next; place != &openQueries_; place = place->next)
        Try([&] { std::invoke(work, static_cast<CountedQuery&>(*place)); });
}

bool DeviceEffects::PauseQueries() {
    int counting = 0;
    ForEachOpenQuery([&](CountedQuery& query) {
        // Counted before the attempt, so that a query whose Pause throws is still taken for one
        // that counts. Of three queries with one failure, 1 remains and the answer is false.
        ++counting;
        if (query.Pause()) --counting;
    });
    return counting == 0;
}

std::unique_ptr<CountedQuery> DeviceEffects::Accompany(D3D10DDI_QUERY kind) {
    return CountedQuery::ResultBytes(kind) == 0 ? nullptr : std::make_unique<CountedQuery>(next_, kind);
}

void DeviceEffects::EndReleasedQueries() {
    for (CountedQuery* next = releasedQueries_.TakeAll(); next;) {
        const std::unique_ptr<CountedQuery> query(next);
        // Read before the query is deleted at the end of this round.
        next = query->nextReleased;
        query->DestroyOwn();
    }
}

uint32_t DeviceEffects::RefusedBatches() const {
    return device_.core.refusedBatches(device_.hDevice);
}

// An effect's calls come after the application's own have been carried out: what fails meanwhile is its failure. It is
// off then, unless a batch was refused.
bool DeviceEffects::LetWork(const Entry& entry, auto calls) {
    OwnErrors errors;
    const uint32_t refusedBefore = RefusedBatches();
    next_.errors = &errors;
    try {
        calls();
    } catch (...) {
        errors.Keep(ResultOfException());
    }
    // Errors of calls still waiting must arrive while next_.errors points to this effect's
    // collection.
    next_.CatchUp();
    next_.errors = nullptr;
    if (!errors.HaveCome()) return true;
    // An unchanged number means that the effect itself has failed. Otherwise the error is kept for
    // ReportLoss, and the effect stays on.
    if (RefusedBatches() == refusedBefore)
        entry.effect->TurnOff();
    else
        loss_ = errors.Last();
    return false;
}

void DeviceEffects::ReportLoss() {
    // The exchange makes sure that a loss is reported once.
    if (const HRESULT hr = std::exchange(loss_, S_OK); Failed(hr)) device_.Report(hr);
}

D3D10DDI_HRESOURCE DeviceEffects::Run(const Entry& entry, const Showing& showing) {
    if (entry.effect->IsOff() || isCounted_) return showing.surface;
    device_.core.setSeries(device_.hDevice, true);
    // Lets SendState tell the effect whose bindings are being sent. LetWork catches what the
    // effect throws, so the lines behind it put this back in any case.
    atWork_ = entry.effect.get();
    D3D10DDI_HRESOURCE shown{};
    const bool hasWorked = LetWork(entry, [&] { shown = entry.effect->Run(showing); });
    atWork_ = nullptr;
    device_.core.setSeries(device_.hDevice, false);
    if (hasWorked) return shown;

    // After a failure nothing that the effect answered is used: changes so far are ended as not
    // flipped, and the surface that came in is shown.
    ForEach(&postfx::Effect::HearOfFailure);
    EndShowing(false);
    return showing.surface;
}

D3D10DDI_HRESOURCE DeviceEffects::Turn::Show(const Showing& showing) {
    Showing shown = showing;
    if (!effects_.ChangeSurfaces()) effects_.drawn_.ForgetUnlessOnDisplay(shown.surface);
    // Each effect gets the surface that the one before has answered.
    for (const Entry& entry : effects_.effects_) shown.surface = effects_.Run(entry, shown);
    return shown.surface;
}

// The answers are dropped, since effects in place leave their work in the surface itself.
void DeviceEffects::Turn::Process(D3D10DDI_HRESOURCE surface) {
    for (const Entry& entry : effects_.effects_)
        if (entry.inPlace) effects_.Run(entry, {surface});
}

void DeviceEffects::EndShowing(bool isFlipped) {
    if (drawn_.HaveChanged()) drawn_.EndChanges(isFlipped);
}

void DeviceEffects::EndPresent(bool isFlipped) {
    EndShowing(isFlipped);
    ForEach([](postfx::Effect& effect) { effect.EndPresent(); });
}

namespace {

// Slots behind those that the application has ever used are emptied, too.
void Ask(RangeStateCallback callback, RuntimeHandle hCoreLayer, UINT end) {
    callback(hCoreLayer, 0, kAllSlots);
    callback(hCoreLayer, 0, end);
}
void Ask(PlainStateCallback callback, RuntimeHandle hCoreLayer, UINT) {
    callback(hCoreLayer);
}

}  // namespace

void DeviceEffects::SendApplicationState() {
    const auto& runtime = device_.runtime.coreLayer;
// SendState raises a slot's end to at least 1, so 0 means that no effect has used it and nothing
// needs to be sent. The exchange sets it back for the next turn, and what the effects had bound is
// forgotten before the runtime is asked.
#define OTHER(...)
#define STATE_CALLBACK(index, name, kind, slot)                \
    if (const UINT end = std::exchange(next_.ends[slot], 0)) { \
        next_.bound.At(SlotNumber<slot>()) = {};               \
        Ask(runtime.pfn##name##Cb, device_.hRTCoreLayer, end); \
    }
    CORELAYER_CALLBACKS(OTHER, STATE_CALLBACK, OTHER)
#undef STATE_CALLBACK
#undef OTHER
}
