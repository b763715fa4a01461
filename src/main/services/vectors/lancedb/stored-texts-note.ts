import { existsSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";

export const NOTE = "holds-no-texts";

/** Earlier versions have stored whole texts with their vectors. `path` is the folder of a table. */
export function mayHoldTexts(path: string): boolean {
  return existsSync(path) && !existsSync(join(path, NOTE));
}

/** Goes with the table. */
export async function noteWithoutTexts(path: string): Promise<void> {
  await writeFile(join(path, NOTE), "");
}
