/*
 * Finds out which drive holds a path by handing it to the probe for the platform. The probes get
 * `ask`, which has the timeout already bound, and needn't know how programs are run. An empty
 * path, another platform or an error gives `UNKNOWN_VOLUME`.
 */
import { OTelLoggerFactory } from "../../../../../core/logging/otel-logger-factory.ts";
import { probeMacVolume } from "./probe-mac-volume.ts";
import { probeWindowsVolume } from "./probe-windows-volume.ts";
import { runCommand } from "./run-command.ts";
import { UNKNOWN_VOLUME, type VolumeIdentity } from "./volume-identity.ts";

/** How to learn of the machine's drives. */
export interface VolumeProbe {
  readonly platform: NodeJS.Platform;
  readonly run: typeof runCommand;
}

/**
 * Holds for one program, so a Windows probe that needs both of its programs may take twice as
 * long.
 */
const DEFAULT_PROBE_TIMEOUT_MS = 5_000;

const logger = OTelLoggerFactory.getLogger("kestrune.features.import-v2.plugins.filesystem.volume");

/** Which drive holds the path. Never fails. */
export async function captureVolumeIdentity(
  absolutePath: string,
  timeoutMs = DEFAULT_PROBE_TIMEOUT_MS,
  { platform, run }: VolumeProbe = { platform: process.platform, run: runCommand },
): Promise<VolumeIdentity> {
  if (absolutePath === "") return UNKNOWN_VOLUME;
  const ask = (program: string, args: readonly string[]) => run(program, args, timeoutMs);
  try {
    // The `await` matters: without it a rejected probe would slip past the `catch` below.
    if (platform === "darwin") return await probeMacVolume(absolutePath, ask);
    if (platform === "win32") return await probeWindowsVolume(absolutePath, ask);
    logger.warn("Volume identity probe not implemented for this OS", { platform });
  } catch (error) {
    logger.warn("Volume identity probe threw", { absolutePath, error });
  }
  return UNKNOWN_VOLUME;
}
