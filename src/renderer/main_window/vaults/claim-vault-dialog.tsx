import { useState } from "react";
import { validateVaultName } from "../../../../shared/vaults/validate-vault-name.ts";
import type { VaultInfo } from "../../../main/filesystem/vaults/vault-service.ts";
import { notify } from "../notifications/notify.ts";
import { FormDialog } from "../primitives/form-dialog.tsx";
import { useAccount } from "../queries/account.ts";
import { recallVault } from "./removed-vaults.ts";
import { closeVaultDialog, type FoundVault, openVaultDialog } from "./vault-dialog-state.ts";
import { VaultNameField } from "./vault-name-field.tsx";
import { claimVault, setVaultFolder } from "./vault-requests.ts";

export function ClaimVaultDialog({ found }: { found: FoundVault }) {
  const { user } = useAccount();
  const [name, setName] = useState(found.name ?? "");
  const add = async () => {
    const vault = await claimVault({ vaultId: found.vaultId, name: name.trim(), userId: user.id });
    const hasFiles = (await returnToFolder(vault)) || found.hasDataFolder;
    closeVaultDialog();
    notify("success", `Added “${vault.name}”`);
    if (!hasFiles) openVaultDialog({ kind: "folder", vault });
  };
  return (
    <FormDialog
      title="Add this vault"
      description={
        found.hasDataFolder || recallVault(found.vaultId)
          ? "It comes back with all its entries and files."
          : "It comes back with all its entries. Its files are elsewhere: you can say where in the next step."
      }
      submitLabel="Add vault"
      values={name}
      isReady={validateVaultName(name) === null}
      failure="The vault could not be added."
      onSubmit={add}
      onClose={closeVaultDialog}
    >
      <VaultNameField name={name} onChange={setName} />
    </FormDialog>
  );
}

/** Whether the vault's files are where they were before it was removed from the list. */
async function returnToFolder({ id, dataPath }: VaultInfo): Promise<boolean> {
  const folder = recallVault(id)?.dataPath;
  if (!folder) return false;
  try {
    if (folder !== dataPath) await setVaultFolder({ vaultId: id, newPath: folder });
    return true;
  } catch {
    return false;
  }
}
