/**
 * After a week without updates Telegram goes on with a random id, perhaps a lower one. By then every earlier update is
 * gone, so a day before that the last id is forgotten.
 */
export const QUIET_MS_BEFORE_NEW_IDS = 6 * 24 * 60 * 60 * 1_000;
