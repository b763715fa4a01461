/*
 * Offers to delete a vault's old database files, with their total size, the moment the latest was
 * replaced and a button that shows that one in its folder. The offer only sets a flag; the flag
 * mounts a dialog, and the files go once that dialog calls the delete function.
 */
import { useState } from "react";
import { DatastoreIpcChannel } from "../../../../shared/channels/datastore.ts";
import { formatBytes } from "../../../../shared/format-bytes.ts";
import { ask } from "../bridge/ask.ts";
import { formatMoment } from "../formats/times.ts";
import { Button } from "../primitives/button.tsx";
import { showFile } from "../vaults/folders.ts";
import { DeleteFilesDialog } from "./delete-files-dialog.tsx";
import { Offer } from "./offer.tsx";
import { type ReplacedDatabase, sumBytes } from "./storage-use.ts";

interface ReplacedDatabasesProps {
  readonly databases: readonly ReplacedDatabase[];
}

/** Databases that new ones have replaced, and that are kept in case something is missing. */
export function ReplacedDatabases({ databases }: ReplacedDatabasesProps) {
  const [isAsked, setAsked] = useState(false);
  // The vault id comes from the dialog, the paths from the list as it was last rendered. Every
  // path is sent, those ending in "-wal" included, so what goes matches the sum of bytes that is
  // shown.
  const deleteThem = (vaultId: string) =>
    ask(DatastoreIpcChannel.DELETE_REPLACED_DATABASES, { vaultId, paths: databases.map(({ path }) => path) });
  // Takes the last match in the order of the list and compares no dates: of "a.db", "b.db" and
  // "b.db-wal" it picks "b.db". With no match, both the date and the folder button are left out.
  const latest = databases.findLast(({ path }) => !path.endsWith("-wal"));
  return (
    <Offer
      title="Old databases of this vault"
      hint={`${formatBytes(sumBytes(databases))} in files that were damaged or rebuilt${
        latest?.replacedAt ? `, last on ${formatMoment(latest.replacedAt)}` : ""
      }.`}
      label="Delete them"
      onAsk={() => setAsked(true)}
    >
      {latest && (
        <Button size="small" className="mt-2" onClick={() => showFile(latest.path)}>
          Show in folder
        </Button>
      )}
      {isAsked && (
        <DeleteFilesDialog
          title="Delete the old databases of this vault?"
          consequence="The vault doesn’t use them. But should anything be missing in it since then, these files may be the only place that still has it. This can’t be undone."
          failure="The old databases could not be deleted."
          bytes={sumBytes(databases)}
          onDelete={deleteThem}
          onClose={() => setAsked(false)}
        />
      )}
    </Offer>
  );
}
