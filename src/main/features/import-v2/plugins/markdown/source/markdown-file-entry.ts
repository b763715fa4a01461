import type { Stats } from "node:fs";
import { posix } from "node:path";

export interface MarkdownFileEntry {
  readonly absolutePath: string;
  /** From the chosen folder down; of a chosen file the name under which the archive keeps it. */
  readonly relativePath: string;
  readonly filename: string;
  readonly sizeBytes: number;
  readonly checksum?: string | undefined;
  /** By which the note tells its folder. That of a chosen file tells the file. */
  readonly sourceFile?: string;
  /** Where each file was chosen by itself, or is a copy in the archive. */
  readonly title?: string | undefined;
  /** Where others of its name weren't read that its title tells it from. */
  readonly keepsTitle?: boolean | undefined;
  /** ISO texts. Only reports tell them: a copy of the folder may have others. */
  readonly fileTimes?: { readonly fsCreatedAt: string; readonly fsModifiedAt: string };
}

export type SourceMode = "directory" | "single_file" | "multi_file";

const MARKDOWN = /\.(?:md|markdown)$/i;

export const isMarkdownFile = (name: string): boolean => MARKDOWN.test(name);

export const toNoteTitle = (path: string): string => posix.basename(path).replace(MARKDOWN, "");

/** A copy is younger than its text. */
export function fileTimesOf({ birthtimeMs, mtimeMs }: Stats): NonNullable<MarkdownFileEntry["fileTimes"]> {
  const createdMs = birthtimeMs > 0 ? Math.min(birthtimeMs, mtimeMs) : mtimeMs;
  return { fsCreatedAt: new Date(createdMs).toISOString(), fsModifiedAt: new Date(mtimeMs).toISOString() };
}

/** The names that several files bear, each in its own folder. */
export function detectDuplicates(entries: readonly MarkdownFileEntry[]): ReadonlySet<string> {
  const seen = new Set<string>();
  const duplicates = new Set<string>();
  for (const { filename } of entries) {
    if (seen.has(filename)) duplicates.add(filename);
    seen.add(filename);
  }
  return duplicates;
}

/** What a note is called: its file's name, and where others have the same, that of its folder too. */
export function getDeduplicatedTitle(
  { relativePath, filename }: MarkdownFileEntry,
  duplicateFilenames: ReadonlySet<string>,
): string {
  const title = toNoteTitle(filename);
  const folder = relativePath.split("/").at(-2);
  return duplicateFilenames.has(filename) && folder !== undefined ? `${folder}/${title}` : title;
}
