import { textOf } from "../../../../../../shared/projects/document-revision.ts";
import type { DocumentBlock } from "../../../../../../shared/projects/project-documents.ts";
import { bareText, type CodePart, findCode } from "./line-look.ts";
import { createLine, type Line } from "./lines.ts";

/** A paragraph as the vault keeps it. Code, a quote and a table are one each, with all of their lines. */
export type Paragraph = Pick<DocumentBlock, "sourceUid" | "content" | "markdown">;

interface Written {
  readonly line: Line;
  readonly code: CodePart | undefined;
}

/** Empty lines belong to the paragraph before them. */
export function toParagraphs(lines: readonly Line[], stored: readonly Paragraph[]): Paragraph[] {
  const known = new Map(stored.map((paragraph) => [paragraph.sourceUid, paragraph]));
  return groupLines(lines).map((group) => {
    const sourceUid = uidOf(group);
    const markdown = textIn(group);
    const paragraph = known.get(sourceUid);
    // Others write without markdown, and what nobody has changed stays as they wrote it.
    if (paragraph && textOf(paragraph) === markdown) return paragraph;
    return { sourceUid, markdown, content: readBareText(group) };
  });
}

/** Lines of paragraphs that are still the same are the same objects as before. */
export function toLines(paragraphs: readonly Paragraph[], present: readonly Line[] = []): Line[] {
  const groups = new Map(groupLines(present).map((group) => [uidOf(group), group]));
  const lines = paragraphs.flatMap((paragraph) => {
    const text = textOf(paragraph).replace(/\r\n?/g, "\n");
    const group = groups.get(paragraph.sourceUid);
    if (group && textIn(group) === text) return group.map(({ line }) => line);
    const texts = text.split("\n");
    const first = Math.max(
      texts.findIndex((each) => each.trim()),
      0,
    );
    return texts.map((each, index) =>
      index === first ? { key: paragraph.sourceUid, text: each } : createLine(each),
    );
  });
  // Somebody may be about to write in the empty lines at the end.
  const end = present.findLastIndex(({ text }) => text.trim());
  const all = end < 0 ? lines : [...lines, ...present.slice(end + 1)];
  return all.length > 0 ? all : [createLine("")];
}

function groupLines(lines: readonly Line[]): Written[][] {
  const code = findCode(lines);
  const groups: Written[][] = [];
  lines.forEach((line, index) => {
    const written = { line, code: code[index] };
    const group = groups.at(-1);
    if (group && goesOn(group, written)) group.push(written);
    else groups.push([written]);
  });
  // Whoever writes begins new lines at the end all the time.
  const last = groups.at(-1) ?? [];
  while (last.length > 0 && !last.at(-1)!.code && !last.at(-1)!.line.text.trim()) last.pop();
  return last.length > 0 ? groups : groups.slice(0, -1);
}

function goesOn(group: readonly Written[], { line: { text }, code }: Written): boolean {
  const last = group.at(-1)!;
  if (code) return code !== "code-begin" || group.every((each) => !each.line.text.trim());
  if (!text.trim() || group.every(({ line }) => !line.text.trim())) return true;
  const [, sign] = /^\s*([>|])/.exec(text) ?? [];
  return sign !== undefined && !last.code && last.line.text.trimStart().startsWith(sign);
}

const uidOf = (group: readonly Written[]): string =>
  (group.find(({ line }) => line.text.trim()) ?? group[0]!).line.key;

const textIn = (group: readonly Written[]): string => group.map(({ line }) => line.text).join("\n");

function readBareText(group: readonly Written[]): string {
  return group
    .filter(({ code }) => !code || code === "code")
    .map(({ line, code }) => bareText(line.text, code))
    .join("\n")
    .trim();
}
