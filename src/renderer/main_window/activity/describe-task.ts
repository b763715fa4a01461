import {
  Bot,
  CalendarClock,
  Download,
  FolderOutput,
  Inbox,
  type LucideIcon,
  RefreshCw,
  ScanText,
  Settings2,
  Trash2,
} from "lucide-react";
import type { UiOperation } from "../../../../shared/data-grid/ui-operation.ts";

interface TaskKind {
  readonly name: string;
  readonly icon: LucideIcon;
}

const KINDS: readonly (readonly [type: RegExp, kind: TaskKind])[] = [
  [/^import$/, { name: "Import", icon: Download }],
  [/^update$/, { name: "Update", icon: RefreshCw }],
  [/^reparse$/, { name: "Repair", icon: ScanText }],
  [/^export$/, { name: "Export", icon: FolderOutput }],
  [/^datastore\.delete$/, { name: "Deletion", icon: Trash2 }],
  [/^datastore\.(tail-)?prune$/, { name: "Clean-up", icon: Trash2 }],
  [/^inbox\./, { name: "Inbox", icon: Inbox }],
  [/^schedule/, { name: "Schedule", icon: CalendarClock }],
  [/^agent\./, { name: "Assistant", icon: Bot }],
];

const OTHER: TaskKind = { name: "Background work", icon: Settings2 };

/** Says no more than the task's kind and state. */
const PLAIN_END = /^(deletion )?(started|failed|cancelled|completed)$/;

/** What stands in a stored summary for a text that may quote the user's content. */
const WITHHELD = /^\[redacted:/;

/** A scheduled task that is told by its id. */
const SCHEDULED = /^(\S+) (?:started|completed|failed|cancelled)$/;

/** Calls all that was read notes, also conversations and mail. The history counts them by their names. */
const COUNTED = /^[\d,]+ (?:notes? → [\d,]+ )?blocks?$/;
/** "2 snapshots + 1 archive reclaimed", where the space that this freed comes next. */
const RECLAIMED = / reclaimed$/;

export interface TaskDescription extends TaskKind {
  /** What the summary tells beyond the task's kind and the source's name. */
  readonly details: string;
  /** Why an agent has failed, and what to do, in whole sentences. */
  readonly reason?: string;
}

/** The names are those of the scheduled tasks and of the agents. What is no longer there has none. */
export function describeTask(
  { operationType, status, summary, datastoreName }: UiOperation,
  names: ReadonlyMap<string, string> = new Map(),
): TaskDescription {
  const kind = KINDS.find(([type]) => type.test(operationType))?.[1] ?? OTHER;
  const tellsMore = (part: string) =>
    !(datastoreName && part.startsWith(datastoreName)) &&
    !part.startsWith(operationType) &&
    !PLAIN_END.test(part) &&
    !COUNTED.test(part) &&
    !RECLAIMED.test(part) &&
    !WITHHELD.test(part);
  const toName = (part: string, index: number) => {
    const id = operationType === "schedule" ? SCHEDULED.exec(part)?.[1] : undefined;
    const isAgent = operationType.startsWith("agent.") && index === 0;
    return id === undefined && !isAgent ? part : (names.get(id ?? part) ?? "");
  };
  const parts = (summary ?? "").split(" — ").map(toName);
  if (operationType.startsWith("agent.") && status === "failed") {
    const [agent = "", ...reason] = parts;
    return { ...kind, details: agent, reason: reason.filter(tellsMore).join(" — ") };
  }
  return { ...kind, details: parts.filter(tellsMore).filter(Boolean).join(", ") };
}
