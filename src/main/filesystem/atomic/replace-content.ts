import { constants } from "node:fs";
import { access, stat } from "node:fs/promises";
import { hasErrorCode } from "../../libs/has-error-code.ts";
import { realLocation } from "../guards/real-location.ts";
import { replaceThroughTemporary } from "./replace-through-temporary.ts";

/**
 * Gives a user's file new content in one step. What writing in place would keep is kept: the file's mode, its
 * write protection and the links that lead to it.
 */
export async function replaceContent(path: string, create: (path: string) => Promise<void>): Promise<void> {
  const old = await stat(path).catch((error): undefined => {
    if (!hasErrorCode(error, "ENOENT")) throw error;
  });
  // A device or pipe can only be written to, and a folder gives the system's own refusal.
  if (old && !old.isFile()) return create(path);
  if (old) await access(path, constants.W_OK);
  await replaceThroughTemporary(await realLocation(path), { create, mode: old && old.mode & 0o7777 });
}
