import { createHash } from "node:crypto";
import { createReadStream, statSync } from "node:fs";
import { pipeline } from "node:stream/promises";
import { contentOf } from "../../../features/import-v2/packages/resource-file-name.ts";

/** Whether the file at this place is the one that the vault stores under the name, which tells what it holds. */
export async function holdsStoredFile(place: string, storedName: string): Promise<boolean> {
  if (!statSync(place).isFile()) return false;
  const hash = createHash("sha256");
  await pipeline(createReadStream(place), hash);
  return hash.digest("hex") === contentOf(storedName).toLowerCase();
}
