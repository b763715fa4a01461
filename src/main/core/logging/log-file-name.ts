/** A day's file, those that continue it once it is full, and what has been packed since. */
const LOG_FILE_NAME = /\.(?:log|ndjson)(?:\.\d+)?(?:\.gz)?$/;

/** Whether loggers have written a file of this name. */
export const isLogFileName = (name: string): boolean => LOG_FILE_NAME.test(name);
