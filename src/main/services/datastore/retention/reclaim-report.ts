/*
 * Combines three sources into one report on a datastore: the links of its history, the plan of
 * what may be pruned now, and the sizes noted by earlier prunes. The reading is done first, and
 * buildReclaimReport then works on plain values alone. Each link ends up with exactly one status,
 * and the counts and totals are derived from that same list, so they agree with it.
 */
import { mapConcurrently } from "../../../libs/map-concurrently.ts";
import type { ReclaimReportAnswer } from "../inspection/inspection-records.ts";
import { buildPruneLinkInputs, type PrunedDatastore } from "./prune-link-inputs.ts";
import {
  evaluatePrunePlan,
  type PruneLinkInput,
  type PrunePlan,
  type PrunePlanOptions,
} from "./prune-plan.ts";
import { readPrunedBytes } from "./pruned-marker.ts";

type ReportedLink = ReclaimReportAnswer["links"][number];

const FILES_AT_ONCE = 32;

/** Tells what a prune of the datastore would give back, and what earlier ones have. To be called in a thread. */
export async function buildDatastoreReclaimReport({
  options,
  ...datastore
}: PrunedDatastore & { readonly options: PrunePlanOptions }): Promise<ReclaimReportAnswer> {
  const links = await buildPruneLinkInputs(datastore);
  const pruned = new Map<number, number>();
  await mapConcurrently(links, FILES_AT_ONCE, async ({ sequence }) => {
    // One damaged file must not hide what the others tell.
    const reclaimedBytes = await readPrunedBytes(datastore.datastoreDir, sequence).catch(() => undefined);
    // Compared with undefined so that a noted size of 0 still counts as pruned. A link without a
    // readable size is judged by the plan instead.
    if (reclaimedBytes !== undefined) pruned.set(sequence, reclaimedBytes);
  });
  return buildReclaimReport(links, evaluatePrunePlan(links, options), pruned);
}

export function buildReclaimReport(
  links: readonly PruneLinkInput[],
  { candidates, refusals }: PrunePlan,
  prunedBytes: ReadonlyMap<number, number | undefined>,
): ReclaimReportAnswer {
  // An earlier prune takes precedence over the plan, and a candidate over a refusal. With links 1,
  // 2 and 3, 50 bytes pruned for 1, a candidate of 70 bytes for 2 and a refusal for 3, the report
  // says 70 bytes reclaimable, 50 reclaimed to date and one link kept.
  const prunable = new Map(candidates.map(({ sequence, reclaimBytes }) => [sequence, reclaimBytes]));
  const reasons = new Map(refusals.map(({ sequence, reason }) => [sequence, reason]));
  const reported = links.map(({ sequence }): ReportedLink => {
    // Asks with has rather than get, because an entry whose size is undefined still means pruned,
    // with 0 bytes.
    if (prunedBytes.has(sequence)) {
      return { sequence, status: "pruned", reclaimBytes: prunedBytes.get(sequence) ?? 0 };
    }
    const reclaimBytes = prunable.get(sequence);
    if (reclaimBytes !== undefined) return { sequence, status: "prunable", reclaimBytes };
    return { sequence, status: "kept", reclaimBytes: 0, refusalReason: reasons.get(sequence) };
  });
  const having = (status: ReportedLink["status"]) => reported.filter((link) => link.status === status);
  return {
    links: reported,
    prunableCount: having("prunable").length,
    totalReclaimBytes: sumOf(having("prunable")),
    keptCount: having("kept").length,
    prunedCount: having("pruned").length,
    reclaimedBytesToDate: sumOf(having("pruned")),
  };
}

function sumOf(links: readonly ReportedLink[]): number {
  return links.reduce((total, { reclaimBytes }) => total + reclaimBytes, 0);
}
