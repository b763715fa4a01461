import { useState } from "react";
import { validateVaultName } from "../../../../shared/vaults/validate-vault-name.ts";
import type { VaultInfo } from "../../../main/filesystem/vaults/vault-service.ts";
import { closeVaultDialog } from "./vault-dialog-state.ts";
import { VaultFormDialog } from "./vault-form-dialog.tsx";
import { VaultNameField } from "./vault-name-field.tsx";
import { renameVault } from "./vault-requests.ts";

export function RenameVaultDialog({ vault }: { vault: VaultInfo }) {
  const [name, setName] = useState(vault.name);
  return (
    <VaultFormDialog
      title={`Rename “${vault.name}”`}
      submitLabel="Rename"
      values={name}
      isReady={validateVaultName(name) === null}
      failure="The vault could not be renamed."
      onSubmit={async () => {
        await renameVault({ vaultId: vault.id, newName: name.trim() });
        closeVaultDialog();
      }}
    >
      <VaultNameField name={name} onChange={setName} />
    </VaultFormDialog>
  );
}
