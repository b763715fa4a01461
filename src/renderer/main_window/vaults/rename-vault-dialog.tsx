/*
 * Shows a form that sends a vault's new name through renameVault and then closes itself by
 * clearing the shared dialog store. The typed name lives in the dialog alone until it is
 * submitted.
 */
import { useState } from "react";
import { validateVaultName } from "../../../../shared/vaults/validate-vault-name.ts";
import type { VaultInfo } from "../../../main/filesystem/vaults/vault-service.ts";
import { FormDialog } from "../primitives/form-dialog.tsx";
import { closeVaultDialog } from "./vault-dialog-state.ts";
import { VaultNameField } from "./vault-name-field.tsx";
import { renameVault } from "./vault-requests.ts";

export function RenameVaultDialog({ vault }: { vault: VaultInfo }) {
  const [name, setName] = useState(vault.name);
  return (
    <FormDialog
      title={`Rename “${vault.name}”`}
      submitLabel="Rename"
      values={name}
      isReady={validateVaultName(name) === null}
      failure="The vault could not be renamed."
      onSubmit={async () => {
        // Throws when the vault is refused its new name, so the dialog is not closed then.
        await renameVault({ vaultId: vault.id, newName: name.trim() });
        closeVaultDialog();
      }}
      onClose={closeVaultDialog}
    >
      <VaultNameField name={name} onChange={setName} />
    </FormDialog>
  );
}
