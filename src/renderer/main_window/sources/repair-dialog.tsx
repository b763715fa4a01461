/*
 * Explains a repair before it starts and runs `repairSource` once it is confirmed. The explanation
 * has two parts: `describeRereading` derives from the kind of source what will be read, and a
 * query asks which files can't be repaired. The query only adds a paragraph, so the dialog is
 * usable before it answers and also if it fails.
 */
import { useQuery } from "@tanstack/react-query";
import { DatastoreIpcChannel } from "../../../../shared/channels/datastore.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { IMPORTABLE_DATASOURCES } from "../../../../shared/datasources/datasources.ts";
import { APPLE_NOTES } from "../../../../shared/datasources/sources/apple-notes.ts";
import { ask } from "../bridge/ask.ts";
import { listNames } from "../formats/list-names.ts";
import { UNREPAIRED } from "../imports/describe-end.ts";
import { repairSource } from "../imports/repair-source.ts";
import { ConfirmDialog } from "../primitives/confirm-dialog.tsx";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";
import { isPlaceNoted } from "./source-abilities.ts";

/** Tells what it means to have a source read again, and for whom that is. */
export function RepairDialog({ datastore, onClose }: { datastore: UiDatastore; onClose: () => void }) {
  const vault = useVault();
  const { guid: datastoreGuid } = datastore;
  // With a `gcTime` of 0 the answer is dropped once the dialog is closed, so the next opening
  // doesn't start from an old list.
  const { data: unrepairable } = useQuery({
    queryKey: [QueryFamily.CONTENT, vault.id, "unrepairable-files", datastoreGuid],
    gcTime: 0,
    queryFn: () => {
      return ask(DatastoreIpcChannel.LIST_UNREPAIRABLE_FILES, { vaultId: vault.id, datastoreGuid });
    },
  });
  return (
    <ConfirmDialog
      title={`Repair “${datastore.name}”?`}
      consequence={
        <div className="flex flex-col gap-2.5">
          <p>{describeRereading(datastore)}</p>
          <p>
            This helps when text, pictures or dates are missing or look wrong, for instance after an update of
            Kestrune.
          </p>
          {unrepairable && unrepairable.count > 0 && (
            <p>
              {UNREPAIRED}: {listNames(unrepairable.names, undefined, unrepairable.count)}
            </p>
          )}
          <p>It takes about as long as the import did. You can go on working meanwhile, or stop it.</p>
        </div>
      }
      danger={false}
      confirmLabel="Repair"
      failure="The source could not be repaired."
      onConfirm={() => repairSource(datastore, vault.id)}
      onClose={onClose}
    />
  );
}

/**
 * The order of the cases matters, since the first that fits gives the text. A kind that isn't
 * among the importable ones fits none of the conditions and gets the last text.
 */
function describeRereading(datastore: UiDatastore): string {
  const { datasourceName, sourceUri } = datastore;
  const datasource = IMPORTABLE_DATASOURCES.find(({ id }) => id === datasourceName);
  // A remote source gets this text if it has no `sourceUri` or if its place is merely noted. With
  // any other `sourceUri` it goes on to the cases below.
  if (datasource?.importer.isRemote && (!sourceUri || isPlaceNoted(datastore))) {
    return `Kestrune goes again through what it has got from ${datasource.name}. It does not ask for anything new.`;
  }
  // Here the text must not promise a kept copy, unlike the last one.
  if (datasource?.importer.manifest.archivePolicy === "manifest-only") {
    return "Kestrune keeps no copy of these files. It reads them where they lie now, and takes over what has changed.";
  }
  // Which of the two holds can't be told from the record here, so the text names both.
  if (datasource?.id === APPLE_NOTES.id) {
    return "If these are the notes of this Mac, Kestrune reads them where they lie now, and takes over what has changed. Otherwise it reads the copy that it has kept.";
  }
  // With several files each has its own newest copy; otherwise there is one newest for the whole
  // source.
  const newest = datasource?.importer.supportsMultipleFiles ? "the newest of each file" : "the newest";
  return `Kestrune has kept a copy of what you imported, and reads ${newest} again from the start. You don’t need the export for it. Newer records come with “Update from a newer export”.`;
}
