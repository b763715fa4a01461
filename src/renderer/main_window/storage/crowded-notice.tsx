/*
 * Compares the measured copies of one source with two thresholds and, if both are met, offers one
 * of two dialogs. Spare copies come first; files left from undone imports are offered only where
 * the spare ones are too few to be worth it.
 */
import { useState } from "react";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { formatBytes } from "../../../../shared/format-bytes.ts";
import { useStore } from "../bridge/store.ts";
import { Button } from "../primitives/button.tsx";
import { FreeCopiesDialog, FreeUndoneDialog } from "./free-dialogs.tsx";
import { freeingStore } from "./freeing.ts";
import { LEAST_OFFERED_BYTES, sumSpare, sumUndone, useStorageUse } from "./storage-use.ts";

/**
 * Copies of exactly this size are still passed over: 3e9 of archive and 2e9 of snapshots show
 * nothing, one byte more can.
 */
const MOST_UNMENTIONED_BYTES = 5e9;

/** Says that the copies of a source take much space, and leads to freeing it. Nothing as long as they don't. */
export function CrowdedNotice({ datastore: { guid, name } }: { readonly datastore: UiDatastore }) {
  const [source] = useStorageUse(guid).data?.datastores ?? [];
  const isFreeing = useStore(freeingStore) !== null;
  const [isAsked, setAsked] = useState(false);
  // Also hides an open dialog once freeing has begun, since the dialogs are rendered inside this
  // notice.
  if (!source || isFreeing) return null;
  const copyBytes = source.archiveBytes + source.snapshots.totalBytes;
  const { allBytes: spareBytes } = sumSpare([source]);
  // Null means that the spare copies are offered. Otherwise both the amount and the dialog follow
  // the undone imports, if there are any.
  const undone = spareBytes < LEAST_OFFERED_BYTES ? source.undone : null;
  const freedBytes = undone ? sumUndone(source) : spareBytes;
  if (copyBytes <= MOST_UNMENTIONED_BYTES || freedBytes < LEAST_OFFERED_BYTES) return null;
  const close = () => setAsked(false);
  return (
    <div className="mb-8 flex flex-wrap items-center justify-between gap-x-6 gap-y-3 rounded-lg bg-surface-1 p-3.5">
      <div className="min-w-0 flex-[1_1_16rem]">
        <p className="font-medium wrap-anywhere">
          The copies of “{name}” take {formatBytes(copyBytes)}
        </p>
        <p className="mt-0.5 text-text-secondary">Up to {formatBytes(freedBytes)} of them can be cleared.</p>
      </div>
      <Button size="small" onClick={() => setAsked(true)}>
        Free space
      </Button>
      {isAsked && !undone && <FreeCopiesDialog sources={[source]} onClose={close} />}
      {isAsked && undone && <FreeUndoneDialog source={source} undone={undone} onClose={close} />}
    </div>
  );
}
