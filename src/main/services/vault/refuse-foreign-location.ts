import { isInside } from "../../filesystem/guards/is-inside.ts";
import { realLocation } from "../../filesystem/guards/real-location.ts";

export const LOCATION_TAKEN = "This location is already used by another vault.";

/** Fails for a place inside a folder of another vault, whose actors could read and change all that lies there. */
export async function refuseForeignLocation(path: string, foreignFolders: readonly string[]): Promise<void> {
  const place = await realLocation(path);
  for (const folder of foreignFolders) {
    const foreignPlace = await realLocation(folder).catch(() => folder);
    if (isInside(foreignPlace, place)) throw new Error(LOCATION_TAKEN);
  }
}
