/**
 * Writes numbers, shares, dollars and counted nouns in the reader's locale. The formatters are
 * made once, when the module loads, and shared by all calls.
 */
const whole = new Intl.NumberFormat(undefined, { maximumFractionDigits: 0 });
const short = new Intl.NumberFormat(undefined, { notation: "compact", maximumFractionDigits: 1 });
const percent = new Intl.NumberFormat(undefined, { style: "percent", maximumFractionDigits: 0 });

/** "12,345". */
export const formatCount = (count: number): string => whole.format(count);

/** "12.3K", where there is little room. */
export const formatShortCount = (count: number): string => short.format(count);

/** "87%" for 0.87. */
export const formatShare = (share: number): string => percent.format(share);

/**
 * The least amount written out: 0.004 becomes "under $0.01", while 0 stays "$0.00".
 */
const CENT = 0.01;
const dollars = new Intl.NumberFormat(undefined, {
  style: "currency",
  currency: "USD",
  currencyDisplay: "narrowSymbol",
});

/** "$1.25", and "under $0.01" for what costs next to nothing. */
export const formatDollars = (amount: number): string =>
  amount > 0 && amount < CENT ? `under ${dollars.format(CENT)}` : dollars.format(amount);

/** "1 block", "2,000 blocks". */
export function countOf(count: number, one: string, many = `${one}s`): string {
  // The noun is chosen by the number itself, not by its formatted text.
  return `${formatCount(count)} ${count === 1 ? one : many}`;
}
