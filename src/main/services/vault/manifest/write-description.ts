import { writeFile } from "node:fs/promises";
import { replaceThroughTemporary } from "../../../filesystem/atomic/replace-through-temporary.ts";

/** Replaces a file that describes a vault's folder. Only its owner can read it, on drives that know rights of files. */
export async function writeDescription(path: string, description: object): Promise<void> {
  const text = `${JSON.stringify(description, null, 2)}\n`;
  // The option `mode` would also set them anew, which fails on all other drives.
  await replaceThroughTemporary(path, {
    create: (temporary) => writeFile(temporary, text, { flag: "wx", mode: 0o600 }),
  });
}
