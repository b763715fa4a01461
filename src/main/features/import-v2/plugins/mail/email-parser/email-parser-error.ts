export type EmailParserErrorType =
  "validation_error" | "parsing_error" | "malformed_html" | "processing_error" | "plugin_error";

export interface EmailParserErrorDetails {
  readonly originalError?: unknown;
  /** Of a plugin that failed. */
  readonly plugin?: string;
  /** Of a value that was refused: where it stood, what was wanted there, and during what. */
  readonly field?: string;
  readonly expected?: string;
  readonly value?: unknown;
  readonly context?: object;
}

/** Why a mail could not be parsed. */
export class EmailParserError extends Error {
  override readonly name = "EmailParserError";
  readonly type: EmailParserErrorType;
  readonly details: EmailParserErrorDetails & { readonly timestamp: number };

  constructor(type: EmailParserErrorType, message: string, details: EmailParserErrorDetails = {}) {
    super(message, { cause: details.originalError });
    this.type = type;
    this.details = { ...details, timestamp: Date.now() };
  }
}
