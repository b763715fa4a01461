/*
 * Tries out on empty probe files what an import will need: writing into the new event's folder,
 * writing into the scratch folder, and renaming from the second to the first. Each step runs only
 * if the one before it succeeded, and denied access is turned into an error that names the folder.
 * The check for room comes last, and only if the caller supplies a measurement. Both folders are
 * created on the way and stay, while the probes are removed.
 */
import { mkdir, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { PreflightCrossVolumeError } from "./preflight-cross-volume-error.ts";
import { PreflightPermissionError } from "./preflight-permission-error.ts";
import { type RoomNeed, requireRoom } from "./require-room.ts";

const log = OTelLoggerFactory.getLogger("kestrune.import-v2.resource-preflight");

const WRITE_PROBE = ".kestrune-write-probe";
const SCRATCH_PROBE = ".kestrune-scratch-probe";
const DENIALS = ["EACCES", "EPERM", "EROFS"];

export interface ResourcePreflight {
  readonly newEventDir: string;
  readonly scratchDir: string;
  /** Tells what is going to be written. */
  readonly measureNeeds?: (() => Promise<readonly RoomNeed[]>) | undefined;
}

/** Finds out, before anything is written, whether an event can take files in, and whether there is room for them. */
export async function runResourcePreflight(
  { newEventDir, scratchDir, measureNeeds }: ResourcePreflight,
  { rename: move = rename }: { readonly rename?: (from: string, to: string) => Promise<void> } = {},
): Promise<void> {
  const writeProbe = join(newEventDir, WRITE_PROBE);
  const scratchProbe = join(scratchDir, SCRATCH_PROBE);
  const movedProbe = join(newEventDir, SCRATCH_PROBE);
  try {
    await mkdir(newEventDir, { recursive: true });
    // Clears probes that an interrupted run may have left, the moved one included.
    await removeProbes(writeProbe, scratchProbe, movedProbe);
    await writeFile(writeProbe, "");
  } catch (error) {
    throw explainDenial(error, newEventDir, "Resource preflight: write probe denied");
  } finally {
    await removeProbes(writeProbe);
  }
  try {
    await mkdir(scratchDir, { recursive: true });
    await writeFile(scratchProbe, "");
  } catch (error) {
    throw explainDenial(error, scratchDir, "Resource preflight: scratch write probe denied");
  }
  try {
    await move(scratchProbe, movedProbe);
  } catch (error) {
    // EXDEV means that the two folders lie on different volumes. Any other code goes through the
    // check for denials, which hands an unknown one such as EIO back unchanged.
    if (!hasErrorCode(error, "EXDEV")) {
      throw explainDenial(error, newEventDir, "Resource preflight: rename probe denied");
    }
    const volumes = { from: scratchDir, to: newEventDir };
    log.warn("Resource preflight: cross-volume seam detected between scratch and event dir", volumes);
    throw new PreflightCrossVolumeError(scratchDir, newEventDir, error);
  } finally {
    // The probe lies in either folder, depending on whether the rename got through, so both places
    // are cleared.
    await removeProbes(movedProbe, scratchProbe);
  }
  // Needs on the same drive are summed: with 100 bytes free, 60 and 40 pass, while 60 and 41 are
  // refused.
  if (measureNeeds) requireRoom(await measureNeeds());
}

/** Gives the error for people, if it says that nothing can be written here. */
export function explainDenial(error: unknown, path: string, warning: string): unknown {
  const code = DENIALS.find((denial) => hasErrorCode(error, denial));
  if (!code) return error;
  log.warn(warning, { path, code });
  return new PreflightPermissionError(path, error);
}

/** Where nothing can be removed, nothing can be written either: the probes tell. */
async function removeProbes(...paths: readonly string[]): Promise<void> {
  for (const path of paths) await rm(path, { force: true }).catch(() => {});
}
