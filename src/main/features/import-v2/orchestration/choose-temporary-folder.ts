import { statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

/**
 * Where imports and rebuilt histories keep temporary files. On some systems all users of the machine share the folder
 * above.
 */
export function chooseTemporaryFolder(): string {
  const usual = join(tmpdir(), "kestrune-imports");
  const user = process.getuid?.();
  const owner = statSync(usual, { throwIfNoEntry: false })?.uid;
  return user === undefined || owner === undefined || owner === user ? usual : `${usual}-${user}`;
}
