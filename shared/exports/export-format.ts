/** What a datastore can be written as. */
export const EXPORT_FORMATS = ["markdown", "csv", "html", "enex", "roam-json"] as const;
export type ExportFormat = (typeof EXPORT_FORMATS)[number];

/** Those of which all documents go into one file. */
export const SINGLE_FILE_FORMATS: ReadonlySet<string> = new Set(["csv"]);

/** Not written but given back: the files from which a datastore was imported. */
export const SOURCE_FORMAT = "source";
