// Nobody nests records so deep on purpose, and a thread can't hand over what is nested much deeper.
const MAX_LEVELS = 200;

/** Whether a value from a source has to be left out, so that the other blocks of an answer can still be read. */
export function isDeeplyNested(value: unknown, levels = MAX_LEVELS): boolean {
  if (typeof value !== "object" || value === null) return false;
  return levels === 0 || Object.values(value).some((part) => isDeeplyNested(part, levels - 1));
}
