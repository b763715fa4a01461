import { isInside } from "../../filesystem/guards/is-inside.ts";
import { presumedLocation } from "../../filesystem/guards/real-location.ts";

interface ApplicationFolders {
  /** With the databases and settings of all users. */
  readonly userData: string;
  readonly program: string;
  /** What the application has set up there for the vault in question. */
  readonly ofVault?: string;
}

/** Fails for a place where a vault would mix with the application's own files: below them, or around them like "/". */
export async function refuseApplicationFolders(
  path: string,
  { userData, program, ofVault }: ApplicationFolders,
): Promise<void> {
  if (path === ofVault) return;
  const [place, dataPlace, programPlace] = await Promise.all([path, userData, program].map(presumedLocation));
  if (isInside(dataPlace!, place!) || isInside(programPlace!, place!)) {
    throw new Error("This folder belongs to Kestrune itself. Choose one of your own.");
  }
  if (isInside(place!, dataPlace!)) {
    throw new Error("Kestrune keeps its own data inside this folder. Choose or create a folder within it.");
  }
}
