import { INBOX_ENTITY } from "../../../../../shared/channels/inbox.ts";
import type { ImportSource } from "../../../../../shared/imports/import-input.ts";
import type { InboxStatus } from "../../../../../shared/inbox/inbox-status.ts";
import { runAction } from "../../bridge/run-action.ts";
import { writeLog } from "../../bridge/write-log.ts";
import { queryClient } from "../../queries/query-client.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import { severalStore } from "../several/several-draft.ts";
import { belongsToImport, liesIn } from "./belongs-to-import.ts";

/** The inbox no longer asks a person to import what they are importing. */
export async function putAsideImported(vaultId: string, kind: string, source: ImportSource): Promise<void> {
  try {
    const { entries } = await runAction<InboxStatus>("inbox.getStatus", { vaultId });
    const taken = entries.filter(
      ({ status, path }) =>
        status === "unsupported" && belongsToImport(path, kind, source) && !holdsOthers(path),
    );
    for (const { rowId } of taken) await runAction("inbox.dismiss", { vaultId, rowId });
    if (taken.length === 0) return;
    await queryClient.invalidateQueries({ queryKey: [QueryFamily.CONTENT, vaultId, INBOX_ENTITY] });
  } catch (error) {
    writeLog("warn", "What was imported still stands in the inbox", { error });
  }
}

/** Of several exports in an archive, some may still need something before they are imported. */
const holdsOthers = (archive: string): boolean =>
  severalStore.value.rows.some(({ paths }) => paths.some((path) => liesIn(path, archive)));
