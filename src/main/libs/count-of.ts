const NUMBERS = new Intl.NumberFormat("en-US");

/** "1 block", "2,000 blocks". */
export const countOf = (count: number, one: string, many = `${one}s`): string =>
  `${NUMBERS.format(count)} ${count === 1 ? one : many}`;
