/*
 * Renders the dialog that the vaultDialog store asks for, handing on the vault or the ids stored
 * with it. Opening and closing happen through that store, so one vault dialog at most is shown
 * here.
 */
import { useStore } from "../bridge/store.ts";
import { ClaimVaultDialog } from "./claim-vault-dialog.tsx";
import { CreateVaultDialog } from "./create-vault-dialog.tsx";
import { DeleteVaultDialog } from "./delete-vault-dialog.tsx";
import { RebuildVaultDialog } from "./rebuild-vault-dialog.tsx";
import { RenameVaultDialog } from "./rename-vault-dialog.tsx";
import { vaultDialog } from "./vault-dialog-state.ts";
import { VaultFolderDialog } from "./vault-folder-dialog.tsx";

/** Whatever dialog about vaults is open. */
export default function VaultDialogs() {
  const dialog = useStore(vaultDialog);
  switch (dialog?.kind) {
    case "create":
      return <CreateVaultDialog />;
    case "rename":
      return <RenameVaultDialog vault={dialog.vault} />;
    case "folder":
      return <VaultFolderDialog vault={dialog.vault} opens={dialog.opens} />;
    case "delete":
      return <DeleteVaultDialog vault={dialog.vault} />;
    case "claim":
      return <ClaimVaultDialog found={dialog.found} />;
    case "rebuild":
      // The key makes React mount a new dialog when another vault's rebuild is shown, so no state
      // carries over from the last one.
      return <RebuildVaultDialog key={dialog.vaultId} vaultId={dialog.vaultId} name={dialog.name} />;
    // With null in the store, `dialog?.kind` is undefined and ends here.
    case undefined:
      return null;
  }
}
