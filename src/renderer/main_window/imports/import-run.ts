import type { PlannedDeletion } from "../../../../shared/imports/deletion-consent.ts";
import type { EntryChanges } from "../../../../shared/imports/entry-changes.ts";
import type { ImporterWarning } from "../../../../shared/imports/evaluation-report.ts";
import type { LeftOutFiles } from "../../../../shared/imports/import-input.ts";
import type { MissingParts } from "../../../../shared/imports/import-statistics.ts";
import type { LeftOut } from "../../../../shared/imports/left-out.ts";
import type { ChosenOptions } from "./import-options.tsx";

export type RunState = "waiting" | "running" | "completed" | "failed" | "cancelled" | "interrupted";

/** What a finished import brought into its source. */
export interface ImportOutcome {
  /** Of some older imports it isn't known. */
  readonly entries?: EntryChanges;
  /** Pictures and other files that came with it. */
  readonly files?: number;
  /** The import's report says why. */
  readonly leftOut?: LeftOut;
  /** The same of an import that changed nothing, and so has no report. */
  readonly warnings?: readonly ImporterWarning[];
  readonly missingParts?: MissingParts;
  readonly durationMs?: number;
}

/** One import, update or new reading of a source, from the moment it is asked for. */
export interface ImportRun {
  readonly importId: string;
  readonly vaultId: string;
  readonly operation: "import" | "update" | "reparse";
  readonly state: RunState;
  readonly datastoreName: string;
  readonly datasourceName: string;
  readonly datastoreGuid?: string;
  /** The datastore's row, once there is one. */
  readonly datastoreId?: number;
  /** The file or folder that it reads. */
  readonly source?: string;
  /** The paths of several files that it reads together. */
  readonly files?: readonly string[];
  /** It asks the service itself for the records. */
  readonly isFetched?: boolean;
  /** What of the service it asks for. */
  readonly dataset?: string;
  /** What was chosen of how to read the source. */
  readonly options?: ChosenOptions;
  /** What stayed out of the archives that it reads. */
  readonly leftOut?: readonly LeftOutFiles[];
  /** What the user wrote about a new source. */
  readonly description?: string;
  readonly startedAt: number;
  /** When the latest that is known of it happened. */
  readonly heardAt: number;
  readonly endedAt?: number;

  readonly stage?: string;
  /** 0 to 100 of the whole import. It never falls. */
  readonly progress?: number;
  readonly message?: string;
  /** Among all that wait, from 1. */
  readonly queuePosition?: number;
  /** Something else is still changing the vault. */
  readonly waitsForVault?: boolean;
  readonly isAsleep?: boolean;
  /** The user wants it to end. */
  readonly isStopping?: boolean;

  readonly outcome?: ImportOutcome;
  readonly error?: {
    readonly message: string;
    readonly code?: string;
    /** What it would have taken out, when it was refused for that. */
    readonly deletion?: PlannedDeletion;
  };
  /** How many blocks an interrupted first import has left in the vault. */
  readonly keptBlocks?: number;
  /** The source that it fills was left incomplete by an earlier first import. */
  readonly isContinuation?: boolean;
  /** The person has said that the source should hold nothing else. It counts for the question that comes of it, too. */
  readonly takesOutMissing?: boolean;
  /** The imports that were asked for just before, to make one source with it. */
  readonly joins?: readonly string[];
  /** It was started by a schedule. */
  readonly isScheduled?: boolean;
  /** The inbox has asked for it. */
  readonly isFromInbox?: boolean;
  /** A person has asked for it in this window. */
  readonly isByHand?: boolean;
  /** And has described it in a form, so that a new source begins open to the assistant. */
  readonly isFromForm?: boolean;
  /** It reads the copy that the vault keeps of an earlier import. */
  readonly isRereading?: boolean;
  /** The user has had it done again. */
  readonly isRepeated?: boolean;
}

/** A new datastore bears the id of its first import. */
export const datastoreGuidOf = ({ datastoreGuid, importId }: ImportRun): string => datastoreGuid ?? importId;

/** The inbox begins it anew, as its turn had not come when it was cut off, or lists its file as one to be tried again. */
export const isLeftToInbox = ({ isFromInbox, state, datastoreId }: ImportRun): boolean =>
  isFromInbox === true && state === "interrupted" && datastoreId === undefined;

export const isActive = ({ state }: Pick<ImportRun, "state">): boolean =>
  state === "waiting" || state === "running";
