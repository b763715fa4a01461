/*
 * Two questions that come before space is freed: one for spare copies of earlier states and
 * imports, one for files of imports that were taken back. Both gather consent in checkboxes and
 * hand it to freeing.ts. They start that work without waiting for it, so its progress and its
 * outcome are told through freeingStore and notifications, not by the dialog.
 */
import { useState } from "react";
import { formatBytes } from "../../../../shared/format-bytes.ts";
import { CheckboxField } from "../primitives/checkbox.tsx";
import { ConfirmDialog } from "../primitives/confirm-dialog.tsx";
import { useVault } from "../queries/vault-context.ts";
import { freeCopies, freeUndone } from "./freeing.ts";
import { type MeasuredSource, sumSpare } from "./storage-use.ts";

interface FreeCopiesDialogProps {
  readonly sources: readonly MeasuredSource[];
  readonly onClose: () => void;
}

/** Says what is lost, and asks where a person could miss it. */
export function FreeCopiesDialog({ sources, onClose }: FreeCopiesDialogProps) {
  const { id: vaultId } = useVault();
  const { spareBytes, gatedBytes, copyBytes } = sumSpare(sources);
  // False when only older import files are spare. The paragraphs about states and their proof are
  // then left out, as no state would be cleared.
  const hasStates = spareBytes + gatedBytes > 0;
  // Begins unticked, so copies without original files to fall back on go only by a person's own
  // choice.
  const [hasOptedIn, setOptedIn] = useState(false);
  // Begins ticked where there is something to clear. The value is taken at the first render only;
  // a later measurement doesn't change the tick.
  const [withOlderCopies, setWithOlderCopies] = useState(copyBytes > 0);
  // With 300 spare, 200 gated and 100 of older copies it begins at 300 + 0 + 100 = 400, and
  // ticking the gated ones makes it 600. At 0 the dialog isn't ready to be confirmed.
  const bytes = spareBytes + (hasOptedIn ? gatedBytes : 0) + (withOlderCopies ? copyBytes : 0);
  // The sources named beside the checkbox. The test for bytes is the one freeCopies uses to pick
  // sources, so change both together, or the names won't match what is cleared.
  const gated = sources.filter(
    ({ snapshots }) => snapshots.needsOptIn && snapshots.readyBytes + snapshots.unverifiedBytes > 0,
  );
  // freeCopies chooses by these two answers and not by the number shown, which is why the button
  // says "up to".
  const consent = { manifestOnlyOptIn: hasOptedIn, withOlderCopies };
  return (
    <ConfirmDialog
      title="Clear the copies of earlier states?"
      consequence={
        <div className="flex flex-col gap-2.5">
          {hasStates && (
            <p>
              Each import leaves a full copy of a source’s entries. The earlier copies can go: Kestrune puts
              those states together from what has changed since. Copies of states to which you went back stay.
            </p>
          )}
          <p>
            Your entries stay as they are, and you can still go back to every state.{" "}
            {hasStates &&
              "Kestrune proves that for each copy before it clears it, which may take a while. You can go on working."}
          </p>
        </div>
      }
      danger={false}
      confirmLabel={bytes > 0 ? `Free up to ${formatBytes(bytes)}` : "Free space"}
      isReady={bytes > 0}
      failure="The space could not be freed."
      onConfirm={async () => void freeCopies(vaultId, sources, consent)}
      onClose={onClose}
    >
      {copyBytes > 0 && (
        <CheckboxField
          label={`${spareBytes > 0 ? "Also the" : "The"} older copies of what you imported: ${formatBytes(copyBytes)}`}
          hint="You can still go back to those states, but not repair them: Kestrune can’t read them anew without these copies. The newest one stays, and so does each that alone holds something of your vault."
          checked={withOlderCopies}
          onChange={setWithOlderCopies}
        />
      )}
      {gatedBytes > 0 && (
        <CheckboxField
          label={`${spareBytes > 0 ? "Also those of" : "Clear those of"} ${gated.map(({ name }) => `“${name}”`).join(", ")}: ${formatBytes(gatedBytes)}`}
          hint="Kestrune has no copy of the original files of these. Should a part of their history ever be damaged, a full copy would be the only other way to their earlier states."
          checked={hasOptedIn}
          onChange={setOptedIn}
        />
      )}
    </ConfirmDialog>
  );
}

interface FreeUndoneDialogProps {
  readonly source: MeasuredSource;
  /**
   * Never null here: the caller has to check first that the source has something undone, as
   * CrowdedNotice does.
   */
  readonly undone: NonNullable<MeasuredSource["undone"]>;
  readonly onClose: () => void;
}

/**
 * Deletes for good, unlike the clearing of copies above, which is marked as not dangerous. The
 * label adds up the snapshots and the archive files of the undone imports.
 */
export function FreeUndoneDialog({ source, undone, onClose }: FreeUndoneDialogProps) {
  const { id: vaultId } = useVault();
  // Where no consent is needed this begins as true and the dialog is ready at once. Otherwise it
  // begins as false, and the checkbox has to be ticked first.
  const [hasOptedIn, setOptedIn] = useState(!undone.needsOptIn);
  return (
    <ConfirmDialog
      title={`Delete files that “${source.name}” no longer uses?`}
      consequence={
        <div className="flex flex-col gap-2.5">
          <p>They came with imports that were taken back when the source returned to an earlier state.</p>
          <p>
            You can still go back to what these imports brought, but Kestrune can’t repair it from their
            files. This can’t be undone.
          </p>
        </div>
      }
      confirmLabel={`Delete ${formatBytes(undone.snapshotBytes + undone.archiveBytes)}`}
      isReady={hasOptedIn}
      failure="The space could not be freed."
      onConfirm={async () => void freeUndone(vaultId, source, undone)}
      onClose={onClose}
    >
      {undone.needsOptIn && (
        <CheckboxField
          label="Delete them although the originals may be gone"
          hint="Kestrune keeps no other copy of this source’s files."
          checked={hasOptedIn}
          onChange={setOptedIn}
        />
      )}
    </ConfirmDialog>
  );
}
