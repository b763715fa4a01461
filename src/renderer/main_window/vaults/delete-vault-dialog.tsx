/*
 * Asks whether a vault is only taken off the list or deleted with what it holds, carries that out
 * and reports what stayed behind. The radio group sets one flag, which goes into the request and
 * also picks the confirm label, the danger look and whether the name must be typed. On confirming,
 * the request comes first. Then the window drops the vault, closes the dialog, reloads the list
 * and clears what it remembers. The notices come last and depend on the leftovers named in the
 * answer.
 */
import { RadioGroup } from "radix-ui";
import { useId, useState } from "react";
import type { VaultInfo } from "../../../main/filesystem/vaults/vault-service.ts";
import type { VaultDeletion } from "../../../main/services/vault/vault-channel-config.ts";
import { countOf } from "../formats/numbers.ts";
import { notify } from "../notifications/notify.ts";
import { ConfirmDialog } from "../primitives/confirm-dialog.tsx";
import { openFolder } from "./folders.ts";
import { forgetLostVaults } from "./forget-vaults.ts";
import { rememberVault } from "./removed-vaults.ts";
import { RunningImports, useRunningImports } from "./running-imports.tsx";
import { closeVaultDialog } from "./vault-dialog-state.ts";
import { deleteVault, hideVault, refetchVaults } from "./vault-requests.ts";
import { useSourceCount } from "./vault-size.ts";

type FilesLeft = NonNullable<VaultDeletion["filesLeft"]>;
type InboxLeft = NonNullable<VaultDeletion["inboxLeft"]>;

export function DeleteVaultDialog({ vault }: { vault: VaultInfo }) {
  const [deleteFiles, setDeleteFiles] = useState(false);
  // While the count is still undefined, deleting everything asks for the typed name. Only a known
  // count of 0 waives it.
  const { data: sourceCount } = useSourceCount(vault.id);
  const importCount = useRunningImports(vault.id);
  // If deleteVault rejects, none of the later steps run, so the vault is neither hidden nor
  // forgotten.
  const remove = async () => {
    const { filesLeft, inboxLeft } = await deleteVault({ vaultId: vault.id, deleteFiles });
    // A vault that was only removed can turn up again among the found ones, where recallVault
    // supplies its name if no data folder tells it.
    if (!deleteFiles) rememberVault(vault);
    hideVault(vault.id);
    // Before another vault is shown: the frame and its dialogs go with the active one.
    closeVaultDialog();
    await refetchVaults();
    // Until then, the window has gone on taking notes.
    await forgetLostVaults();
    if (filesLeft) tellWhatIsLeft(vault.name, filesLeft);
    // The else belongs to this condition. Files and inbox left give two notices, files alone give
    // just the warning, and neither gives the plain success message.
    if (inboxLeft) tellOfInbox(vault.name, inboxLeft);
    else if (!filesLeft)
      notify("success", deleteFiles ? `Deleted “${vault.name}”` : `Removed “${vault.name}” from the list`);
  };
  return (
    <ConfirmDialog
      title={`Delete “${vault.name}”?`}
      consequence="What should become of its entries?"
      danger={deleteFiles}
      confirmLabel={deleteFiles ? "Delete vault" : "Remove from list"}
      typeToConfirm={deleteFiles && sourceCount !== 0 ? vault.name : undefined}
      failure="The vault could not be deleted."
      onConfirm={remove}
      onClose={closeVaultDialog}
    >
      <RadioGroup.Root
        aria-label="What to delete"
        value={deleteFiles ? "everything" : "entry"}
        onValueChange={(value) => setDeleteFiles(value === "everything")}
        className="flex flex-col gap-3"
      >
        <Choice autoFocus value="entry" label="Remove it from the list">
          Its schedules end with that. Its entries and files stay on this computer: you can add it again under
          Vaults.
        </Choice>
        <Choice value="everything" label="Delete everything in it">
          Its entries, searches, conversations and imported files are deleted for good. Your own files in its
          folder stay, and so do the exports from which you imported.
        </Choice>
      </RadioGroup.Root>
      <RunningImports count={importCount}>Both choices cancel that first.</RunningImports>
    </ConfirmDialog>
  );
}

/**
 * Both notices that name a path stay for 20 seconds.
 */
const LEFT_FILES_NOTICE_MS = 20_000;

function tellWhatIsLeft(name: string, { dataPath, reason }: FilesLeft): void {
  // Only “unreachable” promises a later deletion. Any other reason falls through to the second
  // text.
  const message =
    reason === "unreachable"
      ? `Deleted “${name}”, but for its files in ${dataPath}, which can’t be reached. Kestrune deletes them at the first start that finds them.`
      : `Deleted “${name}”, but for imported files in ${dataPath}. Kestrune can’t tell whether they were the vault’s.`;
  notify("warning", message, { duration: LEFT_FILES_NOTICE_MS });
}

function tellOfInbox(name: string, { folder, fileCount }: InboxLeft): void {
  // The verb follows the number: 1 gives “1 file is”, 3 gives “3 files are”.
  const files = `${countOf(fileCount, "file")} ${fileCount === 1 ? "is" : "are"}`;
  const message = `Deleted “${name}”. ${files} still in its inbox: ${folder}`;
  // openFolder catches its own failure and shows the path in a notice, so nothing has to be
  // handled here.
  const action = { label: "Show folder", run: () => openFolder(folder) };
  notify("success", message, { duration: LEFT_FILES_NOTICE_MS, action });
}

interface ChoiceProps {
  readonly value: string;
  readonly label: string;
  readonly autoFocus?: boolean;
  /**
   * JSX text broken over several lines still arrives as one string, so the callers may wrap it.
   */
  readonly children: string;
}

function Choice({ value, label, autoFocus, children }: ChoiceProps) {
  // Ties the label and the hint to this one radio button, so that two choices in a dialog don't
  // share ids.
  const id = useId();
  return (
    <div className="flex gap-2.5">
      <RadioGroup.Item
        id={id}
        value={value}
        autoFocus={autoFocus}
        aria-describedby={`${id}-hint`}
        className="mt-0.5 flex size-4 shrink-0 items-center justify-center rounded-full border border-border-strong data-[state=checked]:border-accent-primary data-[state=checked]:bg-accent-primary"
      >
        <RadioGroup.Indicator className="size-1.5 rounded-full bg-surface-0" />
      </RadioGroup.Item>
      <div>
        <label htmlFor={id} className="font-medium">
          {label}
        </label>
        <p id={`${id}-hint`} className="text-text-secondary">
          {children}
        </p>
      </div>
    </div>
  );
}
