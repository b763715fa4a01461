import { existsSync } from "node:fs";
import Database from "better-sqlite3";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import {
  clearBlockVectors,
  clearSemanticBlockVectors,
  type VectorClearContext,
} from "../vectors/clear-block-vectors.ts";
import type { DerivedStateClearPlan } from "./rewind-marker.ts";

/** What removing vectors works with, wherever they belong. */
export type RewindVectorClearInfra = Omit<
  VectorClearContext,
  "vaultId" | "datastoreGuid" | "deferSemanticHardDelete"
>;

export interface RemovedVectors {
  readonly plan: DerivedStateClearPlan | null;
  readonly datastoreGuid: string;
  readonly infra: RewindVectorClearInfra;
}

const log = OTelLoggerFactory.getLogger("kestrune.datastore.rewind-vector-clear");

/** Few enough for a page to stay unnoticed on the main thread. */
const PAGE_ROWS = 500;
const SELECT_PAGE = `
  SELECT rowid AS id, source_uid AS sourceUid FROM removed_source_uids
  WHERE rowid > ? ORDER BY rowid LIMIT ${PAGE_ROWS}`;

/** Takes the blocks that a rewind removed out of the search by meaning. Doing so again does no harm. */
export async function clearRewindRemovedVectors({
  plan,
  datastoreGuid,
  infra,
}: RemovedVectors): Promise<number> {
  if (!plan || plan.removedBlockCount === 0) {
    log.debug("[rewind-vector-clear] No removed-set plan; skipping vector clear");
    return 0;
  }
  const { reaugmentTempDbPath, removedBlockCount, vaultId } = plan;
  if (!existsSync(reaugmentTempDbPath)) {
    log.warn(
      "[rewind-vector-clear] Removed-set sidecar is gone (>24h TTL swept?); skipping vector clear. " +
        "The vector-orphan reconciler removes the vectors later.",
      { datastoreGuid, reaugmentTempDbPath, removedBlockCount },
    );
    return 0;
  }
  const isSemantic = !infra.vectorInfra || infra.vectorInfra.provider.name === "sqlite-vec";
  const clear = isSemantic ? clearSemanticBlockVectors : clearBlockVectors;
  const context = { ...infra, vaultId, datastoreGuid, deferSemanticHardDelete: false };
  let totalCleared = 0;
  for (const sourceUids of removedPages(reaugmentTempDbPath)) {
    totalCleared += await clear(context, sourceUids);
  }
  log.info("[rewind-vector-clear] Cleared removed-block vectors", {
    datastoreGuid,
    removedBlockCount,
    totalCleared,
  });
  return totalCleared;
}

function* removedPages(sidecarPath: string): Generator<readonly string[]> {
  const sidecar = new Database(sidecarPath, { readonly: true });
  try {
    const statement = sidecar.prepare<[number], { id: number; sourceUid: string }>(SELECT_PAGE);
    for (let page = statement.all(0); page.length > 0; page = statement.all(page.at(-1)!.id)) {
      yield page.map(({ sourceUid }) => sourceUid).filter(Boolean);
      if (page.length < PAGE_ROWS) return;
    }
  } finally {
    sidecar.close();
  }
}
