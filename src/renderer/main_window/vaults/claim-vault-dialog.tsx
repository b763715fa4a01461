import { useState } from "react";
import { validateVaultName } from "../../../../shared/vaults/validate-vault-name.ts";
import { notify } from "../notifications/notify.ts";
import { useAccount } from "../queries/account.ts";
import { closeVaultDialog, type FoundVault, openVaultDialog } from "./vault-dialog-state.ts";
import { VaultFormDialog } from "./vault-form-dialog.tsx";
import { VaultNameField } from "./vault-name-field.tsx";
import { claimVault } from "./vault-requests.ts";

export function ClaimVaultDialog({ found }: { found: FoundVault }) {
  const { user } = useAccount();
  const [name, setName] = useState(found.name ?? "");
  const add = async () => {
    const vault = await claimVault({ vaultId: found.vaultId, name: name.trim(), userId: user.id });
    closeVaultDialog();
    notify("success", `Added “${vault.name}”`);
    if (!found.hasDataFolder) openVaultDialog({ kind: "folder", vault });
  };
  return (
    <VaultFormDialog
      title="Add this vault"
      description={
        found.hasDataFolder
          ? "It comes back with all its records and files."
          : "It comes back with all its records. Its files are elsewhere: you can say where in the next step."
      }
      submitLabel="Add vault"
      values={name}
      isReady={validateVaultName(name) === null}
      failure="The vault could not be added."
      onSubmit={add}
    >
      <VaultNameField name={name} onChange={setName} />
    </VaultFormDialog>
  );
}
