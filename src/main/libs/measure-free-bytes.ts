import { statfsSync } from "node:fs";

/** What the drive of this path can still take. One that can't tell must not prevent the work. */
export function measureFreeBytes(path: string): number {
  try {
    const { blocks, bavail, bsize } = statfsSync(path);
    return blocks === 0 ? Number.POSITIVE_INFINITY : bavail * bsize;
  } catch {
    return Number.POSITIVE_INFINITY;
  }
}
