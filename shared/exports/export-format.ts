/** What a datastore can be written as. */
export const EXPORT_FORMATS = ["markdown", "csv", "html", "enex", "roam-json"] as const;
export type ExportFormat = (typeof EXPORT_FORMATS)[number];

/** Those of which all documents go into one file. */
export const SINGLE_FILE_FORMATS: ReadonlySet<string> = new Set(["csv"]);

/** Not written but given back: the files from which a datastore was imported. */
export const SOURCE_FORMAT = "source";

export type FormatChoice = ExportFormat | typeof SOURCE_FORMAT;

/** As people know them. */
export const FORMAT_LABELS: Readonly<Record<FormatChoice, string>> = {
  markdown: "Markdown",
  html: "Web pages",
  csv: "Table (CSV)",
  enex: "Evernote notes (ENEX)",
  "roam-json": "Roam pages (JSON)",
  [SOURCE_FORMAT]: "As it was imported",
};

export const labelFormat = (format: string): string =>
  Object.hasOwn(FORMAT_LABELS, format) ? FORMAT_LABELS[format as FormatChoice] : format;
