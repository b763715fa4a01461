import { Download, History, type LucideIcon, RefreshCw, ScanText, Trash2 } from "lucide-react";
import type { TimelineEvent } from "../../../../main/services/datastore/review/review-records.ts";
import { formatCount } from "../../formats/numbers.ts";
import { formatMoment } from "../../formats/times.ts";

interface EventKind {
  /** "Update of 3 March 2024". */
  readonly name: string;
  readonly icon: LucideIcon;
  /** The entries are what an import brought, if that is known. */
  readonly describe: (event: TimelineEvent, entries?: string) => string;
}

export const EVENT_KINDS: Readonly<Record<TimelineEvent["type"], EventKind>> = {
  import: {
    name: "Import",
    icon: Download,
    describe: ({ addedBlocks }, entries = formatCount(addedBlocks)) => `Imported ${entries}`,
  },
  update: { name: "Update", icon: RefreshCw, describe: describeUpdate },
  delete: {
    name: "Deletion",
    icon: Trash2,
    describe: ({ deletedBlocks }) => `Deleted ${formatCount(deletedBlocks)}`,
  },
  reparse: { name: "Repair", icon: ScanText, describe: () => "Repaired" },
  rewind: {
    name: "Going back",
    icon: History,
    describe: ({ rewoundTo }) =>
      rewoundTo?.ctime ? `Went back to ${formatMoment(rewoundTo.ctime)}` : "Went back to an earlier state",
  },
};

/** "3 new, 2 changed, 1 removed". Nothing without changes. */
export function countChanges({ addedBlocks, changedBlocks, deletedBlocks }: TimelineEvent): string {
  return [
    ...(addedBlocks > 0 ? [`${formatCount(addedBlocks)} new`] : []),
    ...(changedBlocks > 0 ? [`${formatCount(changedBlocks)} changed`] : []),
    ...(deletedBlocks > 0 ? [`${formatCount(deletedBlocks)} removed`] : []),
  ].join(", ");
}

function describeUpdate(event: TimelineEvent): string {
  const changes = countChanges(event);
  return changes ? `Updated: ${changes}` : "Updated, nothing had changed";
}
