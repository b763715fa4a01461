const OFFICE = "application/vnd.openxmlformats-officedocument";

export const PDF = "application/pdf";
export const OFFICE_TYPES = {
  document: `${OFFICE}.wordprocessingml.document`,
  workbook: `${OFFICE}.spreadsheetml.sheet`,
  presentation: `${OFFICE}.presentationml.presentation`,
} as const;

/** Documents that hold no plain text, but text all the same. */
export const DOCUMENT_TYPES: ReadonlySet<string> = new Set([PDF, ...Object.values(OFFICE_TYPES)]);
