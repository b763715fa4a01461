import { formatBytes } from "../../../libs/format-bytes.ts";

/** Its words are meant for people. */
export class NoRoomError extends Error {
  override readonly name = "NoRoomError";

  constructor(folder: string, neededBytes: number, freeBytes: number) {
    super(
      `There is not enough room on the drive of “${folder}”: ${formatBytes(neededBytes)} are needed, and ` +
        `${formatBytes(freeBytes)} are free. Make room on it, then try again.`,
    );
  }
}
