/*
 * Adds a vault that was found but isn't in the list, under a name the person can change. What is
 * remembered about it from an earlier removal supplies the folder of its files, which goes into
 * the request and also decides what the description promises.
 */
import { useState } from "react";
import { validateVaultName } from "../../../../shared/vaults/validate-vault-name.ts";
import { notify } from "../notifications/notify.ts";
import { FormDialog } from "../primitives/form-dialog.tsx";
import { useAccount } from "../queries/account.ts";
import { recallVault } from "./removed-vaults.ts";
import { checkVaultFolder } from "./switch-vault.ts";
import { closeVaultDialog, type FoundVault } from "./vault-dialog-state.ts";
import { VaultNameField } from "./vault-name-field.tsx";
import { claimVault } from "./vault-requests.ts";

export function ClaimVaultDialog({ found }: { found: FoundVault }) {
  const { user } = useAccount();
  // Starts with the name that was found, if there is one. An empty field doesn't pass validation,
  // so the person has to fill it in.
  const [name, setName] = useState(found.name ?? "");
  // Undefined if nothing is remembered; the vault is then claimed without a folder.
  const dataPath = recallVault(found.vaultId)?.dataPath;
  const add = async () => {
    // If this fails, the lines after it don't run and the dialog stays open with what was typed.
    // The folder is checked last, since that needs the vault the claim returns.
    const vault = await claimVault({ vaultId: found.vaultId, name: name.trim(), userId: user.id, dataPath });
    closeVaultDialog();
    notify("success", `Added “${vault.name}”`);
    await checkVaultFolder(vault);
  };
  return (
    <FormDialog
      title="Add this vault"
      description={
        found.hasDataFolder || dataPath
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
