export interface PdfExtractionLimits {
  readonly maxPages?: number;
  readonly maxTextItems?: number;
  readonly maxCharacters?: number;
}

/** A document has more of something than the caller wants to take in. */
export class PdfExtractionLimitError extends Error {
  override readonly name = "PdfExtractionLimitError";
  readonly limitName: keyof PdfExtractionLimits;

  constructor(limitName: keyof PdfExtractionLimits, count: number, limit: number) {
    super(`The PDF exceeds the limit ${limitName}: ${count} of at most ${limit}`);
    this.limitName = limitName;
  }
}
