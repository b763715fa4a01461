import { stat } from "node:fs/promises";
import { dirname } from "node:path";
import { hasErrorCode } from "../../libs/has-error-code.ts";
import { realLocation } from "../guards/real-location.ts";

/**
 * Whether a physical path, which need not exist, is another one or lies below it. Links and names that differ only in
 * letter case may hide that, so the files themselves are compared.
 */
export async function isSameOrInside(path: string, other: string): Promise<boolean> {
  const wanted = await identityOf(other);
  let place = await realLocation(path);
  while ((await identityOf(place)) !== wanted) {
    if (place === dirname(place)) return false;
    place = dirname(place);
  }
  return true;
}

async function identityOf(path: string): Promise<string | undefined> {
  try {
    const { dev, ino } = await stat(path, { bigint: true });
    return `${dev}:${ino}`;
  } catch (error) {
    if (hasErrorCode(error, "ENOENT", "ENOTDIR")) return undefined;
    throw error;
  }
}
