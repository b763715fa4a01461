import { hasPlace } from "../../../../shared/datasources/has-place.ts";
import { describeLeftOut } from "../../../../shared/imports/describe-left-out.ts";
import type { LeftOut } from "../../../../shared/imports/left-out.ts";
import { listNames } from "../formats/list-names.ts";
import { countOf } from "../formats/numbers.ts";
import { formatDuration } from "../formats/times.ts";
import { recogniseDocumentTrouble } from "../problems/explain-document-trouble.ts";
import { inPlainWords } from "../problems/explain-file-trouble.ts";
import { explainBriefly } from "../problems/explain-problem.ts";
import { describeEntryChanges, describeNoEntries } from "../sources/describe-entry-changes.ts";
import type { ImportRun } from "./import-run.ts";
import { findImporter } from "./importers.ts";

/** What an import was for. */
export function nameDeed({ operation, isRereading }: ImportRun): "import" | "update" | "repair" {
  return isRereading || operation === "reparse" ? "repair" : operation;
}

/** "Added 94 conversations and 3 files in 4 s", "Nothing had changed". */
export function describeOutcome(run: ImportRun): string {
  const { outcome, operation, isContinuation, datasourceName } = run;
  if (operation === "reparse") return "All of it was gone through again";
  if (!outcome) return "Done";
  const { entries, files, durationMs } = outcome;
  if (!entries) return operation === "import" ? "Imported" : "Updated";
  const changes = describeEntryChanges(entries, datasourceName, files);
  if (changes) return durationMs === undefined ? changes : `${changes} in ${formatDuration(durationMs)}`;
  if (operation === "import" && !isContinuation) return "It held nothing to import";
  if (entries.isRepair && nameDeed(run) === "repair") return "Some texts are read better now";
  return describeNoEntries(entries);
}

/** What people have to know about what they have imported for the first time. */
export const findCaveat = (run: ImportRun): string | undefined =>
  nameDeed(run) === "import" ? findImporter(run.datasourceName)?.guide.caveat : undefined;

/** "Of 4 files, only the names are searched". */
export const describeNamesOnly = ({ names }: LeftOut = {}): string | undefined =>
  names
    ? `Of ${countOf(names, "file")}, only the ${names === 1 ? "name is" : "names are"} searched`
    : undefined;

export const UNREPAIRED = "Not repaired, as only the newest copy is read";

function explainKept({ datasourceName }: ImportRun): string {
  const importer = findImporter(datasourceName);
  return importer && (importer.follows || hasPlace(importer))
    ? "Kept, though they are missing there"
    : "Kept, as this export doesn’t hold them";
}

/** "Kept, as this export doesn’t hold them: “Recipes” and “Garden”". */
export function describeKept(run: ImportRun, mostShown?: number): string | undefined {
  const { missingParts } = run.outcome ?? {};
  if (!missingParts) return undefined;
  const what = nameDeed(run) === "repair" ? UNREPAIRED : explainKept(run);
  return `${what}: ${listNames(missingParts.names, mostShown, missingParts.count)}`;
}

/** How an import ended, in one line. */
export function describeEnd(run: ImportRun): string {
  if (run.state === "completed") {
    const { leftOut } = run.outcome ?? {};
    return [describeOutcome(run), describeLeftOut(leftOut), describeNamesOnly(leftOut), describeKept(run)]
      .filter(Boolean)
      .join(". ");
  }
  const { label, reason } = explainMishap(run);
  return `${label}. ${reason}`;
}

/** What a user needs to know of an import that came to nothing. */
export interface Mishap {
  readonly label: "Failed" | "Cancelled" | "Interrupted";
  readonly reason: string;
  /** What of it is in the vault now. */
  readonly remains: string;
  /** The same file can't work another time either. */
  readonly needsOtherFile: boolean;
}

const FILE_PROBLEMS: readonly string[] = [
  "UnusableExportError",
  "DependencyValidationError",
  "IMPORT_SOURCE_STALE",
  "EISDIR",
  "ENOTDIR",
  "MASS_DELETION_BLOCKED",
  "SCHEMA_INCOMPATIBLE_UPDATE_BLOCKED",
];

const TOO_SLOW = "The service took too long to answer. Try again later.";
const TOO_LARGE = "The export needs more memory than this computer has to spare.";

export const MOST_IS_GONE =
  "What was read lacks more than half of what the source holds. It may be damaged, or belong to another account. If it is right, update again by hand and confirm the removal.";

/** For failures whose own words are not meant for users. */
const REASONS: Readonly<Record<string, string>> = {
  IMPORT_SOURCE_STALE: "The export was no longer where it had been.",
  MASS_DELETION_BLOCKED: MOST_IS_GONE,
  MEMORY_EXHAUSTED: TOO_LARGE,
  ERR_WORKER_OUT_OF_MEMORY: TOO_LARGE,
  AUTH_ERROR: "The service doesn’t accept the token. Add a new one.",
  HTTP_ERROR: "The service refused to answer. Try again later.",
  NETWORK_ERROR: "The service could not be reached. Check your internet connection.",
  UNREADABLE_ANSWER: "The service gave an answer that can’t be read. Try again later.",
  TIMEOUT: TOO_SLOW,
  // Its requests end so when the time for the whole import is up. What the user cancels hasn't failed.
  CANCELLED: TOO_SLOW,
};

export function explainMishap(run: ImportRun): Mishap {
  const { state, error } = run;
  const code = error?.code ?? "";
  const needsOtherFile = FILE_PROBLEMS.includes(code);
  const remains = describeRemains(run);
  switch (state) {
    case "cancelled":
      return { label: "Cancelled", reason: "", remains, needsOtherFile };
    case "interrupted":
      return {
        label: "Interrupted",
        reason: "Kestrune was closed before it was done.",
        remains,
        needsOtherFile,
      };
    default: {
      const message = withoutPreamble(error?.message ?? "");
      const reason =
        REASONS[code] ??
        (explainBookmarks(message) || explainDocument(message) || inPlainWords(message) || explainCode(code));
      // What remains is told behind it.
      return { label: "Failed", reason: reason.replace(/[\p{L}\p{N}]$/u, "$&."), remains, needsOtherFile };
    }
  }
}

/** For places that say already that something failed. */
export const withoutPreamble = (message: string): string =>
  message.replace(/^(?:Failed to|Invalid) [^:]+: /, "");

function explainBookmarks(message: string): string | undefined {
  if (!message.startsWith("ChromiumBookmarksPlugin: ")) return undefined;
  return message.includes("encrypted")
    ? "The browser keeps the bookmarks of this profile encrypted, so that nothing else can read them."
    : "There are no bookmarks in this folder that can be read. Choose the folder of another profile.";
}

/** For documents of which none could be imported. The message names the first. */
export function explainDocument(message: string): string | undefined {
  const [told, name] =
    /^(?:PDF import failed|No selected PDFs|No Word documents)[^.]*\. (.+?\.(?:pdf|docx))\b/s.exec(message) ??
    [];
  const trouble = told && recogniseDocumentTrouble(message.slice(told.length));
  return trouble ? `“${name}” ${trouble.one}. ${trouble.remedy}` : undefined;
}

/** For older failures, of which no words are kept that could quote something private. */
function explainCode(code: string): string {
  const reason = code && explainBriefly(new Error(code));
  return reason && reason !== code ? reason : "The reason is no longer known.";
}

/** Failures before anything was written. */
const REFUSALS: readonly string[] = ["NoRoomError", "PreflightPermissionError", "PreflightCrossVolumeError"];

function describeRemains(run: ImportRun): string {
  const { state, operation, stage, datastoreName, keptBlocks, error } = run;
  if (operation === "import") {
    if (state !== "interrupted") return "Nothing of it was kept.";
    return keptBlocks ? "A part of it had arrived." : "";
  }
  const name = datastoreName ? `“${datastoreName}”` : "The source";
  const isRefused = stage === "persistence" && REFUSALS.includes(error?.code ?? "");
  if (state === "interrupted" || stage === "cleanup" || (stage === "persistence" && !isRefused)) {
    return `${name} may have some of the changes already.`;
  }
  return stage ? `${name} is as it was before.` : "";
}
