/*
 * Tells whether the drive under a path can be reached, by a probe that depends on the platform:
 * macOS is asked through `df`, Windows through the root of the path, and other systems get true
 * without a look.
 */
import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { parse } from "node:path";
import { OTelLoggerFactory } from "../../../../../core/logging/otel-logger-factory.ts";

const PROBE_TIMEOUT_MS = 2_000;

const logger = OTelLoggerFactory.getLogger("kestrune.features.import-v2.plugins.filesystem.walk");

/** Whether the drive that holds the path is there. Systems that can't tell say yes. */
export function isVolumeMounted(path: string, platform: NodeJS.Platform = process.platform): boolean {
  if (path === "") return true;
  try {
    if (platform === "darwin") return isListedByDf(path);
    return platform !== "win32" || existsSync(parse(path).root);
  } catch (error) {
    logger.warn("Mount-state probe threw; defaulting to mounted", { path, error });
    return true;
  }
}

function isListedByDf(path: string): boolean {
  const { error, status, stdout } = spawnSync("df", ["-P", path], {
    encoding: "utf8",
    timeout: PROBE_TIMEOUT_MS,
  });
  // Set when `df` couldn't be started or ran past the timeout, which says nothing about the drive,
  // so the path itself decides.
  if (error) {
    const exists = existsSync(path);
    logger.warn("df -P spawn error; cross-checking with existsSync", { path, error, exists });
    return exists;
  }
  if (status !== 0) return false;
  // The first line holds the column titles, the second the volume.
  const [, volume] = stdout.split("\n").filter((line) => line.trim() !== "");
  return volume !== undefined && !volume.trim().startsWith("df:");
}
