import { readdir, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { messageOf } from "../../../libs/message-of.ts";

/** Much longer than anybody works with what an import has left. */
const LIFETIME_MS = 7 * 24 * 60 * 60_000;
const TEMP_DB = /^import-.+\.sqlite$/;

/** Deletes what a crash has kept earlier runs from deleting. Such files can be as large as the user's archives. */
export async function removeForgottenTempDbs(tempDir: string, logger: NamedLogger): Promise<void> {
  try {
    for (const name of await readdir(tempDir)) {
      const path = join(tempDir, name);
      if (TEMP_DB.test(name) && (await stat(path)).mtimeMs < Date.now() - LIFETIME_MS) await rm(path);
    }
  } catch (error) {
    if (hasErrorCode(error, "ENOENT")) return;
    logger.warn("Old temporary databases could not be deleted", { tempDir, error: messageOf(error) });
  }
}
