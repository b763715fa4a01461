import { formatBytes } from "../../../../../shared/format-bytes.ts";

export interface LackingRoom {
  readonly neededBytes: number;
  readonly freeBytes: number;
}

/** Its words are meant for people. */
export class NoRoomError extends Error {
  override readonly name = "NoRoomError";

  /** How much is lacking is known only before something is written. */
  constructor(folder: string, lacking?: LackingRoom, cause?: unknown) {
    const figures = lacking
      ? `: ${formatBytes(lacking.neededBytes)} are needed, and ${formatBytes(lacking.freeBytes)} are free`
      : "";
    super(
      `There is not enough room on the drive of “${folder}”${figures}. Make room on it, then try again.`,
      { cause },
    );
  }
}
