/*
 * Wraps ConfirmDialog for deletions that report how many files failed. The caller supplies the
 * words, the size and the deletion itself; this adds the vault, the new measurement and the
 * closing message.
 */
import type { ComponentProps } from "react";
import { formatBytes } from "../../../../shared/format-bytes.ts";
import { notify } from "../notifications/notify.ts";
import { ConfirmDialog } from "../primitives/confirm-dialog.tsx";
import { useVault } from "../queries/vault-context.ts";
import { remeasure } from "./storage-use.ts";

interface DeleteFilesDialogProps
  extends Pick<ComponentProps<typeof ConfirmDialog>, "title" | "consequence" | "failure" | "onClose"> {
  /**
   * Measured by the caller beforehand. The same number labels the button and is reported as freed,
   * so it is told only when nothing failed.
   */
  readonly bytes: number;
  readonly onDelete: (vaultId: string) => Promise<{ readonly failedCount: number }>;
}

/** Asks before files go that the vault doesn't use, and tells what that has freed. */
export function DeleteFilesDialog({ bytes, onDelete, ...words }: DeleteFilesDialogProps) {
  const { id: vaultId } = useVault();
  const deleteThem = async () => {
    const { failedCount } = await onDelete(vaultId);
    // Measured even after a partial failure, because some files may be gone by then.
    await remeasure(vaultId);
    if (failedCount === 0) notify("success", `Freed ${formatBytes(bytes)}`);
    else notify("warning", "Not everything could be deleted. Kestrune’s log says why.");
  };
  return <ConfirmDialog {...words} confirmLabel={`Delete ${formatBytes(bytes)}`} onConfirm={deleteThem} />;
}
