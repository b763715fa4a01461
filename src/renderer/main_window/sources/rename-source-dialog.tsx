/*
 * Connects the general `RenameDialog` to sources: it passes in the present name and the failure
 * text, and hands the new name to `renameSource` with the current vault.
 */
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { RenameDialog } from "../primitives/rename-dialog.tsx";
import { useVault } from "../queries/vault-context.ts";
import { renameSource } from "./change-source.ts";

export function RenameSourceDialog({ datastore, onClose }: { datastore: UiDatastore; onClose: () => void }) {
  const vault = useVault();
  return (
    <RenameDialog
      name={datastore.name}
      failure="The source could not be renamed."
      onRename={(name) => renameSource(vault.id, datastore, name)}
      onClose={onClose}
    />
  );
}
