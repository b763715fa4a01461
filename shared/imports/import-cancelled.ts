/** Why an import has failed that somebody has cancelled. */
export const IMPORT_CANCELLED = "Import cancelled";
