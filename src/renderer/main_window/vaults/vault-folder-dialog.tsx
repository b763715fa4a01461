/*
 * Lets the user choose a folder and records it as the vault's own through setVaultFolder, without
 * moving files. The choice is checked for vault files, which changes the warning and the button's
 * label but doesn't forbid it. Running imports do hold it back: they replace the fields with a
 * notice. With `opens` the dialog serves a vault whose folder was not found, and goes on to
 * switchVault after saving.
 */
import { useState } from "react";
import type { VaultInfo } from "../../../main/filesystem/vaults/vault-service.ts";
import { notify } from "../notifications/notify.ts";
import { FormDialog } from "../primitives/form-dialog.tsx";
import { FolderField } from "./folder-field.tsx";
import { FolderPath } from "./folder-path.tsx";
import { openFolder } from "./folders.ts";
import { RunningImports, useRunningImports } from "./running-imports.tsx";
import { switchVault } from "./switch-vault.ts";
import { useHoldsVaultFiles } from "./use-holds-vault-files.ts";
import { closeVaultDialog } from "./vault-dialog-state.ts";
import { setVaultFolder } from "./vault-requests.ts";
import { useSourceCount } from "./vault-size.ts";

interface VaultFolderDialogProps {
  readonly vault: VaultInfo;
  /** Its folder was not found: the vault is opened once that is known. */
  readonly opens?: boolean;
}

/** Tells Kestrune where a vault's files are now. The user moves them, since they can be many and on other drives. */
export function VaultFolderDialog({ vault, opens }: VaultFolderDialogProps) {
  const [folder, setFolder] = useState<string | null>(null);
  // Counts as 0 until the number is known, so no warning shows before that.
  const { data: sourceCount = 0 } = useSourceCount(vault.id);
  const importCount = useRunningImports(vault.id);
  const { data: isMoved } = useHoldsVaultFiles(folder);
  // Compares with false because isMoved is undefined while no folder is chosen or the check still
  // runs. With 12 sources, undefined gives no warning and false gives one; with 0 sources nothing
  // can be missing, so false gives none either.
  const isWithoutFiles = isMoved === false && sourceCount > 0;
  const save = async () => {
    // The `!` rests on isReady, which is false while folder is null. A refusal throws here and
    // leaves the dialog open with the choice in it.
    const moved = await setVaultFolder({ vaultId: vault.id, newPath: folder! });
    closeVaultDialog();
    // Passes on the vault that came back, as the `vault` prop still has the old path. The dialog
    // is closed by then, and a failed switch is told through switchProblem, not as a failure of
    // this form.
    if (opens) await switchVault(moved);
    else notify("success", `“${vault.name}” now uses its new folder`);
  };
  return (
    <FormDialog
      title={opens ? `Where is “${vault.name}” now?` : `Move the folder of “${vault.name}”`}
      submitLabel={isWithoutFiles ? "Use this folder anyway" : "Use this folder"}
      values={folder}
      isReady={folder !== null && importCount === 0}
      failure="The folder could not be changed."
      onSubmit={save}
      onClose={closeVaultDialog}
    >
      {importCount > 0 ? (
        <RunningImports count={importCount}>
          Move its folder when that has ended, or cancel it under Imports.
        </RunningImports>
      ) : (
        <>
          {!opens && (
            <div>
              <p className="font-medium">First move everything in this folder to its new place</p>
              <button
                type="button"
                onClick={() => openFolder(vault.dataPath)}
                className="mt-1 flex max-w-full rounded text-text-link underline underline-offset-2"
              >
                <FolderPath path={vault.dataPath} />
              </button>
            </div>
          )}
          <FolderField
            label={opens ? "Its folder" : "Then choose the new place"}
            autoFocus
            onChoose={setFolder}
          >
            {folder ? (
              <FolderPath path={folder} />
            ) : (
              <span className="text-text-tertiary">Not chosen yet</span>
            )}
          </FolderField>
          {isWithoutFiles && (
            <p role="status" className="rounded-lg bg-warning p-3 text-warning-foreground">
              The vault’s files are not in this folder. Until they are, its attachments and originals can’t be
              shown.
            </p>
          )}
        </>
      )}
    </FormDialog>
  );
}
