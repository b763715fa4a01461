import { basename, dirname, posix } from "node:path";
import { toPlainName } from "../to-plain-name.ts";
import { ownNamesOf, type SourceFile } from "./file-matches.ts";

/** A file that the vault has as an entry. */
export interface TitledFile extends SourceFile {
  /** What the entry is called. Nothing if there are several. */
  readonly title?: string;
}

export interface FileToTitle {
  readonly fileName: string;
  /** Where it lies. Of a copy in the archive, where it lay when it was chosen. */
  readonly path: string;
  /** What it calls itself, which tells it from others better than its folder. */
  readonly ownName?: string;
  readonly earlier?: TitledFile | undefined;
}

/** Importers once told notes of the same name apart like this: "plan (3fa2bc)". */
const HASH = / \(([0-9a-f]{6})\)$/;

/**
 * What entries are called: like their files, whatever the copies in the archive are called. Where others of the source have
 * the same name, the folder stands behind it. An earlier entry keeps its title as long as its file is called so.
 */
export function titleFiles(
  files: readonly FileToTitle[],
  earlier: readonly TitledFile[],
  toTitle: (fileName: string) => string,
): string[] {
  const found = new Set(files.map((file) => file.earlier));
  const others = earlier.filter((file) => !found.has(file));
  const all = [
    ...files.map((file) => ({ ...file, title: toTitle(fileNameOf(file)) })),
    ...others.map((file) => ({
      path: file.path,
      ownName: undefined,
      title: toTitle(ownNamesOf(file).at(-1)!),
    })),
  ];
  const namesakes = Map.groupBy(all, ({ title }) => toComparable(title));
  const marks = new Map(Array.from(namesakes, ([title, alike]) => [title, countMarks(alike)]));
  return files.map((file, index) => {
    const { title } = all[index]!;
    const known = file.earlier && findKnownTitle(file.earlier, title, file.fileName);
    if (known !== undefined) return known;
    const counts = marks.get(toComparable(title));
    const mark = counts && listMarks(file).find((each) => counts.get(each) === 1);
    return mark ? `${title} (${mark})` : title;
  });
}

/** Somebody may have chosen the copy in the archive. */
function fileNameOf({ fileName, earlier }: FileToTitle): string {
  return earlier?.path !== undefined && fileName === earlier.name ? basename(earlier.path) : fileName;
}

/** Some systems write an accent as a letter of its own. */
const toComparable = (name: string): string => name.normalize("NFC");

/** It may have a folder before or behind it. */
function findKnownTitle(earlier: TitledFile, title: string, fileName: string): string | undefined {
  const isRenamed = !ownNamesOf(earlier).map(toPlainName).includes(toPlainName(fileName));
  if (earlier.title === undefined || isRenamed || hasHash(earlier)) return undefined;
  const known = toPlainName(earlier.title);
  const own = toPlainName(title);
  const isCalledSo = posix.basename(known) === own || (known.startsWith(`${own} (`) && known.endsWith(")"));
  return isCalledSo ? earlier.title : undefined;
}

/** A folder may be called "202405". */
function hasHash({ title = "", path = "" }: TitledFile): boolean {
  const [, mark] = HASH.exec(title) ?? [];
  return mark !== undefined && !stepsOf(path).includes(mark);
}

type Marked = Partial<Pick<FileToTitle, "path" | "ownName">>;

/** How many of these files each mark fits. Nothing for a single one, which needs none. */
function countMarks(files: readonly Marked[]): ReadonlyMap<string, number> | undefined {
  if (files.length === 1) return undefined;
  const marks = Map.groupBy(files.flatMap(listMarks), (mark) => mark);
  return new Map(Array.from(marks, ([mark, found]) => [mark, found.length]));
}

/** What tells a file from others of its name: "March", or "2024/March" if another one lies in a folder of that name, too. */
function listMarks({ path, ownName }: Marked): string[] {
  const steps = path === undefined ? [] : stepsOf(path);
  const places = steps.map((_, index) => steps.slice(-1 - index).join("/"));
  return [...new Set([ownName ?? "", ...places])].filter((mark) => mark !== "");
}

/** The folders that a file lies in, from the outermost one. */
const stepsOf = (file: string): string[] => toComparable(dirname(file)).split(/[/\\]/);
