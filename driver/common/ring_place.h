// A place in a ring of things that know their neighbours, so that they can leave without a search.
#pragma once

// One that leads to itself stands alone. None moves while it is in a ring, unless another takes its place over.
struct RingPlace {
    RingPlace() = default;
    RingPlace(const RingPlace&) = delete;
    RingPlace& operator=(const RingPlace&) = delete;

    bool IsAlone() const { return next == this; }

    void Leave() {
        JoinNeighbours();
        previous = next = this;
    }

    void EnterBefore(RingPlace& place) {
        JoinNeighbours();
        previous = place.previous;
        next = &place;
        previous->next = next->previous = this;
    }

    void TakeOver(RingPlace& place) {
        EnterBefore(place);
        place.Leave();
    }

    RingPlace* previous = this;
    RingPlace* next = this;

private:
    void JoinNeighbours() {
        previous->next = next;
        next->previous = previous;
    }
};
