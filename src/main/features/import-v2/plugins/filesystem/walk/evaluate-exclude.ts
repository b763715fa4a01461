import { fileInICloud } from "../../../shared/file-in-icloud.ts";
import { isBlacklisted } from "./is-blacklisted.ts";
import { matchesPattern } from "./matches-pattern.ts";

export type ExcludeReason = "mandatory-blacklist" | "noise" | "dotfile" | "user-rule";

export type ExcludeDecision =
  | { readonly excluded: false }
  | {
      readonly excluded: true;
      readonly reason: ExcludeReason;
      readonly pattern?: string;
      /** The relative path of a file that lies in iCloud only, if the entry stands for one. */
      readonly standsFor?: string;
    };

export interface ExcludeQuestion {
  readonly relativePath: string;
  /** With forward slashes. */
  readonly absolutePath: string;
  readonly basename: string;
  readonly includeHidden: boolean;
  /** Whether all counts that a person or program has written, whatever its name. */
  readonly isComplete?: boolean | undefined;
  readonly userPatterns: readonly string[];
}

/** What systems put into every folder that somebody looks at. */
const SYSTEM_NOISE_PATTERNS: readonly string[] = [
  ".DS_Store",
  "._.DS_Store",
  ".localized",
  "Icon\r",
  "Thumbs.db",
  "ehthumbs.db",
  "desktop.ini",
  ".Spotlight-V100",
  ".Trashes",
  ".fseventsd",
  ".TemporaryItems",
  ".DocumentRevisions-V100",
  "$RECYCLE.BIN",
  "System Volume Information",
  "lost+found",
  "@eaDir",
];

/** What programs and systems keep among people's files, and make anew when it is missing. */
export const BUILTIN_NOISE_PATTERNS: readonly string[] = [
  "node_modules",
  "__pycache__",
  ".git",
  ".svn",
  ".hg",
  ".venv",
  ".gradle",
  ".cache",
  ...SYSTEM_NOISE_PATTERNS,
  "*.tmp",
  "*.crdownload",
  "*.swp",
];

/** Word leaves a file of this kind beside each document that is open. */
const OF_OPEN_DOCUMENT = "~$";

const INCLUDED: ExcludeDecision = { excluded: false };

/** Whether a walk leaves out an entry, with all below it. What one rule leaves out, no later one brings back. */
export function evaluateExclude(question: ExcludeQuestion): ExcludeDecision {
  const { relativePath, absolutePath, basename, includeHidden, isComplete, userPatterns } = question;
  if (isBlacklisted(absolutePath) || isBlacklisted(relativePath)) {
    return { excluded: true, reason: "mandatory-blacklist" };
  }
  const noise = (isComplete ? SYSTEM_NOISE_PATTERNS : BUILTIN_NOISE_PATTERNS).find((pattern) =>
    matchesPattern(pattern, relativePath, basename),
  );
  if (noise !== undefined) return { excluded: true, reason: "noise", pattern: noise };
  if (isComplete) return INCLUDED;
  if (basename.startsWith(OF_OPEN_DOCUMENT)) {
    return { excluded: true, reason: "noise", pattern: `${OF_OPEN_DOCUMENT}*` };
  }
  const nameInICloud = fileInICloud(basename);
  if (nameInICloud !== undefined) return evaluateFileInICloud(question, nameInICloud);
  if (!includeHidden && basename.startsWith(".")) return { excluded: true, reason: "dotfile" };
  // Macs write "ü" as two signs, and keyboards as one.
  const path = relativePath.normalize();
  const name = basename.normalize();
  const rule = userPatterns.find((pattern) => matchesPattern(pattern.normalize(), path, name));
  return rule === undefined ? INCLUDED : { excluded: true, reason: "user-rule", pattern: rule };
}

/** Only what would be taken if it were here is missed. */
function evaluateFileInICloud(question: ExcludeQuestion, basename: string): ExcludeDecision {
  const rename = (path: string) => path.slice(0, path.length - question.basename.length) + basename;
  const relativePath = rename(question.relativePath);
  const absolutePath = rename(question.absolutePath);
  const decision = evaluateExclude({ ...question, basename, relativePath, absolutePath });
  return decision.excluded ? decision : { excluded: true, reason: "dotfile", standsFor: relativePath };
}
