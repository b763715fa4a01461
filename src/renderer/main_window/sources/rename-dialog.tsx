/*
 * Asks for a new name of a source and saves it without the spaces around it; a blank name can't be
 * submitted.
 */
import { useState } from "react";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { TextField } from "../primitives/field.tsx";
import { FormDialog } from "../primitives/form-dialog.tsx";
import { useVault } from "../queries/vault-context.ts";
import { renameSource } from "./change-source.ts";

export function RenameDialog({ datastore, onClose }: { datastore: UiDatastore; onClose: () => void }) {
  const vault = useVault();
  const [name, setName] = useState(datastore.name);
  const rename = async () => {
    // An unchanged name closes the dialog without a request, also when only spaces were added. If
    // `renameSource` fails, `onClose` isn't reached and the error goes on to `FormDialog`.
    if (name.trim() !== datastore.name) await renameSource(vault.id, datastore, name.trim());
    onClose();
  };
  return (
    <FormDialog
      title={`Rename “${datastore.name}”`}
      submitLabel="Rename"
      values={name}
      isReady={name.trim() !== ""}
      failure="The source could not be renamed."
      onSubmit={rename}
      onClose={onClose}
    >
      <TextField
        label="Name"
        value={name}
        autoFocus
        onFocus={(event) => event.target.select()}
        onChange={(event) => setName(event.target.value)}
      />
    </FormDialog>
  );
}
