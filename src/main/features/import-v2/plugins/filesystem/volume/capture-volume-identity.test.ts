/*
 * Checks how volumes are recognised on macOS and Windows without needing either system. `probe`
 * swaps the platform and the program runner for canned ones, so the tests feed in the text that
 * the system's tools would print. The last test is different: it starts real processes to check
 * `runCommand` itself.
 */
import { expect, it } from "vitest";
import { captureVolumeIdentity } from "./capture-volume-identity.ts";
import { runCommand } from "./run-command.ts";

const failed = { ok: false, stdout: "", stderr: "", summary: "exit 1" };

/**
 * A program without an entry in `outputs` fails with "exit 1", which is how the tests force the
 * fallback or a total failure.
 */
const probe = (platform: NodeJS.Platform, path: string, outputs: Readonly<Record<string, string>>) =>
  captureVolumeIdentity(path, 10, {
    platform,
    run: async (program) => {
      const stdout = outputs[program];
      return stdout === undefined ? failed : { ...failed, ok: true, stdout, summary: "exit 0" };
    },
  });

/**
 * Writes just the pairs, with a line break and a tab between key and value, which the parser has
 * to skip.
 */
const propertyList = (values: Readonly<Record<string, string | boolean>>) =>
  Object.entries(values)
    .map(
      ([key, value]) =>
        `<key>${key}</key>\n\t${typeof value === "string" ? `<string>${value}</string>` : `<${value}/>`}`,
    )
    .join("\n");

// The share is marked internal and still must come out as "network", so the order of the checks
// matters. The last two rows show that a bare mount point of "/" is enough for "fixed", and
// nothing at all gives "unknown".
it.each([
  [{ VolumeUUID: "A-1", VolumeName: "Disk", MountPoint: "/", Internal: true }, "fixed"],
  [{ MountPoint: "/Volumes/Stick", Protocol: "USB", Internal: false }, "removable"],
  [{ MountPoint: "/Volumes/Share", Protocol: "smbfs", Internal: true }, "network"],
  [{ MountPoint: "/" }, "fixed"],
  [{}, "unknown"],
])("knows a volume of macOS by %j", async (values, mountType) => {
  const identity = await probe("darwin", "/a", { diskutil: propertyList(values) });
  const { VolumeUUID: volumeId = null } = values as { VolumeUUID?: string };
  expect(identity).toMatchObject({ volumeId, mountType });
});

it("knows a drive of Windows by its letter and label, or by its serial number", async () => {
  // The answer is a list here, of which the first item counts. It has no serial number, hence the
  // made-up id.
  const volume = { "powershell.exe": '[{"FileSystemLabel":"Data","DriveType":"Removable"}]' };
  expect(await probe("win32", "d:\\a", volume)).toMatchObject({
    volumeId: expect.stringMatching(/^pseudo:[0-9a-f]{16}$/),
    volumeName: "Data",
    mountType: "removable",
    mountPoint: "D:\\",
    rawProbeSummary: "Get-Volume ok: driveType=Removable",
  });
  // Without an answer for PowerShell the probe turns to `wmic`. The doubled carriage returns have
  // to be trimmed, and the empty name must not appear in the result, which `toEqual` checks.
  const wmic = "\r\r\nDriveType=4\r\r\nVolumeName=\r\r\nVolumeSerialNumber=1A2B\r\r\n";
  expect(await probe("win32", "D:/a", { wmic })).toEqual({
    volumeId: "1A2B",
    mountType: "network",
    mountPoint: "D:\\",
    rawProbeSummary: "wmic ok: driveType=4",
  });
});

it.each([
  ["darwin", "/a", "diskutil failed: exit 1"],
  ["win32", "\\\\server\\share", "no drive letter in path"],
  ["win32", "C:\\a", "powershell + wmic both failed: exit 1"],
  ["linux", "/a", undefined],
] as const)("says on %s why the volume of %s is unknown", async (platform, path, rawProbeSummary) => {
  const identity = await probe(platform, path, {});
  // On Linux there is no summary, so the spread adds no key.
  expect(identity).toEqual({
    volumeId: null,
    mountType: "unknown",
    ...(rawProbeSummary && { rawProbeSummary }),
  });
});

it("runs a program, and ends one that hangs", async () => {
  // Node runs itself, as it is the one program sure to be there.
  const node = (script: string, timeoutMs = 10_000) =>
    runCommand(process.execPath, ["-e", script], timeoutMs);
  expect(await node("console.log('a b')")).toEqual({
    ok: true,
    stdout: "a b\n",
    stderr: "",
    summary: "exit 0",
  });
  expect(await node("process.exit(3)")).toMatchObject({ ok: false, summary: "exit 3" });
  // The interval would keep the process alive for good, so only the timeout can end it.
  expect(await node("setInterval(() => {}, 1000)", 200)).toMatchObject({
    ok: false,
    summary: "timeout after 200ms",
  });
  expect(await runCommand("no-such-program", [], 1000)).toMatchObject({
    summary: expect.stringMatching(/^spawn error/),
  });
});
