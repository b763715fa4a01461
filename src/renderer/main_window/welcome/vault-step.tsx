/*
 * Lets the user name the vault and choose its folder, then creates it or changes the one that
 * exists. Input goes through the shared draft, so it outlives the step; the form calls save and
 * shows what fails.
 */
import { validateVaultName } from "../../../../shared/vaults/validate-vault-name.ts";
import { useStore } from "../bridge/store.ts";
import { useAccount } from "../queries/account.ts";
import { useActiveVault } from "../queries/vaults.ts";
import { VaultFields } from "../vaults/vault-fields.tsx";
import { createVault, renameVault, setVaultFolder } from "../vaults/vault-requests.ts";
import { keepDraft, welcomeDraft } from "./welcome-draft.ts";
import { WelcomeForm, type WelcomeStepProps } from "./welcome-form.tsx";

/** Makes the vault that the first start has created the user's own. */
export function VaultStep({ onNext, onBack }: WelcomeStepProps) {
  const { user } = useAccount();
  const vault = useActiveVault();
  const draft = useStore(welcomeDraft);
  // An emptied field is an empty string, which ?? keeps. With || the old name would spring back
  // while the user is still typing.
  const name = draft.name ?? vault?.name ?? "My Vault";
  const { folder } = draft;
  const save = async () => {
    if (!vault) {
      await createVault(user.id, { name, folder });
    } else {
      // Values that are unchanged send no request. The folder goes first, so if moving it fails,
      // the name is not touched either.
      if (folder && folder !== vault.dataPath) await setVaultFolder({ vaultId: vault.id, newPath: folder });
      if (name.trim() !== vault.name) await renameVault({ vaultId: vault.id, newName: name.trim() });
    }
    // The folder has been applied by now, so the draft lets go of it; the name may stay. After a
    // failure this line isn't reached and both are kept.
    keepDraft({ folder: undefined });
    onNext();
  };
  return (
    <WelcomeForm
      title="Your vault"
      introduction="All that you import goes into your vault. You can add more at any time, say one for work and one for yourself."
      isReady={validateVaultName(name) === null}
      failure="Your vault could not be set up."
      onSubmit={save}
      onBack={onBack}
    >
      <VaultFields name={name} folder={folder} vault={vault} onChange={keepDraft} />
    </WelcomeForm>
  );
}
