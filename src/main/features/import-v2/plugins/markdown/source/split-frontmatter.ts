export interface SplitText {
  /** What stands between the two lines of dashes. */
  readonly inner: string;
  readonly body: string;
}

const CLOSING_LINE = /^[^\S\n]*---[^\S\n]*$/gm;

/** Finds the properties at the top of a text. Nothing when there are none, or when nothing closes them. */
export function splitFrontmatter(text: string): SplitText | undefined {
  const start = text.startsWith("---") ? text.indexOf("\n") + 1 : 0;
  if (start === 0) return undefined;
  CLOSING_LINE.lastIndex = start;
  const closing = CLOSING_LINE.exec(text);
  if (!closing) return undefined;
  const end = closing.index + closing[0].length;
  return { inner: text.slice(start, closing.index), body: text.slice(end + 1) };
}

export const stripFrontmatter = (text: string): string => splitFrontmatter(text)?.body ?? text;
