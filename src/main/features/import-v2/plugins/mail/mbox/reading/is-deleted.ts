const EXPUNGED = 0x0008;

/**
 * Whether Thunderbird has deleted a message, by its header field "X-Mozilla-Status". Such a message stays in the file until
 * the folder is compacted.
 */
export const isDeleted = (status = ""): boolean => (Number.parseInt(status, 16) & EXPUNGED) !== 0;
