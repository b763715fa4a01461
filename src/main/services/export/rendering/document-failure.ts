import { messageOf } from "../../../libs/message-of.ts";

/** Why a tree could not be written. Errors themselves lose their codes on the way between threads. */
export interface DocumentFailure {
  readonly message: string;
  readonly code: unknown;
}

export function toDocumentFailure(error: unknown): DocumentFailure {
  return { message: messageOf(error), code: (error as { readonly code?: unknown } | null)?.code };
}
