import { isInside } from "../../filesystem/guards/is-inside.ts";
import { presumedLocation } from "../../filesystem/guards/real-location.ts";

export const LOCATION_TAKEN = "This location is already used by another vault.";

/** Fails for a place inside a folder of another vault, whose actors could read and change all that lies there. */
export async function refuseForeignLocation(path: string, foreignFolders: readonly string[]): Promise<void> {
  const place = await presumedLocation(path);
  for (const folder of foreignFolders) {
    if (isInside(await presumedLocation(folder), place)) throw new Error(LOCATION_TAKEN);
  }
}
