import { textOf } from "../../../../../../shared/projects/document-revision.ts";
import type { DocumentBlock } from "../../../../../../shared/projects/project-documents.ts";
import { bareText, type CodePart, findCode } from "./line-look.ts";
import { createLine, type Line, markAs, type Writing } from "./lines.ts";

/** A paragraph as the vault keeps it. Code, a quote and a table are one each, with all of their lines. */
export interface Paragraph extends Pick<DocumentBlock, "sourceUid" | "content" | "markdown"> {
  /** Whether the project's assistant is to follow it. */
  readonly isInstruction?: true;
}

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
    const { isInstruction } = leadOf(group);
    if (paragraph && textOf(paragraph) === markdown && paragraph.isInstruction === isInstruction) {
      return paragraph;
    }
    const written = { sourceUid, markdown, content: readBareText(group) };
    return isInstruction ? { ...written, isInstruction } : written;
  });
}

/** Lines of paragraphs that are still the same are the same objects as before. */
export function toLines(paragraphs: readonly Paragraph[], present: readonly Line[] = []): Line[] {
  const grouped = groupLines(present);
  const groups = new Map(grouped.map((group) => [uidOf(group), group]));
  const lines = paragraphs.flatMap((paragraph) => {
    const text = textOf(paragraph).replace(/\r\n?/g, "\n");
    const group = groups.get(paragraph.sourceUid);
    const { isInstruction } = paragraph;
    if (group && textIn(group) === text) {
      return group.map(({ line }) => (line === leadOf(group) ? markAs(line, isInstruction) : line));
    }
    const texts = text.split("\n");
    const first = Math.max(
      texts.findIndex((each) => each.trim()),
      0,
    );
    return texts.map((each, index) =>
      index === first
        ? markAs<Line>({ key: paragraph.sourceUid, text: each }, isInstruction)
        : createLine(each),
    );
  });
  // Somebody may be about to write in the empty lines at the end, of which paragraphs may have some already.
  const last = grouped.at(-1)?.at(-1)?.line;
  const added = last ? present.slice(present.indexOf(last) + 1 + countEmptyAtEnd(lines)) : [];
  const all = [...lines, ...added];
  return all.length > 0 ? all : [createLine("")];
}

const countEmptyAtEnd = (lines: readonly Line[]): number =>
  lines.length - 1 - lines.findLastIndex(({ text }) => text.trim());

/** Whether the paragraph in which somebody writes is an instruction. Undefined where nothing is written. */
export function isInstructionAt({ lines, selection }: Writing): boolean | undefined {
  const lead = leadAt(lines, selection.focus.line);
  return lead && lead.isInstruction === true;
}

/** Has the assistant follow the paragraph in which somebody writes, or no longer. */
export function toggleInstruction({ lines, selection }: Writing): Writing | undefined {
  const lead = leadAt(lines, selection.focus.line);
  if (!lead) return undefined;
  const marked = markAs(lead, lead.isInstruction ? undefined : true);
  return { lines: lines.with(lines.indexOf(lead), marked), selection };
}

function leadAt(lines: readonly Line[], index: number): Line | undefined {
  const group = groupLines(lines).find((each) => each.some(({ line }) => line === lines[index]));
  return group?.some(({ line }) => line.text.trim()) ? leadOf(group) : undefined;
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

/** The line that stands for its paragraph. */
const leadOf = (group: readonly Written[]): Line =>
  (group.find(({ line }) => line.text.trim()) ?? group[0]!).line;

const uidOf = (group: readonly Written[]): string => leadOf(group).key;

const textIn = (group: readonly Written[]): string => group.map(({ line }) => line.text).join("\n");

function readBareText(group: readonly Written[]): string {
  return group
    .filter(({ code }) => !code || code === "code")
    .map(({ line, code }) => bareText(line.text, code))
    .join("\n")
    .trim();
}
