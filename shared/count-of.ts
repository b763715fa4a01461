/**
 * Puts a number, grouped for the default locale, before its noun; 0 takes the plural.
 */
const numbers = new Intl.NumberFormat();

/** "1 block", "2,000 blocks". */
export const countOf = (count: number, one: string, many = `${one}s`): string =>
  `${numbers.format(count)} ${count === 1 ? one : many}`;
