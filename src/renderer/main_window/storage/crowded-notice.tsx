import { useState } from "react";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { useStore } from "../bridge/store.ts";
import { formatBytes } from "../formats/numbers.ts";
import { Button } from "../primitives/button.tsx";
import { FreeCopiesDialog } from "./free-dialogs.tsx";
import { freeingStore } from "./freeing.ts";
import { sumSpare, useStorageUse } from "./storage-use.ts";

const MOST_UNMENTIONED_BYTES = 5e9;
/** A large source that can hardly become smaller is nothing to be told of each time. */
const LEAST_FREED_BYTES = 1e9;

/** Says that the copies of a source take much space, and leads to freeing it. Nothing as long as they don't. */
export function CrowdedNotice({ datastore: { guid, name } }: { readonly datastore: UiDatastore }) {
  const [source] = useStorageUse(guid).data?.datastores ?? [];
  const isFreeing = useStore(freeingStore) !== null;
  const [isAsked, setAsked] = useState(false);
  if (!source || isFreeing) return null;
  const copyBytes = source.archiveBytes + source.snapshots.totalBytes;
  const { allBytes: spareBytes } = sumSpare([source]);
  if (copyBytes <= MOST_UNMENTIONED_BYTES || spareBytes < LEAST_FREED_BYTES) return null;
  return (
    <div className="mb-8 flex flex-wrap items-center justify-between gap-x-6 gap-y-3 rounded-lg bg-surface-1 p-3.5">
      <div className="min-w-0 flex-[1_1_16rem]">
        <p className="font-medium wrap-anywhere">
          The copies of “{name}” take {formatBytes(copyBytes)}
        </p>
        <p className="mt-0.5 text-text-secondary">Up to {formatBytes(spareBytes)} of them can be cleared.</p>
      </div>
      <Button size="small" onClick={() => setAsked(true)}>
        Free space
      </Button>
      {isAsked && <FreeCopiesDialog sources={[source]} onClose={() => setAsked(false)} />}
    </div>
  );
}
