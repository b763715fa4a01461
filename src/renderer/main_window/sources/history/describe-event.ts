/*
 * Gives each type of event its name, its icon and a sentence on what it did. Imports, updates and
 * deletions are worded from their entry counts, the other two without them.
 */
import { Download, History, type LucideIcon, RefreshCw, ScanText, Trash2 } from "lucide-react";
import type { TimelineEvent } from "../../../../main/services/datastore/review/review-records.ts";
import { formatMoment } from "../../formats/times.ts";
import { describeDeletion, describeImport, describeUpdate } from "../describe-entry-changes.ts";

interface EventKind {
  /** "Update of 3 March 2024". */
  readonly name: string;
  readonly icon: LucideIcon;
  readonly describe: (event: TimelineEvent, datasourceName: string) => string;
}

/**
 * Keyed by the event's type, so a type added to the records doesn't compile until it is described
 * here.
 */
export const EVENT_KINDS: Readonly<Record<TimelineEvent["type"], EventKind>> = {
  import: {
    name: "Import",
    icon: Download,
    describe: ({ entries }, datasourceName) => describeImport(entries, datasourceName),
  },
  update: {
    name: "Update",
    icon: RefreshCw,
    describe: ({ entries }, datasourceName) => describeUpdate(entries, datasourceName),
  },
  delete: {
    name: "Deletion",
    icon: Trash2,
    describe: ({ entries }, datasourceName) => describeDeletion(entries, datasourceName),
  },
  reparse: { name: "Repair", icon: ScanText, describe: () => "Repaired" },
  rewind: {
    name: "Going back",
    icon: History,
    // Without a known time for the state it went back to, the sentence stays general.
    describe: ({ rewoundTo }) =>
      rewoundTo?.ctime ? `Went back to ${formatMoment(rewoundTo.ctime)}` : "Went back to an earlier state",
  },
};
