const collator = new Intl.Collator(undefined, { numeric: true, sensitivity: "base" });

/** For lists that people look through: capitals make no difference, and 10 comes after 9. */
export const compareNames = (one: string, other: string): number => collator.compare(one, other);
