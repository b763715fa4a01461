/*
 * Takes files off the inbox list once a person has imported them. Finished runs are grouped by
 * vault, and the current entries of each vault are fetched and compared with them. What is taken
 * off is dismissed one by one, and the cached list is invalidated after the last. A failure in one
 * vault is logged, and the next still gets its turn.
 */
import { INBOX_ENTITY } from "../../../../../shared/channels/inbox.ts";
import type { InboxStatus } from "../../../../../shared/inbox/inbox-status.ts";
import { runAction } from "../../bridge/run-action.ts";
import { writeLog } from "../../bridge/write-log.ts";
import { queryClient } from "../../queries/query-client.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import type { ImportRun } from "../import-run.ts";
import { findOpen } from "../list-runs.ts";
import type { ImportRuns } from "../reduce-runs.ts";
import { severalStore } from "../several/several-draft.ts";
import { belongsToImport, liesIn } from "./belongs-to-import.ts";

/** The inbox no longer asks a person to import what they have imported by now. */
export async function putAsideImported(imported: readonly ImportRun[], runs: ImportRuns): Promise<void> {
  for (const [vaultId, done] of Map.groupBy(imported, (run) => run.vaultId)) {
    try {
      await putAsideIn(vaultId, done, runs.filter(findOpen(runs)));
    } catch (error) {
      writeLog("warn", "What was imported still stands in the inbox", { error });
    }
  }
}

async function putAsideIn(vaultId: string, done: readonly ImportRun[], open: ImportRuns): Promise<void> {
  const { entries } = await runAction<InboxStatus>("inbox.getStatus", { vaultId });
  const isReadBy = (path: string, runs: ImportRuns) => runs.some((run) => belongsToImport(path, run));
  // An archive from which one export is imported while another is still open stays on the list, or
  // the rest would be forgotten. Entries with the status "failed" are left alone.
  const taken = entries.filter(
    ({ status, path }) =>
      status === "unsupported" && isReadBy(path, done) && !isReadBy(path, open) && !isStillChosen(path),
  );
  for (const { rowId } of taken) await runAction("inbox.dismiss", { vaultId, rowId });
  // Nothing was dismissed, so the cached list still holds.
  if (taken.length === 0) return;
  await queryClient.invalidateQueries({ queryKey: [QueryFamily.CONTENT, vaultId, INBOX_ENTITY] });
}

/** Of several exports in an archive, some may still need something before they are imported. */
const isStillChosen = (archive: string): boolean =>
  severalStore.value.rows.some(({ paths }) => paths.some((path) => liesIn(path, archive)));
