/*
 * Turns the problem held in the switchProblem store into a dialog, and renders nothing while that
 * store is empty. The text and buttons follow from the message first and the failure code second.
 * Closing clears the store, while the other ways on lead back into switchVault or over to the
 * vault dialogs.
 */
import type { ReactNode } from "react";
import { useStore } from "../bridge/store.ts";
import { openLogFolder } from "../notifications/open-log-folder.ts";
import { Button } from "../primitives/button.tsx";
import { Dialog } from "../primitives/dialog.tsx";
import { inPlainWords } from "../problems/explain-file-trouble.ts";
import { findUnusableVault } from "../problems/vault-condition.ts";
import { UnusableVaultWaysBack } from "../problems/vault-ways-back.tsx";
import { FolderPath } from "./folder-path.tsx";
import { forgetSwitchProblem, switchProblem, switchVault } from "./switch-vault.ts";
import { openVaultDialog } from "./vault-dialog-state.ts";
import { refetchVaults } from "./vault-requests.ts";

/** Why a vault could not be opened, and the ways on. */
export default function SwitchProblemDialog() {
  const problem = useStore(switchProblem);
  if (!problem) return null;
  const { vault } = problem;
  // The list is fetched anew since the failure may mean that it is out of date, as with
  // "not-found".
  const close = () => {
    forgetSwitchProblem();
    void refetchVaults();
  };
  // Needs no clearing here: switchVault empties the store before it tries, which takes this dialog
  // away, and a second failure fills it again.
  const retry = (
    <Button kind="primary" autoFocus onClick={() => switchVault(vault)}>
      Try again
    </Button>
  );
  const findFolder = (
    <Button
      onClick={() => {
        // Clears this problem before the folder dialog is asked for, so that the two don't stand
        // over each other. With `opens`, that dialog switches to the vault once its folder is
        // saved.
        forgetSwitchProblem();
        openVaultDialog({ kind: "folder", vault, opens: true });
      }}
    >
      Find its folder
    </Button>
  );
  const showLogs = <Button onClick={openLogFolder}>Show the log</Button>;

  // Without actions the focus goes to Close; with them it is left to the retry button, which asks
  // for it itself.
  const show = (title: string, explanation: ReactNode, actions?: ReactNode) => (
    <Dialog
      title={title}
      width="small"
      description={explanation}
      onClose={close}
      actions={
        <>
          <Button autoFocus={!actions} onClick={close}>
            Close
          </Button>
          {actions}
        </>
      }
    />
  );
  // Comes before the failure codes, so a message that tells of an unusable database wins over
  // whichever code came with it.
  if (findUnusableVault(problem.message)) {
    return show(
      `“${vault.name}” can’t be read`,
      <>
        <p className="mb-4">
          The file of its database is damaged or gone. Kestrune has deleted nothing, and what you imported is
          still in the vault’s folder.
        </p>
        <UnusableVaultWaysBack vaultId={vault.id} />
      </>,
    );
  }
  switch (problem.failure) {
    case "unavailable":
      return show(
        `The folder of “${vault.name}” can’t be reached`,
        <>
          <FolderPath path={vault.dataPath} />
          <p className="mt-2">
            If it is on a drive or encrypted, connect or unlock it and try again. If you have moved it, say
            where it is now.
          </p>
        </>,
        <>
          {findFolder}
          {retry}
        </>,
      );
    case "not-found":
      return show(
        `“${vault.name}” is no longer on your list`,
        "It was deleted or removed meanwhile. If its entries are still on this computer, you can add it again under Vaults.",
      );
    case "orphaned":
      return show(
        `“${vault.name}” has no owner`,
        "The profile that it belonged to was removed. Restart Kestrune, which then gives it to you.",
      );
    case "migration-failed":
      return show(
        `“${vault.name}” could not be brought up to date`,
        `Nothing in it was deleted. Restart Kestrune and try again. The database says: ${inPlainWords(problem.message)}`,
        <>
          {showLogs}
          {retry}
        </>,
      );
    // Also stands for a call that threw or an answer without a code. The message is "" when no
    // details came, hence `||`: `??` would show an empty explanation.
    case "unknown":
      return show(`“${vault.name}” could not be opened`, problem.message || "Nobody knows why.", retry);
  }
}
