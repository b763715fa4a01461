import { type PlainRecord, textOf } from "../../values.ts";
import { type AnnotatedText, attributesOf, BLOCK_MARKER } from "../annotated-text.ts";
import { type Range, readRange } from "./range.ts";

/** Signs around a part of the text, or what stands in its place. */
interface Signs extends Range {
  readonly open?: string;
  readonly close?: string;
  readonly instead?: string;
}

interface Edit {
  readonly at: number;
  /** Signs that end somewhere stand before those that begin there, and outer ones are further out. */
  readonly order: readonly [isBeginning: number, reach: number];
  readonly text: string;
  /** Up to there, the text is left out. */
  readonly until?: number;
}

/** A marker of the source itself, which stood for an attachment. */
const ESCAPED_MARKER = "\\uFFFC";
export const CROSSED_OUT = { open: "~~", close: "~~" };

/**
 * The text between the markers, with signs where something is crossed out, raised or a link. In a line, links have their
 * names alone, and the signs of footnotes are left out.
 */
export function writeMarks({ text, marks }: AnnotatedText, isLine: boolean): string[] {
  const read = marks.map((mark): PlacedMark => ({ ...mark, ...readRange(mark.range) }));
  const crossedOut = read.filter(({ type }) => type === "delete");
  const signs = [
    ...crossedOut.map(({ start, end }) => ({ start, end, ...CROSSED_OUT })),
    ...writeRaised(text, read, isLine),
    ...(isLine ? [] : writeLinks(text, read)),
  ];
  const edits = signs.flatMap((each) => cutAtMarkers(text, each)).flatMap(toEdits);
  edits.sort(
    (one, other) => one.at - other.at || one.order[0] - other.order[0] || one.order[1] - other.order[1],
  );
  let written = "";
  let from = 0;
  for (const { at, text: sign, until = at } of edits) {
    if (at < from) continue;
    written += text.slice(from, at) + sign;
    from = until;
  }
  return (written + text.slice(from)).replaceAll(ESCAPED_MARKER, "").split(BLOCK_MARKER);
}

type PlacedMark = PlainRecord & Range;

function writeRaised(text: string, marks: readonly PlacedMark[], isLine: boolean): Signs[] {
  const raised = marks.filter(({ type }) => type === "superscript");
  return raised.map((mark) => {
    const { start, end } = mark;
    if (attributesOf(mark).footnote) {
      return isLine ? { start, end, instead: "" } : { start, end, open: "[^", close: "]" };
    }
    return { start, end, ...signsOfRaised(text.slice(start, end)) };
  });
}

export const signsOfRaised = (text: string): { readonly open: string; readonly close: string } =>
  /\s/.test(text.trim()) ? { open: "^(", close: ")" } : { open: "^", close: "" };

function writeLinks(text: string, marks: readonly PlacedMark[]): Signs[] {
  return marks.flatMap((mark) => {
    const { type, start, end } = mark;
    const url = textOf(attributesOf(mark).url);
    // Only a program that has the other note can follow the rest.
    if (type !== "link" || !/^(?:https?|mailto|tel|ftp):/i.test(url)) return [];
    const name = text.slice(start, end);
    if (name.trim() === "") return [];
    const shown = toPlainAddress(name);
    const address = toPlainAddress(url);
    if (shown === address) return [];
    const isCut = shown.endsWith("…") && address.startsWith(shown.slice(0, -1));
    return isCut ? { start, end, instead: url } : { start, end, open: "[", close: `](${url})` };
  });
}

/** Pages show addresses without what all of them have. */
const toPlainAddress = (address: string): string =>
  address
    .trim()
    .replace(/^(?:mailto:|tel:|https?:\/\/)(?:www\.)?|^www\./i, "")
    .replace(/\/$/, "");

/** Of what goes on in the next paragraph, each part has its own signs. They don't touch blanks. */
function cutAtMarkers(text: string, { start, end, ...signs }: Signs): Signs[] {
  const parts: Signs[] = [];
  let from = start;
  for (const part of text.slice(start, end).split(BLOCK_MARKER)) {
    const words = part.trim();
    const first = from + part.indexOf(words);
    if (words !== "") parts.push({ ...signs, start: first, end: first + words.length });
    from += part.length + 1;
  }
  return parts;
}

function toEdits({ start, end, open = "", close = "", instead }: Signs): Edit[] {
  if (instead !== undefined) return [{ at: start, order: [1, -end], text: instead, until: end }];
  return [
    { at: start, order: [1, -end], text: open },
    { at: end, order: [0, -start], text: close },
  ];
}
