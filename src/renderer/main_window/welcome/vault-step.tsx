import { validateVaultName } from "../../../../shared/vaults/validate-vault-name.ts";
import { useStore } from "../bridge/store.ts";
import { useAccount } from "../queries/account.ts";
import { useActiveVault } from "../queries/vaults.ts";
import { FolderField } from "../vaults/folder-field.tsx";
import { FolderPath, VaultPlace } from "../vaults/folder-path.tsx";
import { VaultNameField } from "../vaults/vault-name-field.tsx";
import { createVault, renameVault, setVaultFolder } from "../vaults/vault-requests.ts";
import { keepDraft, welcomeDraft } from "./welcome-draft.ts";
import { WelcomeForm, type WelcomeStepProps } from "./welcome-form.tsx";

/** Makes the vault that the first start has created the user's own. */
export function VaultStep({ onNext, onBack }: WelcomeStepProps) {
  const { user } = useAccount();
  const vault = useActiveVault();
  const draft = useStore(welcomeDraft);
  const name = draft.vaultName ?? vault?.name ?? "My Vault";
  const { folder } = draft;
  const save = async () => {
    const newName = name.trim();
    if (!vault) {
      await createVault({ userId: user.id, name: newName, ...(folder && { dataPath: folder }) });
    } else {
      if (folder && folder !== vault.dataPath) {
        await setVaultFolder({ vaultId: vault.id, newPath: folder });
        keepDraft({ folder: undefined });
      }
      if (newName !== vault.name) await renameVault({ vaultId: vault.id, newName });
    }
    onNext();
  };
  return (
    <WelcomeForm
      title="Your vault"
      introduction="All that you import goes into your vault. You can have several, say one for work and one for yourself, and add more at any time."
      isReady={validateVaultName(name) === null}
      failure="Your vault could not be set up."
      onSubmit={save}
      onBack={onBack}
    >
      <VaultNameField name={name} autoFocus onChange={(vaultName) => keepDraft({ vaultName })} />
      <FolderField
        label="Folder for imported files"
        hint="This is fine unless you want the files on another drive. If you choose another folder, take an empty one that no cloud service synchronises."
        onReset={folder ? () => keepDraft({ folder: undefined }) : undefined}
        onChoose={(folder) => keepDraft({ folder })}
      >
        {folder ? (
          <FolderPath path={folder} />
        ) : vault ? (
          <VaultPlace vault={vault} />
        ) : (
          "Kestrune’s own folder"
        )}
      </FolderField>
    </WelcomeForm>
  );
}
