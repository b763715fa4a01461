import { clearReferences } from "../../../database/vault/clear-references.ts";
import { countWords } from "../../../libs/count-words.ts";
import { completeBlock } from "./complete-block.ts";
import type { RowCopier } from "./row-copier.ts";

/** A source whose entries were taken from the old database. */
export interface TakenSource {
  readonly datastoreGuid: string;
  readonly blockCount: number;
  readonly rootBlockCount: number;
  readonly wordCount: number;
  readonly charCount: number;
  /** How many could not be read there either, or null where nobody can tell. */
  readonly lostCount: number | null;
}

/**
 * Fills the datastores that still wait for their blocks, since no import in the vault's folder holds all of them. What was
 * loaded of them, by their GUIDs, stays where the old database has less.
 */
export function takeOverSources(
  copier: RowCopier,
  loadedCounts: ReadonlyMap<string, number> = new Map(),
): TakenSource[] {
  const { vault, old } = copier;
  const waiting = vault.all<{ id: number; guid: string }>(
    "SELECT _id AS id, guid FROM datastore WHERE status = 'pending'",
  );
  if (waiting.length === 0) return [];
  const rows = [...old.readRows<{ _id: number; guid: string; status: string }>("datastore")];
  return waiting
    .filter(({ id, guid }) =>
      rows.some((row) => row._id === id && row.guid === guid && row.status === "active"),
    )
    .flatMap(({ id, guid }) => takeOverBlocks(copier, id, guid, loadedCounts.get(guid) ?? 0) ?? []);
}

function takeOverBlocks(
  copier: RowCopier,
  id: number,
  datastoreGuid: string,
  loadedCount: number,
): TakenSource | undefined {
  const { vault } = copier;
  const counts = { blockCount: 0, rootBlockCount: 0, wordCount: 0, charCount: 0 };
  // How much can be read is only known in the end.
  vault.run("SAVEPOINT before_source");
  // Part of a damaged package may have been loaded.
  clearReferences(vault, "block", { condition: "datastore = ?", parameters: [id] });
  vault.run("DELETE FROM block WHERE datastore = ?", id);
  const lostCount = copier.copyBlocks(id, (row) => {
    counts.blockCount += 1;
    counts.rootBlockCount += Number(row.container === null);
    counts.wordCount += countWords(row.content);
    counts.charCount += row.content.length;
    return completeBlock(row);
  });
  const isAll = lostCount === 0 && (counts.blockCount > 0 || loadedCount === 0);
  const isTaken = isAll || counts.blockCount > loadedCount;
  if (!isTaken) vault.run("ROLLBACK TO before_source");
  vault.run("RELEASE before_source");
  return isTaken ? { datastoreGuid, ...counts, lostCount } : undefined;
}
