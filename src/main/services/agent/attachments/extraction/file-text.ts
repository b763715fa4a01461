export interface FileToRead {
  readonly buffer: Uint8Array;
  /** Without it, the content tells what the file is. */
  readonly mimeType?: string | undefined;
  readonly fileName: string;
  /** From which character of the text on it is wanted. */
  readonly offset?: number | undefined;
  readonly mostBytes?: number | undefined;
}

export interface FileText {
  readonly hasText: boolean;
  /** Where a file has none, this says why, in brackets. */
  readonly text: string;
  /** How many characters there are in all, also where only a part was wanted. */
  readonly length: number;
}

export const missText = (reason: string): FileText => ({ hasText: false, text: `[${reason}]`, length: 0 });
