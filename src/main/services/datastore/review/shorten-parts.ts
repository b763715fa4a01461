import { shortenAddresses } from "../../../../../shared/reading/shorten-addresses.ts";
import { findCrossedOut } from "../../../../../shared/reading/text/find-crossed-out.ts";
import { wordBorder } from "./compare-texts.ts";
import type { TextPart } from "./text-part.ts";

type Piece = Exclude<TextPart, { kind: "gap" }>;

export interface TextLimits {
  /** How much is kept of what stayed the same, on each side of a change. */
  readonly contextChars: number;
  /** How much is kept of each end of what came or went. */
  readonly changeChars: number;
  /** Nothing follows once so much is told. */
  readonly mostChars: number;
}

export const BRIEF: TextLimits = { contextChars: 140, changeChars: 600, mostChars: 6000 };
/** For somebody who wants to read it all; more would hold up the window. */
export const WHOLE: TextLimits = { contextChars: 1e6, changeChars: 1e6, mostChars: 2e6 };

/** Leaves out what nobody needs to see in order to understand a change, and long addresses before any words. */
export function shortenParts(pieces: readonly Piece[], limits: TextLimits): TextPart[] {
  const parts = cutParts(pieces, limits);
  if (!parts.some(({ kind }) => kind === "gap")) return parts;
  return cutParts(
    pieces.map(({ kind, text }) => ({ kind, text: shortenAddresses(text) })),
    limits,
  );
}

function cutParts(pieces: readonly Piece[], limits: TextLimits): TextPart[] {
  const findSigns = createSignFinder(pieces);
  const parts = pieces.flatMap((piece, index): TextPart[] => {
    const signAt = findSigns(piece);
    if (piece.kind !== "same") return shorten(piece, limits.changeChars, limits.changeChars, signAt);
    const isAlone = pieces.length === 1;
    const start = index > 0 || isAlone ? limits.contextChars : 0;
    return shorten(
      piece,
      isAlone ? limits.changeChars : start,
      index < pieces.length - 1 ? limits.contextChars : 0,
      signAt,
    );
  });
  return endAfter(parts, limits.mostChars);
}

type SignFinder = (index: number) => string;

/** For one piece after the other: what a cut needs there. A text that is crossed out only since then shows its own signs. */
function createSignFinder(pieces: readonly Piece[]): (piece: Piece) => SignFinder {
  const sides = (["old", "new"] as const).map((side) => {
    const isOfSide = ({ kind }: Piece) => kind === "same" || kind === side;
    const text = pieces
      .filter(isOfSide)
      .map((piece) => piece.text)
      .join("");
    return { isOfSide, isCrossedOut: findCrossedOut(text), end: 0 };
  });
  return (piece) => {
    const places = sides
      .filter(({ isOfSide }) => isOfSide(piece))
      .map((side) => {
        const start = side.end;
        side.end += piece.text.length;
        return (index: number) => side.isCrossedOut(start + index);
      });
    return (index) => (places.every((isCrossedOut) => isCrossedOut(index)) ? "~~" : "");
  };
}

function shorten(
  { kind, text }: Piece,
  startChars: number,
  endChars: number,
  signAt: SignFinder,
): TextPart[] {
  const start = wordBorder(text, startChars, "next");
  const end = wordBorder(text, text.length - endChars, "previous");
  // A gap takes room itself.
  if (end - start < 40) return [{ kind, text }];
  const pieces: TextPart[] = [
    { kind, text: text.slice(0, start).replace(/(?<=\S)\s*$/, (blanks) => signAt(start) + blanks) },
    { kind: "gap", length: end - start },
    { kind, text: text.slice(end).replace(/^\s*(?=\S)/, (blanks) => blanks + signAt(end)) },
  ];
  return pieces.filter((part) => part.kind === "gap" || part.text);
}

function endAfter(parts: readonly TextPart[], mostChars: number): TextPart[] {
  let told = 0;
  const kept = parts.findIndex((part) => {
    told += part.kind === "gap" ? 0 : part.text.length;
    return told > mostChars;
  });
  if (kept < 1) return [...parts];
  const left = parts
    .slice(kept)
    .reduce((sum, part) => sum + (part.kind === "gap" ? part.length : part.text.length), 0);
  return [...parts.slice(0, kept), { kind: "gap", length: left }];
}
