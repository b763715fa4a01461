export interface TextLikeness {
  /** How much of the source's text arrived, in characters. Above 1 when some of it is there more than once. */
  readonly ratio: number;
  /** How many of its words arrived, 0 to 1. */
  readonly overlap: number;
}

// Chinese and Japanese have no blanks between words.
const WORDS =
  /[[\p{L}\p{M}\p{N}]--[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]]+|[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Extended_Pictographic}]/gv;

const TICKED_BOX = /\[x\]/gi;

/**
 * Goes by words, each as often as it stands in the source. Vaults hold more than the source's text, such as names of
 * speakers, and other signs between its words; neither is a change of it.
 */
export function compareTexts(source: string, blocks: string): TextLikeness {
  const inBlocks = countWords(blocks);
  const words = { all: 0, arrived: 0 };
  const characters = { all: 0, arrived: 0, repeated: 0 };
  for (const [word, times] of countWords(source)) {
    const found = inBlocks.get(word) ?? 0;
    const arrived = Math.min(times, found);
    words.all += times;
    words.arrived += arrived;
    characters.all += times * word.length;
    characters.arrived += arrived * word.length;
    characters.repeated += Math.min(times, found - arrived) * word.length;
  }
  if (words.all === 0) return { ratio: 1, overlap: 1 };
  const isWhole = characters.arrived === characters.all;
  const ratio = (characters.arrived + (isWhole ? characters.repeated : 0)) / characters.all;
  return { ratio, overlap: words.arrived / words.all };
}

function countWords(text: string): Map<string, number> {
  const counts = new Map<string, number>();
  for (const [word] of text.normalize().replace(TICKED_BOX, " ").matchAll(WORDS))
    counts.set(word, (counts.get(word) ?? 0) + 1);
  return counts;
}
