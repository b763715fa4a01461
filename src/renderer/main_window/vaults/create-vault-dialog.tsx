import { useState } from "react";
import { validateVaultName } from "../../../../shared/vaults/validate-vault-name.ts";
import { useAccount } from "../queries/account.ts";
import { FolderField } from "./folder-field.tsx";
import { FolderPath } from "./folder-path.tsx";
import { switchVault } from "./switch-vault.ts";
import { closeVaultDialog } from "./vault-dialog-state.ts";
import { VaultFormDialog } from "./vault-form-dialog.tsx";
import { VaultNameField } from "./vault-name-field.tsx";
import { createVault } from "./vault-requests.ts";

export function CreateVaultDialog() {
  const { user } = useAccount();
  const [name, setName] = useState("");
  const [folder, setFolder] = useState<string | null>(null);
  const create = async () => {
    const vault = await createVault({
      userId: user.id,
      name: name.trim(),
      ...(folder && { dataPath: folder }),
    });
    closeVaultDialog();
    await switchVault(vault);
  };
  return (
    <VaultFormDialog
      title="New vault"
      description="A vault is a store of its own: its sources, searches and files stay apart from those of others."
      submitLabel="Create vault"
      isReady={validateVaultName(name) === null}
      failure="The vault could not be created."
      onSubmit={create}
    >
      <VaultNameField name={name} onChange={setName} autoFocus />
      <FolderField
        label="Folder for its files"
        hint="To keep imported files elsewhere, such as on another drive, choose an empty folder."
        onChoose={setFolder}
      >
        {folder ? <FolderPath path={folder} /> : "Kestrune’s own folder"}
      </FolderField>
    </VaultFormDialog>
  );
}
