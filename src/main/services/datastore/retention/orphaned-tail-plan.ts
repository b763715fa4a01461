/*
 * Decides whether the events that a rewind has undone can be removed for good, and which ones they
 * are. The input is gathered first, from the vault's database and from the event folders on disk,
 * and the planner then works on that input alone. It goes through its checks in order and stops at
 * the first that fails. A refusal carries a reason code and, once a rewind has been picked, that
 * rewind's sequences too.
 */
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { listEventSequences } from "../../../features/import-v2/packages/event-folders.ts";
import { findReconstructableTip } from "../../../features/import-v2/packages/history/find-reconstructable-tip.ts";
import { isUndoneBy, traceReturns } from "../rewind/trace-returns.ts";
import { listRewinds, type PrunedDatastore, type StoredRewind } from "./prune-link-inputs.ts";

export interface OrphanedTailPlanInput {
  readonly rewinds: readonly StoredRewind[];
  /** The events that have a folder. */
  readonly presentEventSequences: ReadonlySet<number>;
  /** The datastore's newest event; 0 without any. */
  readonly liveTipSequence: number;
  /** Whether no rewind is left half done. */
  readonly rewindDurable: boolean;
}

/** What a rewind has undone, and whether that can be made permanent. */
export interface OrphanedTailPlan {
  readonly prunable: boolean;
  /**
   * Null exactly when `prunable` is true.
   */
  readonly refusal: string | null;
  readonly rewindTipSequence: number | null;
  readonly targetSequence: number | null;
  readonly sourceTipSequence: number | null;
  /**
   * Ascending, and empty in every refusal.
   */
  readonly tailSequences: readonly number[];
}

export async function assembleOrphanedTailPlanInput({
  vaultDb,
  datastoreGuid,
  datastoreDir,
  rewindDurable,
}: PrunedDatastore & { readonly rewindDurable: boolean }): Promise<OrphanedTailPlanInput> {
  const { rewinds, liveTipSequence } = readChain(vaultDb, datastoreGuid);
  const presentEventSequences = await listPresentEventSequences(datastoreDir);
  return { rewinds, presentEventSequences, liveTipSequence, rewindDurable };
}

export async function listPresentEventSequences(datastoreDir: string): Promise<Set<number>> {
  return new Set(await listEventSequences(datastoreDir));
}

export function planOrphanedTailPrune({
  rewinds,
  presentEventSequences,
  liveTipSequence: tip,
  rewindDurable,
}: OrphanedTailPlanInput): OrphanedTailPlan {
  const returns = traceReturns(rewinds, tip);
  const undoing = returns.filter((rewind) => undoesImports(rewind, rewinds, presentEventSequences));
  if (undoing.length > 1) return refuse("multiple-rewinds");
  // A rewind that undid imports takes precedence. Without one the checks below still get a rewind
  // to judge, and their refusals can name it.
  const rewind = undoing[0] ?? returns[0] ?? rewinds.at(-1);
  if (!rewind) return refuse("no-rewind");
  if (!rewindDurable) return refuse("rewind-not-durable", rewind);
  const { eventSequence, targetSequence, sourceTipSequence } = rewind;
  // With target 3 and source tip 7, a live tip of 5 is refused here, since the tail would contain
  // it.
  if (targetSequence < tip && tip <= sourceTipSequence) return refuse("tip-in-span", rewind);
  if (tip < eventSequence) return refuse("tip-before-rewind", rewind);
  // The target stays and the source tip goes. With target 3, source tip 7 and folders 1, 2, 3, 4,
  // 6, 7 and 8, the tail is 4, 6, 7.
  const tailSequences = [...presentEventSequences]
    .filter((sequence) => targetSequence < sequence && sequence <= sourceTipSequence)
    .sort((a, b) => a - b);
  if (tailSequences.length === 0) return refuse("span-empty", rewind);
  // The spread has to come first: it brings the rewind's sequences along with `prunable: false`
  // and an empty tail, which the later properties replace.
  return { ...refuse(null, rewind), prunable: true, tailSequences };
}

/** Whoever goes back and then takes that back has undone nothing but a rewind. */
function undoesImports(
  rewind: StoredRewind,
  rewinds: readonly StoredRewind[],
  presentEventSequences: ReadonlySet<number>,
): boolean {
  // Rewinds are numbered like other events, so their own numbers have to be left out when looking
  // for undone imports.
  const ofRewinds = new Set(rewinds.map(({ eventSequence }) => eventSequence));
  return [...presentEventSequences].some(
    (sequence) => isUndoneBy(sequence)(rewind) && !ofRewinds.has(sequence),
  );
}

function readChain(vaultDb: QueryConnection, datastoreGuid: string) {
  const rewinds = listRewinds(vaultDb, datastoreGuid);
  const tip = findReconstructableTip(vaultDb, datastoreGuid);
  // A null tip may only mean 0 where there are no rewinds. With them it contradicts the stored
  // history, so nothing is planned from it.
  if (rewinds.length > 0 && tip === null) {
    throw new Error(
      `Orphaned-tail plan: datastore ${datastoreGuid} has ${rewinds.length} rewind(s) but no live chain tip (corrupt chain); refusing to derive a prune plan.`,
    );
  }
  return { rewinds, liveTipSequence: tip ?? 0 };
}

function refuse(refusal: string | null, rewind?: StoredRewind): OrphanedTailPlan {
  return {
    prunable: false,
    refusal,
    rewindTipSequence: rewind?.eventSequence ?? null,
    targetSequence: rewind?.targetSequence ?? null,
    sourceTipSequence: rewind?.sourceTipSequence ?? null,
    tailSequences: [],
  };
}
