// The post-processing of a device. The layer's steps tell it of surfaces, and give it a turn before they are shown.
#pragma once

#include "driver/common/made_objects.h"
#include "driver/layers/profile/counted_query.h"
#include "driver/layers/profile/predicate.h"
#include "driver/postfx/device.h"
#include "driver/postfx/effect.h"
#include "driver/postfx/passes/drawn_pictures.h"

#include <memory>
#include <vector>

struct Adapter;
struct ProfileDevice;
namespace postfx {
class InPlaceEffect;
}

class DeviceEffects {
public:
    DeviceEffects(const ProfileDevice& device, const Adapter& adapter);
    ~DeviceEffects();

    // While the next layer's device is still there. It may have the runtime destroy surfaces when it goes itself.
    void Close();

    // --- surfaces --------------------------------------------------------------------------------------------------

    // Makes of what the application creates what the effects need. False if that is the same.
    bool Change(D3D11DDIARG_CREATERESOURCE& creation) const;

    void Prepare(const D3D11DDIARG_CREATERESOURCE& creation, D3D10DDI_HRESOURCE resource);
    void Forget(D3D10DDI_HRESOURCE resource);

    // Resources have changed places.
    void Rotate(std::span<const D3D10DDI_HRESOURCE> resources);

    // Whether an effect works in the surface itself.
    bool MayChange(D3D10DDI_HRESOURCE surface) { return drawn_.CanKeep(surface); }

    // Where to read what the application has drawn to a surface, which may hold what the effects have made of it.
    D3D10DDI_HRESOURCE PictureOf(D3D10DDI_HRESOURCE surface) { return drawn_.PlaceOf(surface); }

    // --- turns -----------------------------------------------------------------------------------------------------

    // While this lives, effects work in the application's place: no predicate holds, no query counts, and the driver
    // gets the state that it asks for from what they have bound. Then the application's own is sent again.
    class Turn {
    public:
        explicit Turn(DeviceEffects& effects);
        ~Turn();
        Turn(const Turn&) = delete;

        // Answers what to show instead of the surface.
        D3D10DDI_HRESOURCE Show(const postfx::Showing& showing);

        // For a surface that comes to the display by way of another one.
        void Process(D3D10DDI_HRESOURCE surface);

    private:
        const PredicateOff predicateOff_;
        DeviceEffects& effects_;
    };
    // What had its turn has been copied or flipped.
    void EndShowing(bool isFlipped);
    void EndPresent(bool isFlipped);

    // Null unless an effect works. The queue has no other calls then.
    postfx::OwnErrors* ErrorsOfRun() const { return next_.errors; }

    bool HaveTurn() const { return haveTurn_; }
    template <uint32_t slot>
    void SendState(UINT start, UINT count) {
        if (atWork_) atWork_->NoteBindings();
        next_.ends[slot] = std::max(next_.ends[slot], 1u);
        next_.bound.Send<slot>(next_.functions, next_.hDevice, start, count);
    }

    // --- queries ---------------------------------------------------------------------------------------------------

    // Null for one that a turn doesn't disturb.
    std::unique_ptr<CountedQuery> Accompany(D3D10DDI_QUERY kind);
    RingPlace& OpenQueries() { return openQueries_; }

    // Any thread may destroy a query, and the one that draws still knows it while it is open.
    bool IsKnown(const CountedQuery& query) const { return !query.IsAlone() && !isClosed_; }
    void Release(CountedQuery& query) { releasedQueries_.Add(query); }
    void EndReleasedQueries();

    // --- the display -----------------------------------------------------------------------------------------------

    bool ReplaceSurfaces() const;
    void ChangeDisplayMode();

    // --- videos ----------------------------------------------------------------------------------------------------

    // From the time when the application has video functions, whatever it copies to a surface counts as a video's.
    void ExpectVideos() { expectsVideos_ = true; }
    bool ExpectsVideos() const { return expectsVideos_; }
    void SkipOnce(D3D10DDI_HRESOURCE surface);

private:
    struct Entry {
        std::unique_ptr<postfx::Effect> effect;
        postfx::InPlaceEffect* inPlace = nullptr;
    };
    template <class Effect, class... Arguments>
    void AddInPlace(Arguments... arguments);
    void ForEach(auto work);
    bool ChangeSurfaces() const;
    bool LetWork(const Entry& entry, auto calls);
    void ReportLoss();
    D3D10DDI_HRESOURCE Run(const Entry& entry, const postfx::Showing& showing);
    uint32_t RefusedBatches() const;
    void ForEachOpenQuery(auto work);
    bool PauseQueries();
    bool AddSamples(D3D11DDIARG_CREATERESOURCE& creation) const;
    void SendApplicationState();

    const ProfileDevice& device_;
    postfx::Device next_;
    postfx::DrawnPictures drawn_{next_};
    std::vector<Entry> effects_;  // in the order of their work
    RingPlace openQueries_;
    ReleasedObjects<CountedQuery> releasedQueries_;
    bool isClosed_ = false;
    bool haveTurn_ = false;
    bool isCounted_ = false;      // by the application's queries: no effect works then
    uint32_t refusedBefore_ = 0;  // batches, when the last turn began
    postfx::Effect* atWork_ = nullptr;
    HRESULT loss_ = S_OK;  // of a batch that an effect found full: it may have held all that the application has drawn
    bool expectsVideos_ = false;

    UINT leastSamples_ = 1;  // of multisampled resources
};
