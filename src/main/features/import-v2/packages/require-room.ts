import { statSync } from "node:fs";
import { measureFreeBytes } from "../../../libs/measure-free-bytes.ts";
import { NoRoomError } from "./no-room-error.ts";

/** What is going to be written below a folder. */
export interface RoomNeed {
  readonly folder: string;
  readonly bytes: number;
}

/** Fails when a drive has too little room for all that is to be written to it. */
export function requireRoom(needs: readonly RoomNeed[]): void {
  const drives = new Map<number, RoomNeed>();
  for (const { folder, bytes } of needs) {
    const { dev } = statSync(folder);
    const { folder: first = folder, bytes: others = 0 } = drives.get(dev) ?? {};
    drives.set(dev, { folder: first, bytes: others + bytes });
  }
  for (const { folder, bytes } of drives.values()) {
    const freeBytes = measureFreeBytes(folder);
    if (bytes > freeBytes) throw new NoRoomError(folder, { neededBytes: bytes, freeBytes });
  }
}
