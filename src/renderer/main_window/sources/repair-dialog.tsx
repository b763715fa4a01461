import { useQuery } from "@tanstack/react-query";
import type { ReactNode } from "react";
import { DatastoreIpcChannel } from "../../../../shared/channels/datastore.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { IMPORTABLE_DATASOURCES } from "../../../../shared/datasources/datasources.ts";
import type { UnrepairableFiles } from "../../../main/services/datastore/review/review-records.ts";
import { ask } from "../bridge/ask.ts";
import { listNames } from "../formats/list-names.ts";
import { repairSource } from "../imports/repair-source.ts";
import { ConfirmDialog } from "../primitives/confirm-dialog.tsx";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";

/** Tells what it means to have a source read again, and for whom that is. */
export function RepairDialog({ datastore, onClose }: { datastore: UiDatastore; onClose: () => void }) {
  const vault = useVault();
  const { guid: datastoreGuid } = datastore;
  const { data: unrepairable } = useQuery({
    queryKey: [QueryFamily.CONTENT, vault.id, "unrepairable-files", datastoreGuid],
    gcTime: 0,
    queryFn: () => {
      const source = { vaultId: vault.id, datastoreGuid };
      return ask<UnrepairableFiles>(DatastoreIpcChannel.LIST_UNREPAIRABLE_FILES, source);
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
          <NotRepaired files={unrepairable?.lost}>as no copy is left:</NotRepaired>
          <NotRepaired files={unrepairable?.apart}>
            as it isn’t from the source’s folder (update the source with it instead):
          </NotRepaired>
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

interface NotRepairedProps {
  readonly files: UnrepairableFiles["lost"] | undefined;
  readonly children: ReactNode;
}

function NotRepaired({ files, children }: NotRepairedProps) {
  if (!files?.count) return null;
  return (
    <p>
      Not repaired, {children} {listNames(files.names, undefined, files.count)}
    </p>
  );
}

function describeRereading({ datasourceName, sourceUri }: UiDatastore): string {
  const datasource = IMPORTABLE_DATASOURCES.find(({ id }) => id === datasourceName);
  if (datasource?.importer.isRemote && !sourceUri) {
    return `Kestrune goes again through what it has got from ${datasource.name}. It does not ask for anything new.`;
  }
  if (datasource?.importer.manifest.archivePolicy === "manifest-only") {
    return "Kestrune keeps no copy of these files. It reads them where they lie now, and takes over what has changed.";
  }
  return "Kestrune has kept a copy of what you imported, and reads the newest of each file again from the start. You don’t need the export for it. Newer records come with “Update from a newer export”.";
}
