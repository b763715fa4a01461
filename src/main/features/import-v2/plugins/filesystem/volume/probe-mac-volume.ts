/*
 * Asks `diskutil` about a path and reads the volume's id, name and kind from the property list it
 * prints. The values are picked out by key with patterns, not by a full parse, and a missing one
 * stays undefined. `findMountType` then weighs the clues against each other.
 */
import type { CommandResult } from "./run-command.ts";
import { type MountType, UNKNOWN_VOLUME, type VolumeIdentity } from "./volume-identity.ts";

export type Ask = (program: string, args: readonly string[]) => Promise<CommandResult>;

export async function probeMacVolume(path: string, ask: Ask): Promise<VolumeIdentity> {
  const { ok, stdout, summary } = await ask("diskutil", ["info", "-plist", path]);
  if (!ok) return { ...UNKNOWN_VOLUME, rawProbeSummary: `diskutil failed: ${summary}` };
  // The pattern wants at least one character, so an empty string counts as missing.
  const readText = (key: string) => readValue(stdout, key, /^<string>([^<]+)<\/string>/);
  // Has three outcomes: undefined means that the key is missing, which `findMountType` treats
  // differently from false.
  const readFlag = (key: string) => {
    const value = readValue(stdout, key, /^<(true|false)\/>/);
    return value === undefined ? undefined : value === "true";
  };
  const [volumeName, mountPoint, protocol] = ["VolumeName", "MountPoint", "Protocol"].map(readText);
  const isInternal = readFlag("Internal");
  const mountType = findMountType({
    isNetwork: [protocol, readText("BusProtocol")].some(isNetworkProtocol),
    isInternal,
    isRemovable: readFlag("Ejectable") === true || readFlag("RemovableMedia") === true,
    mountPoint,
  });
  return {
    volumeId: readText("VolumeUUID") ?? null,
    ...(volumeName !== undefined && { volumeName }),
    mountType,
    ...(mountPoint !== undefined && { mountPoint }),
    rawProbeSummary: `diskutil ok: protocol=${protocol ?? "?"} internal=${isInternal ?? "?"}`,
  };
}

function readValue(propertyList: string, key: string, value: RegExp): string | undefined {
  const name = `<key>${key}</key>`;
  // Goes on to the next place with this key if the value there has another form, such as a string
  // where a flag is wanted.
  for (let at = propertyList.indexOf(name); at >= 0; at = propertyList.indexOf(name, at + 1)) {
    const found = value.exec(propertyList.slice(at + name.length).trimStart());
    if (found) return found[1];
  }
  return undefined;
}

function isNetworkProtocol(protocol = ""): boolean {
  // Parts of names suffice, so "smbfs" matches by "SMB", but "NETWORK" must be the whole value.
  return /SMB|AFP|NFS|WEBDAV|^NETWORK$/i.test(protocol);
}

interface MacVolume {
  readonly isNetwork: boolean;
  readonly isInternal: boolean | undefined;
  readonly isRemovable: boolean;
  readonly mountPoint: string | undefined;
}

/**
 * The first match wins. Network comes first, since a share may be reported as internal; a USB
 * stick with `Internal` false gets past the first two checks and is "removable".
 */
function findMountType({ isNetwork, isInternal, isRemovable, mountPoint }: MacVolume): MountType {
  if (isNetwork) return "network";
  if (isInternal) return "fixed";
  if (isRemovable || mountPoint?.startsWith("/Volumes/") || isInternal === false) return "removable";
  return mountPoint === "/" ? "fixed" : "unknown";
}
