import { filledTextOf, type PlainRecord } from "../../../../../shared/values.ts";

export interface Letter {
  readonly fileName: string;
  /** Nothing where only some words of it were changed. */
  readonly text: string | undefined;
  readonly before: string | undefined;
  readonly after: string | undefined;
}

/** What Claude was asked to write, by what it hands to the tools that create and change files; nothing for code or data. */
export function readLetter({ path, file_text, old_str, new_str }: PlainRecord): Letter | undefined {
  const [text, before, after] = [file_text, old_str, new_str].map(filledTextOf);
  const [fileName] = /[^/\\]+\.(?:md|markdown|txt)$/i.exec(filledTextOf(path) ?? "") ?? [];
  return fileName && (text || before || after) ? { fileName, text, before, after } : undefined;
}
