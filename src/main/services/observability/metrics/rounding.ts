export const toCostPrecision = (usd: number): number => Math.round(usd * 10_000) / 10_000;

/** A percentage with one decimal. */
export const toPercentPrecision = (percent: number): number => Math.round(percent * 10) / 10;
