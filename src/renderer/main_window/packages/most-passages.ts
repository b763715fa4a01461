/** A package holds no more. */
export const MOST_PASSAGES = 1000;
