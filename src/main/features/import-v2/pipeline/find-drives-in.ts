import { spawnSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { isInside } from "../../../filesystem/guards/is-inside.ts";

const readMounts: Partial<Record<NodeJS.Platform, () => readonly (string | undefined)[]>> = {
  linux: () =>
    readFileSync("/proc/self/mountinfo", "utf8")
      .split("\n")
      .map((line) =>
        line.split(" ")[4]?.replace(/\\(\d{3})/g, (_, code) => String.fromCharCode(Number.parseInt(code, 8))),
      ),
  darwin: () =>
    spawnSync("/sbin/mount", { encoding: "utf8" })
      .stdout.split("\n")
      .map((line) => / on (.+) \(/.exec(line)?.[1]),
};

/** The folders below this one that lie on another drive, or on a computer in the network. */
export function findDrivesIn(folder: string): readonly string[] {
  try {
    const mounts = readMounts[process.platform]?.() ?? [];
    return mounts.filter(
      (path) => path !== undefined && path !== folder && isInside(folder, path),
    ) as string[];
  } catch {
    // Without a list, none of them is known.
    return [];
  }
}
