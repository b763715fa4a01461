import { readArchivedText } from "../archived-text.ts";

export interface AttributedBodyInput {
  readonly rowid: number;
  readonly guid: string;
  /** In Base64. */
  readonly attributedBody: string;
  readonly text?: string;
  readonly is_from_me: number;
  readonly date?: number;
  readonly handle_id: string;
  readonly service?: string;
}

export interface AttributedBodyResult {
  readonly rowid: number;
  /** Empty when it could not be read. */
  readonly plainText: string;
}

export function decodeAttributedBody({ rowid, attributedBody }: AttributedBodyInput): AttributedBodyResult {
  return { rowid, plainText: readArchivedText(Buffer.from(attributedBody, "base64")) ?? "" };
}
