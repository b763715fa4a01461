import { filledTextOf, type PlainRecord } from "../../../../../shared/values.ts";

export interface Letter {
  readonly fileName: string;
  readonly text: string;
}

/** What Claude was asked to write, by what it hands to the tool that creates files; nothing for code or data. */
export function readLetter({ path, file_text }: PlainRecord): Letter | undefined {
  const text = filledTextOf(file_text);
  const [fileName] = /[^/\\]+\.(?:md|markdown|txt)$/i.exec(filledTextOf(path) ?? "") ?? [];
  return text && fileName ? { fileName, text } : undefined;
}
