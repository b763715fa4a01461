/*
 * Counts what a datastore holds in a single pass over its blocks. The rows are streamed, and each
 * one with readable metadata is described once and handed to both TypeCounts and BlockTally, which
 * gather their numbers side by side. Only after the last row are the two put together with the
 * number of nested blocks.
 */
import type Database from "better-sqlite3";
import { parseRecord } from "../../../../../shared/values.ts";
import { FidelityVaultQueries } from "../vault/fidelity-vault-queries.ts";
import { isRootRow } from "../vault/is-root-row.ts";
import { assembleNormalizedCounts } from "./assemble-normalized-counts.ts";
import { BlockTally } from "./block-tally.ts";
import { describeBlock } from "./counted-block.ts";
import type { NormalizedCounts } from "./normalized-counts.ts";
import { TypeCounts } from "./type-counts.ts";

interface CountedRow {
  readonly container: number | null;
  readonly is_entry: number | null;
  readonly metadata: string | null;
}

/** Nothing when there is no such datastore. Reads each block once, and keeps none. */
export function readNativeCounters(vault: Database.Database, datastoreGuid: string): NormalizedCounts | null {
  const datastoreId = new FidelityVaultQueries(vault).resolveDatastoreId(datastoreGuid);
  if (datastoreId === undefined) return null;
  const types = new TypeCounts();
  const tally = new BlockTally();
  let nestedBlocks = 0;
  const rows = vault.prepare<[number], CountedRow>(
    "SELECT container, is_entry, metadata FROM block WHERE datastore = ?",
  );
  for (const row of rows.iterate(datastoreId)) {
    // Comes before the metadata are parsed, so that a nested block counts as nested even when its
    // metadata are damaged.
    if (!isRootRow(row)) nestedBlocks += 1;
    const metadata = parseRecord(row.metadata);
    if (!metadata) continue;
    // Where is_entry is null, a block outside any container passes for an entry; a stored 0 is a
    // plain no.
    const isEntry = row.is_entry === 1 || (row.is_entry === null && row.container === null);
    const block = describeBlock(metadata, isEntry);
    types.add(block);
    tally.add(block);
  }
  return assembleNormalizedCounts(types, tally, nestedBlocks);
}
