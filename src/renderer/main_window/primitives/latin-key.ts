export interface PressedKey extends Pick<KeyboardEvent, "key"> {
  readonly code?: string;
}

/** Who writes in Greek or Cyrillic presses a shortcut with the letter that stands in its place, as in other programs. */
export function latinKey({ key, code = "" }: PressedKey): string {
  const isOfOtherScript = /^\p{L}$/u.test(key) && !/\p{Script=Latin}/u.test(key);
  return (isOfOtherScript && /^Key([A-Z])$/.exec(code)?.[1]) || key;
}
