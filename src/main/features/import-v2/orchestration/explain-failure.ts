import { basename } from "node:path";
import { PlannedDeletionSchema } from "../../../../../shared/imports/deletion-consent.ts";
import type { ImportFailed } from "../../../../../shared/imports/import-events.ts";
import type { ImportSource } from "../../../../../shared/imports/import-input.ts";
import { sourcePathsOf } from "./import-source.ts";
import type { WorkerExecutionError } from "./worker-execution-error.ts";

/** For failures whose own words tell the user nothing. The log has these. */
const EXPLANATIONS = new Map([
  ["EISDIR", "There is a folder where the import expects a file."],
  ["ENOTDIR", "There is a file where the import expects a folder."],
  ["ENOSPC", "The disk is full."],
  ["EDQUOT", "The disk is full."],
  ["SQLITE_FULL", "The disk is full."],
]);

/** What the history keeps of failures whose own words name folders of the user. */
const WITHOUT_FOLDERS = new Map([
  ["NoRoomError", "There was not enough room on the drive."],
  ["PreflightPermissionError", "Kestrune could not write to the folder of the vault."],
]);

/** The name of an `UnusableExportError`, whose words are meant for people. */
const UNUSABLE_EXPORT = "UnusableExportError";

export function explainFailure(
  { code, message, details, lastStage }: WorkerExecutionError,
  source: ImportSource,
): ImportFailed["error"] {
  // The stage after the transformation needs nothing but blocks.
  const isEmpty = code === "DependencyValidationError" && lastStage === "transformation";
  const ownWords = isEmpty ? explainEmptiness(source) : EXPLANATIONS.get(code ?? "");
  const words =
    ownWords ?? WITHOUT_FOLDERS.get(code ?? "") ?? (code === UNUSABLE_EXPORT ? message : undefined);
  const deletion = PlannedDeletionSchema.safeParse(details).data;
  return {
    message: ownWords ?? message,
    ...(code && { code }),
    ...(words && { explanation: withoutNames(words) }),
    ...(deletion && { deletion }),
  };
}

/** They are the same for everybody, and tell people what to look for. */
const COMMON_NAMES: ReadonlySet<string> = new Set([
  "Encrypt local backup",
  "Manifest.db",
  "chat.db",
  "Messages",
  "NoteStore.sqlite",
  "group.com.apple.notes",
  "result.json",
]);

/** What an explanation says of the source in particular stands in quotation marks. */
function withoutNames(words: string): string {
  return words.replace(/([.:] |)["“]([^"”]*)["”]/g, (quoted, start: string, name: string, place: number) => {
    if (COMMON_NAMES.has(name)) return quoted;
    return place === 0 || start ? `${start}The file` : "the file";
  });
}

function explainEmptiness(source: ImportSource): string {
  const [path] = sourcePathsOf(source);
  if (path === undefined) return "The source holds nothing to import.";
  const advice = "Please check that you have chosen the right one, or have it exported again.";
  return `"${basename(path)}" holds nothing to import. ${advice}`;
}
