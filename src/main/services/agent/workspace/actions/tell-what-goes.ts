import { type FileInWorkspace, readKeepableText } from "../fold/read-keepable-text.ts";

const LOST_FOR_GOOD = "Its present content can’t be brought back.";

/** For the question whether a file may be overwritten or deleted: the lines that won't be there any more. */
export async function tellWhatGoes(present: FileInWorkspace | undefined, next = "") {
  if (!present) return { goes: "" };
  const { text = "", isKeepable } = await readKeepableText(present);
  const goes = listLostLines(text, next).join("\n").trimEnd();
  return { goes, ...(!isKeepable && { impact: LOST_FOR_GOOD }) };
}

function listLostLines(present: string, next: string): string[] {
  const staying = new Map<string, number>();
  for (const line of next.split("\n")) staying.set(line, (staying.get(line) ?? 0) + 1);
  return present.split("\n").filter((line) => {
    const count = staying.get(line) ?? 0;
    staying.set(line, count - 1);
    return count <= 0;
  });
}
