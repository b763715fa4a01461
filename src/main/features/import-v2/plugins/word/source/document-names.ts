const DOCX = /\.docx$/;

/**
 * The name from which those of a document's blocks are made. It must be another one for every other path, and the same
 * wherever the chosen folder lies.
 */
export function generateUniqueDocumentId(identityPath: string): string {
  return encodeURIComponent(identityPath.replace(DOCX, "").toWellFormed());
}

/** The opposite of `generateUniqueDocumentId`. */
export function fileNameOfDocument(documentId: string): string {
  const path = decodeURIComponent(documentId);
  return /\.docx$/i.test(path) ? path : `${path}.docx`;
}

/** What a document without a title is called. */
export function generateDocumentDisplayName(displayPath: string): string {
  return displayPath.replace(new RegExp(DOCX, "i"), "");
}
