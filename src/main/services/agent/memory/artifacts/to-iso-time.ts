/** Fails for what is no time. */
export const toIsoTime = (time: number | string): string => new Date(time).toISOString();
