import { randomBytes } from "node:crypto";
import { rename, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { copyFile } from "../../../libs/copy-file.ts";

/** A copy that was cut short never bears the target's name. The mode is one of `copyFile`. */
export async function copyWholeFile(source: string, target: string, mode: number): Promise<void> {
  const draft = join(dirname(target), `.${basename(target)}.${randomBytes(6).toString("hex")}.tmp`);
  try {
    await copyFile(source, draft, mode);
    await rename(draft, target);
  } catch (error) {
    await rm(draft, { force: true });
    throw error;
  }
}
