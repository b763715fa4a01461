/** What a datastore can be written as. */
export const EXPORT_FORMATS = ["markdown", "csv", "html", "enex", "roam-json"] as const;
export type ExportFormat = (typeof EXPORT_FORMATS)[number];
