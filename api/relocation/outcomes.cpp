// What has become of each job, on its way to the caller.
#include "api/relocation/relocation.h"
#include "api/shared/outcome.h"
#include "api/shared/texts.h"

namespace zorp10::relocation {

Outcome Outcome::of(TessaryResult result, Text new_id)
{
    result = with_output(result, !is_blank(new_id.get()));
    return {result, failed(result) ? nullptr : std::move(new_id)};
}

TessaryResult hand_over(std::span<Outcome> outcomes, TessaryResult last, const Batch &batch)
{
    if (!batch.has_outputs()) {
        for (const Outcome &outcome : outcomes) last = first_failure(last, outcome.result);
        return last;
    }
    const std::span listed = outcomes.first(static_cast<std::size_t>(*batch.count));
    auto new_ids = OwnedArray<char *>::of(listed, &Outcome::new_id);
    auto results = OwnedArray<TessaryResult>::of(listed, &Outcome::result);
    new_ids.hand_to(batch.new_ids);
    results.hand_to(batch.results);
    return last;
}

} // namespace zorp10::relocation
