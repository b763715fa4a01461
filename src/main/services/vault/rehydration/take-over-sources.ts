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

/** Fills the datastores that still wait for their blocks, since no import in the vault's folder holds them. */
export function takeOverSources(copier: RowCopier): TakenSource[] {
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
    .map(({ id, guid }) => takeOverBlocks(copier, id, guid))
    .filter(({ blockCount, lostCount }) => blockCount > 0 || lostCount === 0);
}

function takeOverBlocks(copier: RowCopier, id: number, datastoreGuid: string): TakenSource {
  const { vault } = copier;
  // Part of a damaged package may have been loaded.
  clearReferences(vault, "block", { condition: "datastore = ?", parameters: [id] });
  vault.run("DELETE FROM block WHERE datastore = ?", id);
  const counts = { blockCount: 0, rootBlockCount: 0, wordCount: 0, charCount: 0 };
  const lostCount = copier.copyBlocks(id, (row) => {
    counts.blockCount += 1;
    counts.rootBlockCount += Number(row.container === null);
    counts.wordCount += countWords(row.content);
    counts.charCount += row.content.length;
    return completeBlock(row);
  });
  return { datastoreGuid, ...counts, lostCount };
}
