export interface EscapedText {
  readonly text: string;
  /** Whether anything had to be changed. */
  readonly escaped: boolean;
}

// A model also takes the wide and the small form of "<" for the beginning of an element. An entity in the text would
// otherwise read as one of ours, and a line on which nothing shows but a block's handle as the beginning of that block.
const DELIMITERS =
  /[<>\uFE64\uFE65\uFF1C\uFF1E]|&(?=#?\w+;)|(?<=^[\s\p{Cf}]*)\[(?=[\s\p{Cf}]*B\d+[\s\p{Cf}]*\][\s\p{Cf}]*$)/gmu;

const ENTITIES: Readonly<Record<string, string>> = {
  "&": "&amp;",
  "[": "&#91;",
  "<": "&lt;",
  "\uFE64": "&lt;",
  "\uFF1C": "&lt;",
  ">": "&gt;",
  "\uFE65": "&gt;",
  "\uFF1E": "&gt;",
};

/**
 * Makes a text from the vault safe to stand among the elements that tell a model what is what: it can't close its own
 * element, nor open or imitate another.
 */
export function escapeSourceText(source: string): EscapedText {
  const text = source.replace(DELIMITERS, (delimiter) => ENTITIES[delimiter]!);
  return { text, escaped: text !== source };
}
