/*
 * Asks for consent before the database is written anew, and says how much room that takes
 * meanwhile. Confirming starts shrinkDatabase for the open vault and drops its promise, so the
 * handler resolves at once instead of waiting for the work to end.
 */
import { formatBytes } from "../../../../shared/format-bytes.ts";
import { ConfirmDialog } from "../primitives/confirm-dialog.tsx";
import { useVault } from "../queries/vault-context.ts";
import { shrinkDatabase } from "./freeing.ts";
import type { Shrinking } from "./storage-use.ts";

interface ShrinkDialogProps {
  /**
   * Only neededBytes is read here, the room the rewriting takes on the drive; the space that would
   * be gained stands in the offer that opens this dialog.
   */
  readonly shrinking: Shrinking;
  readonly onClose: () => void;
}

export function ShrinkDialog({ shrinking: { neededBytes }, onClose }: ShrinkDialogProps) {
  const { id: vaultId } = useVault();
  return (
    <ConfirmDialog
      title="Shrink the database?"
      consequence={
        <div className="flex flex-col gap-2.5">
          <p>
            Kestrune writes it anew, without the space that is free in it. Meanwhile this needs{" "}
            {formatBytes(neededBytes)} of room on the drive.
          </p>
          <p>
            You can go on reading and searching, but changes wait until it is done. It begins once no import
            is running, and can’t be stopped then.
          </p>
        </div>
      }
      danger={false}
      confirmLabel="Shrink the database"
      failure="The database could not be shrunk."
      onConfirm={async () => void shrinkDatabase(vaultId)}
      onClose={onClose}
    />
  );
}
