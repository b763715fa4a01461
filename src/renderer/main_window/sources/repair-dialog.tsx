import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { IMPORTABLE_DATASOURCES } from "../../../../shared/datasources/datasources.ts";
import { repairSource } from "../imports/repair-source.ts";
import { ConfirmDialog } from "../primitives/confirm-dialog.tsx";
import { useVault } from "../queries/vault-context.ts";

/** Tells what it means to have a source read again, and for whom that is. */
export function RepairDialog({ datastore, onClose }: { datastore: UiDatastore; onClose: () => void }) {
  const vault = useVault();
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

function describeRereading({ datasourceName, sourceUri }: UiDatastore): string {
  const datasource = IMPORTABLE_DATASOURCES.find(({ id }) => id === datasourceName);
  if (datasource?.importer.isRemote && !sourceUri) {
    return `Kestrune goes again through what it has got from ${datasource.name}. It does not ask for anything new.`;
  }
  if (datasource?.importer.manifest.archivePolicy === "manifest-only") {
    return "Kestrune keeps no copy of these files. It reads them where they lie now, and takes over what has changed.";
  }
  return "Kestrune has kept a copy of what you imported last, and reads that again from the start. You don’t need the export for it. Newer records come with “Update from a newer export”.";
}
