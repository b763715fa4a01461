import { stat, statfs } from "node:fs/promises";
import { NoRoomError } from "./no-room-error.ts";

/** What is going to be written below a folder. */
export interface RoomNeed {
  readonly folder: string;
  readonly bytes: number;
}

/** Fails when a drive has too little room for all that is to be written to it. */
export async function requireRoom(needs: readonly RoomNeed[]): Promise<void> {
  const drives = new Map<number, RoomNeed>();
  for (const { folder, bytes } of needs) {
    const { dev } = await stat(folder);
    const { folder: first = folder, bytes: others = 0 } = drives.get(dev) ?? {};
    drives.set(dev, { folder: first, bytes: others + bytes });
  }
  for (const { folder, bytes } of drives.values()) {
    const freeBytes = await measureFreeBytes(folder);
    if (bytes > freeBytes) throw new NoRoomError(folder, bytes, freeBytes);
  }
}

// A drive that can't tell must not prevent the work.
async function measureFreeBytes(folder: string): Promise<number> {
  const { blocks, bavail, bsize } = await statfs(folder).catch(() => ({ blocks: 0, bavail: 0, bsize: 0 }));
  return blocks === 0 ? Number.POSITIVE_INFINITY : bavail * bsize;
}
