/*
 * Identifies a Windows drive by the letter at the start of the path. PowerShell is asked first,
 * and `wmic` if that fails or prints nothing usable. The two ways give different ids: a hash of
 * letter and label from the first, the serial number from the second. Both share `mountTypeOf`,
 * which takes words as well as numbers.
 */
import { createHash } from "node:crypto";
import { isRecord } from "../../../../../../../shared/values.ts";
import type { Ask } from "./probe-mac-volume.ts";
import { type MountType, UNKNOWN_VOLUME, type VolumeIdentity } from "./volume-identity.ts";

/**
 * The keys are typed as unknown, so that a value straight from JSON can be looked up without a
 * check.
 */
const MOUNT_TYPES: ReadonlyMap<unknown, MountType> = new Map([
  [2, "removable"],
  [3, "fixed"],
  [4, "network"],
]);

export async function probeWindowsVolume(path: string, ask: Ask): Promise<VolumeIdentity> {
  // Network paths such as `\\server\share` have no letter and end here, before a program is
  // started. A single letter from A to Z is also the one part of the path that goes into the
  // commands below.
  const letter = /^([a-z]):/i.exec(path)?.[1]?.toUpperCase();
  if (!letter) return { ...UNKNOWN_VOLUME, rawProbeSummary: "no drive letter in path" };
  const mountPoint = `${letter}:\\`;
  const command = `Get-Volume -DriveLetter ${letter} | Select-Object DriveLetter,FileSystemLabel,DriveType,FileSystem | ConvertTo-Json -Compress`;
  const answer = await ask("powershell.exe", ["-NoProfile", "-NonInteractive", "-Command", command]);
  // Output that isn't JSON counts as no answer, just like a failed command, and leads to `wmic`.
  const volume = answer.ok ? parseGetVolume(answer.stdout) : undefined;
  if (volume) {
    const { FileSystemLabel: label, DriveType: driveType } = volume;
    const volumeName = typeof label === "string" ? label : undefined;
    return {
      volumeId: pseudoVolumeId(letter, volumeName),
      ...(volumeName !== undefined && { volumeName }),
      mountType: mountTypeOf(driveType),
      mountPoint,
      rawProbeSummary: `Get-Volume ok: driveType=${driveType ?? "?"}`,
    };
  }
  return askWmic(letter, mountPoint, ask);
}

/** Older systems have it in place of `Get-Volume`. */
async function askWmic(letter: string, mountPoint: string, ask: Ask): Promise<VolumeIdentity> {
  const fields = "VolumeSerialNumber,DriveType,VolumeName";
  const args = ["logicaldisk", "where", `DeviceID='${letter}:'`, "get", fields, "/format:list"];
  const { ok, stdout, summary } = await ask("wmic", args);
  if (!ok) return { ...UNKNOWN_VOLUME, rawProbeSummary: `powershell + wmic both failed: ${summary}` };
  const values = parseWmicList(stdout);
  const volumeName = values.get("VolumeName");
  // A missing type becomes NaN, which `mountTypeOf` doesn't find in its map, so the kind is
  // "unknown".
  const driveType = Number.parseInt(values.get("DriveType") ?? "", 10);
  return {
    volumeId: values.get("VolumeSerialNumber") ?? null,
    ...(volumeName !== undefined && { volumeName }),
    mountType: mountTypeOf(driveType),
    mountPoint,
    rawProbeSummary: `wmic ok: driveType=${Number.isNaN(driveType) ? "?" : driveType}`,
  };
}

function parseGetVolume(output: string): Readonly<Record<string, unknown>> | undefined {
  try {
    const answer: unknown = JSON.parse(output);
    // Takes the first item of a list. An empty list gives undefined, which then fails the check
    // for a record.
    const volume = Array.isArray(answer) ? answer[0] : answer;
    return isRecord(volume) ? volume : undefined;
  } catch {
    return undefined;
  }
}

function parseWmicList(output: string): ReadonlyMap<string, string> {
  const pairs = output.split("\n").flatMap((line) => {
    // The trim has to come first, as `.` doesn't match a carriage return. "DriveType=4" with two
    // of them behind it becomes the pair DriveType and 4, while "VolumeName=" has no value and is
    // dropped. The split is at the first equals sign.
    const [, name, value] = /^([^=]*)=(.*)$/.exec(line.trim()) ?? [];
    return name !== undefined && value?.trim() ? [[name.trim(), value.trim()] as const] : [];
  });
  return new Map(pairs);
}

function mountTypeOf(driveType: unknown): MountType {
  // Numbers go through the map: 4 gives "network". Text is matched by its words below, so
  // "Removable" gives "removable".
  if (typeof driveType !== "string") return MOUNT_TYPES.get(driveType) ?? "unknown";
  if (/NETWORK/i.test(driveType)) return "network";
  if (/REMOVABLE|USB/i.test(driveType)) return "removable";
  return /FIXED|LOCAL/i.test(driveType) ? "fixed" : "unknown";
}

/**
 * Letter D with the label "Data" hashes "D|Data" and keeps 16 hex digits. The id changes with the
 * letter or the label, and two drives that agree in both share it. The prefix tells it from a
 * serial number.
 */
function pseudoVolumeId(letter: string, label = ""): string {
  const digest = createHash("sha256").update(`${letter}|${label}`).digest("hex");
  return `pseudo:${digest.slice(0, 16)}`;
}
