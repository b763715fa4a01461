/*
 * Collects the choices for a new vault, creates it for the current user and then switches to it.
 * The button is held back until the name is valid; the other fields don't count towards that.
 */
import { useState } from "react";
import { validateVaultName } from "../../../../shared/vaults/validate-vault-name.ts";
import { FormDialog } from "../primitives/form-dialog.tsx";
import { useAccount } from "../queries/account.ts";
import { goTo } from "../routing/route.ts";
import { switchVault } from "./switch-vault.ts";
import { closeVaultDialog } from "./vault-dialog-state.ts";
import { type VaultChoice, VaultFields } from "./vault-fields.tsx";
import { createVault } from "./vault-requests.ts";

export function CreateVaultDialog() {
  const { user } = useAccount();
  // Holds all fields in one object. Each change brings only what differs and is merged in, so the
  // others keep their values.
  const [choice, setChoice] = useState<VaultChoice>({ name: "" });
  const create = async () => {
    // The dialog closes only after the vault exists, so a failure here leaves it open with the
    // choices intact.
    const vault = await createVault(user.id, choice);
    closeVaultDialog();
    // The start page is opened only if the switch went through. Otherwise the person stays where
    // they are, and the new vault exists all the same.
    if (await switchVault(vault)) goTo("/");
  };
  return (
    <FormDialog
      title="New vault"
      description="A vault is a store of its own: its sources, searches and files stay apart from those of others."
      submitLabel="Create vault"
      values={choice}
      isReady={validateVaultName(choice.name) === null}
      failure="The vault could not be created."
      onSubmit={create}
      onClose={closeVaultDialog}
    >
      <VaultFields {...choice} onChange={(change) => setChoice({ ...choice, ...change })} />
    </FormDialog>
  );
}
