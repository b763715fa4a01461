import { REBUILD_STEPS } from "../main/services/vault/rehydration/rebuild-steps.ts";
import type { RebuildTask } from "../main/services/vault/rehydration/rebuild-thread.ts";

/** Does a step of a vault's rebuild. */
export default ({ step, input }: RebuildTask) => {
  const work = REBUILD_STEPS[step] as (input: unknown) => unknown;
  return work(input);
};
