import {
  Activity,
  ArchiveRestore,
  Download,
  History,
  type LucideIcon,
  RefreshCw,
  ScanText,
  Trash2,
  Upload,
} from "lucide-react";
import { DELETED_PROJECT_DATASOURCE } from "../../../../shared/projects/deleted-project.ts";
import { nameSource } from "../../../../shared/reading/name-source.ts";
import type { Rewind } from "../../../main/services/datastore/review/review-records.ts";
import type { ActivityFeedEvent } from "../../../main/services/vault/dashboard/dashboard-records.ts";
import { countOf } from "../formats/numbers.ts";
import { formatMoment } from "../formats/times.ts";
import { placeOfAbout } from "../reading/place-of-block.ts";
import { describeDeletion, describeImport, describeUpdate } from "../sources/describe-entry-changes.ts";
import type { Happening } from "./timeline.tsx";

interface ActivityKind {
  /** As the filter calls it. */
  readonly label: string;
  readonly icon: LucideIcon;
  readonly describe: (event: ActivityFeedEvent) => string;
}

/** What the vault keeps a record of, by the name of the event. */
export const ACTIVITY_KINDS: Readonly<Record<string, ActivityKind>> = {
  import: {
    label: "Imports",
    icon: Download,
    describe: ({ entries, datasourceName }) => describeImport(entries, datasourceName ?? ""),
  },
  update: {
    label: "Updates",
    icon: RefreshCw,
    describe: ({ entries, datasourceName }) => describeUpdate(entries, datasourceName ?? ""),
  },
  delete: {
    label: "Deletions",
    icon: Trash2,
    describe: ({ entries, datasourceName }) => describeDeletion(entries, datasourceName ?? ""),
  },
  reparse: { label: "Repairs", icon: ScanText, describe: () => "Repaired" },
  export: {
    label: "Exports",
    icon: Upload,
    describe: ({ filesCreated }) => `Exported to ${countOf(filesCreated, "file")}`,
  },
  rehydration: {
    label: "Restored vaults",
    icon: ArchiveRestore,
    describe: () => "Rebuilt the vault from its files",
  },
};

/** A source went back to how it was at that time, if that is known. */
export function describeRewind({
  eventId,
  ctime,
  datastoreId,
  datastoreName,
  targetTime,
}: Rewind): Happening {
  return {
    key: `rewind ${eventId}`,
    time: ctime,
    icon: History,
    subject: datastoreName ? nameSource(datastoreName) : "A source",
    text: targetTime ? `Went back to ${formatMoment(targetTime)}` : "Went back to an earlier state",
    ...(datastoreId !== null && { href: placeOfAbout(datastoreId) }),
  };
}

const OTHER: ActivityKind = { label: "Other", icon: Activity, describe: ({ summary }) => summary };

export const activityKindOf = (type: string): ActivityKind => ACTIVITY_KINDS[type] ?? OTHER;

/** What it happened to. */
export function nameSubject({ datastoreName, datasourceName }: ActivityFeedEvent): string {
  if (datastoreName) return nameSource(datastoreName);
  return datasourceName === DELETED_PROJECT_DATASOURCE ? "A project" : "This vault";
}
