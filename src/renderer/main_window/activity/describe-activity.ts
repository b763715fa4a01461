import {
  Activity,
  ArchiveRestore,
  Download,
  type LucideIcon,
  RefreshCw,
  ScanText,
  Trash2,
  Upload,
} from "lucide-react";
import type { ActivityFeedEvent } from "../../../main/services/vault/dashboard/dashboard-records.ts";
import { countOf, formatCount } from "../formats/numbers.ts";

interface ActivityKind {
  /** As the filter calls it. */
  readonly label: string;
  readonly icon: LucideIcon;
  /** The entries are what an import brought, if that is known. */
  readonly describe: (event: ActivityFeedEvent, entries?: string) => string;
}

const texts = (count: number) => countOf(count, "text");

/** What the vault keeps a record of, by the name of the event. */
export const ACTIVITY_KINDS: Readonly<Record<string, ActivityKind>> = {
  import: {
    label: "Imports",
    icon: Download,
    describe: ({ addedBlocks }, entries = texts(addedBlocks)) => `Imported ${entries}`,
  },
  update: { label: "Updates", icon: RefreshCw, describe: describeUpdate },
  delete: {
    label: "Deletions",
    icon: Trash2,
    describe: ({ deletedBlocks }) => `Deleted ${texts(deletedBlocks)}`,
  },
  reparse: {
    label: "Texts read again",
    icon: ScanText,
    describe: ({ reparsedBlocks }) => `Read ${texts(reparsedBlocks)} again`,
  },
  export: {
    label: "Exports",
    icon: Upload,
    describe: ({ exportedBlocks, filesCreated }) =>
      `Exported ${texts(exportedBlocks)} to ${countOf(filesCreated, "file")}`,
  },
  rehydration: {
    label: "Restored vaults",
    icon: ArchiveRestore,
    describe: () => "Rebuilt the vault from its files",
  },
};

const OTHER: ActivityKind = { label: "Other", icon: Activity, describe: ({ summary }) => summary };

export const activityKindOf = (type: string): ActivityKind => ACTIVITY_KINDS[type] ?? OTHER;

function describeUpdate({ addedBlocks, changedBlocks, deletedBlocks }: ActivityFeedEvent): string {
  const changes = [
    ...(addedBlocks > 0 ? [`${formatCount(addedBlocks)} added`] : []),
    ...(changedBlocks > 0 ? [`${formatCount(changedBlocks)} changed`] : []),
    ...(deletedBlocks > 0 ? [`${formatCount(deletedBlocks)} deleted`] : []),
  ];
  return changes.length === 0 ? "Updated, no texts had changed" : `Updated: ${changes.join(", ")}`;
}
