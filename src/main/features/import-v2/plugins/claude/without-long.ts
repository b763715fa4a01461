/** What a block repeats of the texts below it. */
const MAX_REPEATED_LENGTH = 20_000;

/** Nothing for a long text: the block would take as long to load as all that lies below it. */
export const withoutLong = <Value>(text: Value): Value | undefined =>
  typeof text === "string" && text.length > MAX_REPEATED_LENGTH ? undefined : text;
