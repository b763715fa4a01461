import { beginningOf, beginningToRead } from "../../../libs/beginning-of.ts";
import { estimateTokens, takeWithin } from "../../../libs/estimate-tokens.ts";
import { findMostForEach } from "../../../libs/find-most-for-each.ts";
import { NOTHING_READS_ON, type ReadsOn, tellPart } from "./tell-part.ts";

export interface ToldText {
  readonly text: string;
  /** How the reader gets the rest, where this is only a beginning. */
  readonly readsOn?: ReadsOn | undefined;
}

/** Writes something down in at most so many tokens. */
export type Telling = (mostTokens: number) => ToldText;

/** How much of the room stays free for what is read on. */
const SHARE_TO_READ_ON = 1 / 2;

/** Has all that a model is to read at once share its room: what is short stays whole, and the others end early. */
export function tellWithinRoom(tellings: readonly Telling[], mostTokens: number): readonly ToldText[] {
  const wholes = tellings.map((tell) => tell(mostTokens));
  const sizes = wholes.map(({ text }) => estimateTokens(text));
  const shareOut = (room: number) => {
    const most = findMostForEach(sizes, room);
    if (most === undefined) return wholes;
    return wholes.map((whole, index) => (sizes[index]! > most ? tellings[index]!(Math.floor(most)) : whole));
  };
  const isAllThere = findMostForEach(sizes, mostTokens) === undefined && !wholes.some(canBeReadOn);
  if (isAllThere) return wholes;
  const beginnings = shareOut(Math.floor(mostTokens * (1 - SHARE_TO_READ_ON)));
  return beginnings.some(canBeReadOn) ? beginnings : shareOut(mostTokens);
}

const canBeReadOn = ({ readsOn }: ToldText): boolean => readsOn !== undefined && readsOn !== NOTHING_READS_ON;

interface Beginning {
  readonly text: string;
  readonly goesOn: boolean;
  /** What gives the rest, if there is any. */
  readonly readsOn: ReadsOn;
}

type ReadBeginning = (mostChars: number) => Beginning;

/** Of a text that is at hand whole. The rest begins at that character, or before it where long addresses were left out. */
export const beginningsOf =
  (text: string, readsOnAt: (offset: number) => ReadsOn): ReadBeginning =>
  (mostChars) => ({
    text: beginningToRead(text, mostChars),
    goesOn: text.length > mostChars,
    readsOn: readsOnAt(beginningOf(text, mostChars).length),
  });

/** No text has more to a token. */
const MOST_CHARS_OF_TOKEN = 4;

/** As much as there is room for, of a text that is read up to about so many characters. */
export function tellBeginning(read: ReadBeginning, mostTokens: number): ToldText {
  let mostChars = mostTokens * MOST_CHARS_OF_TOKEN;
  for (;;) {
    const { text, goesOn, readsOn: wayOn } = read(Math.max(mostChars, 0));
    // Where there is hardly any room, more of the text says more than how to read on.
    const readsOn = tokensOfRest(wayOn) > mostTokens / 2 ? NOTHING_READS_ON : wayOn;
    const told = tellPart(text, { goesOn, readsOn });
    if (estimateTokens(told) <= mostTokens || mostChars <= 0) {
      return { text: told, ...(goesOn && { readsOn }) };
    }
    const tokens = mostTokens - tokensOfRest(readsOn);
    const { length } = takeWithin(text, { chars: text.length - 1, tokens });
    mostChars = Math.min(mostChars, text.length) - (text.length - length);
  }
}

const tokensOfRest = (readsOn: ReadsOn): number =>
  estimateTokens(tellPart("\n\n", { goesOn: true, readsOn }));
