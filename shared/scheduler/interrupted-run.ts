/** The error of a scheduled run during which the application ended. */
export const INTERRUPTED_RUN = "interrupted";
