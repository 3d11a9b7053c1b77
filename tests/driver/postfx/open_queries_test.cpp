// Queries that are open while pictures are shown count what the application does, and nothing of the effects.
#include "kernel_driver/adapter_fields.h"
#include "tests/drawing.h"
#include "tests/driver/postfx/shown_pictures.h"

namespace {

using testing::ElementsAre;

// Its GPU isn't waited for by those who only ask again and again.
AdapterInfo Impatient(Family family) {
    AdapterInfo info = host::DefaultAdapterInfo(family);
    info.Set(adapter_info::kProductFamily, 1210);
    return info;
}

class OpenQueries : public testing::TestWithParam<Family> {
protected:
    OpenQueries() {
        drawing.SetShaders(kPassPosition, kWhitePixels);
        drawing.SetRectangle(-1, 1, 1, -1);
    }
    D3D10DDI_HQUERY Begin(D3D10DDI_QUERY kind) {
        const D3D10DDI_HQUERY query = device.Create(D3D10DDIARG_CREATEQUERY{kind});
        device.QueryBegin(query);
        return query;
    }
    void DrawAndShow() {
        device.Draw(6, 0);
        EXPECT_EQ(swapChain.Present(), S_OK);
    }

    const host::ControlPanel panel{{.antiAliasing = 1}};
    host::Adapter adapter{Impatient(GetParam())};
    host::Device device{adapter};
    host::SwapChain swapChain{device, 16, 16};
    Drawing drawing{device, 4, 4};
};
ON_BOTH_FAMILIES(OpenQueries);

TEST_P(OpenQueries, MayBeAskedBeforeTheyEnd) {
    const D3D10DDI_HQUERY query = Begin(D3D10DDI_QUERY_OCCLUSION);
    uint64_t samples = 0;
    for (int frame = 0; frame < 3; ++frame) {
        DrawAndShow();
        device.QueryGetData(query, &samples, sizeof samples, 0);
    }
    device.QueryEnd(query);
    device.Finish();
    device.QueryGetData(query, &samples, sizeof samples, 0);
    EXPECT_EQ(samples, 3 * 4 * 4);
}

// Which part of it the GPU has to obey, only its results say, so that the batch with the last one is submitted and
// waited for.
TEST_P(OpenQueries, TellOfABatchThatIsRefusedWhenTheyArePredicates) {
    adapter.kernel.SetGpuPace(host::Pace::Late);
    const D3D10DDI_HQUERY query = Begin(D3D10DDI_QUERY_OCCLUSIONPREDICATE);
    DrawAndShow();
    device.Draw(6, 0);
    device.QueryEnd(query);
    device.CatchUp();
    adapter.kernel.FailCall(host::KernelCall::SubmitCommand, 1, E_OUTOFMEMORY);
    device.SetPredication(query, FALSE);
    EXPECT_THAT(device.TakeErrors(), ElementsAre(E_OUTOFMEMORY));
    device.SetPredication({}, FALSE);
}

}  // namespace
