/** Halves upward. */
export const roundToHundredths = (value: number): number => Math.round(value * 100) / 100;
