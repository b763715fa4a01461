import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import type { EmbeddedSourceState } from "../../../main/services/embeddings/embedding-channel-config.ts";
import { type Job, shareDone } from "../activity/jobs/job.ts";

interface Source {
  readonly datastore: Pick<UiDatastore, "blockCount">;
  readonly state: EmbeddedSourceState;
  readonly job?: Job | undefined;
}

/** How much is read of all that is to be, from 0 to 1. Large sources count for more. */
export function shareOf(sources: readonly Source[]): number {
  let done = 0;
  let total = 0;
  for (const { datastore, state, job } of sources) {
    if (state === "left-out" || state === "kept-from-ai") continue;
    total += datastore.blockCount;
    if (state === "embedded" || state === "failed") done += datastore.blockCount;
    else if (job) done += datastore.blockCount * (shareDone(job) ?? 0);
  }
  return total === 0 ? 1 : done / total;
}
