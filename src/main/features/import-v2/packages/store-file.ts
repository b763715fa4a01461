/*
 * Small files are written from memory and others are copied by the system, as a clone where that
 * works; either way a target that exists is left as it is.
 */
import { constants, existsSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { copyWholeFile } from "./copy-whole-file.ts";
import { readSmallFile } from "./read-small-file.ts";

/** Copies a file unless its target is there already. */
export async function storeFile(source: string, target: string): Promise<void> {
  const small = readSmallFile(source);
  if (small) await createFile(target, small.content, small.mode);
  else if (!existsSync(target)) await copyWholeFile(source, target, constants.COPYFILE_FICLONE);
}

async function createFile(target: string, content: Buffer, mode: number): Promise<void> {
  try {
    // With `wx`, looking for the target and creating it are one step, so a target made meanwhile
    // is not overwritten.
    writeFileSync(target, content, { flag: "wx", mode });
  } catch (error) {
    if (hasErrorCode(error, "EEXIST")) return;
    // A half-written file has to go, or the next call would meet `EEXIST` and take it for the
    // finished copy.
    await rm(target, { force: true });
    throw error;
  }
}
