/*
 * Checks how the machine's architecture is told apart from that of the process, and how the helper
 * that runs another program reports its end. The architecture cases pass in the platform, the
 * names and a made-up probe answer, so the computer they run on doesn't matter. The helper's cases
 * start real processes, with the running Node binary as the program.
 */
import { expect, it } from "vitest";
import { collectRuntimeArchitecture } from "./collect-runtime-architecture.ts";
import { runProbeProcess } from "./run-probe-process.ts";

it("recognizes a process that is emulated", async () => {
  expect(
    await collectRuntimeArchitecture({ platform: "darwin", processArch: "x64", osMachine: "arm64" }),
  ).toMatchObject({ arch: "arm64", processArch: "x64", isEmulated: true });
  expect(
    await collectRuntimeArchitecture({ platform: "linux", processArch: "x64", osMachine: "x86_64" }),
  ).toMatchObject({ arch: "x64", nativeArch: "x64", osMachine: "x86_64", isEmulated: false });
});

it("asks Windows, or else its environment", async () => {
  const windows = { platform: "win32", processArch: "x64", osMachine: "" } as const;
  // The answer has Windows line ends, so the pattern that reads it must put up with a \r before
  // each line break.
  const answer = { ok: true, stdout: "os=Arm64\r\nprocess=X64\r\n", summary: "exit 0" };
  expect(
    await collectRuntimeArchitecture({
      ...windows,
      env: {},
      runWindowsArchitectureProbe: async () => answer,
    }),
  ).toMatchObject({
    arch: "arm64",
    isEmulated: true,
    windows: { processArchitecture: "X64", probeSource: "powershell-runtime-information" },
  });
  const silence = { ok: false, stdout: "", summary: "timeout after 5ms" };
  const runWindowsArchitectureProbe = async () => silence;
  // osMachine is empty and passed over. AMD64 is looked at before x86 and becomes x64, which
  // equals the process's own.
  const env = { PROCESSOR_ARCHITEW6432: "AMD64", PROCESSOR_ARCHITECTURE: "x86" };
  expect(await collectRuntimeArchitecture({ ...windows, env, runWindowsArchitectureProbe })).toMatchObject({
    arch: "x64",
    isEmulated: false,
    windows: { probeSource: "environment", probeSummary: "timeout after 5ms" },
  });
  // With no name from anywhere, arch falls back to the process's x64, but isEmulated stays
  // undefined, as nothing was compared.
  const unknown = await collectRuntimeArchitecture({ ...windows, env: {}, runWindowsArchitectureProbe });
  expect(unknown).toMatchObject({ arch: "x64", nativeArch: undefined, isEmulated: undefined });
});

// The third script would run forever, so only its limit of 50 ms can end it.
it.each([
  ["process.stdout.write('é')", 60_000, { ok: true, stdout: "é", summary: "exit 0" }],
  [
    "console.error('no such thing'); process.exit(2)",
    60_000,
    { ok: false, summary: "exit 2: no such thing" },
  ],
  ["setInterval(() => {}, 1000)", 50, { ok: false, summary: "timeout after 50ms" }],
])("tells how another program ended: %s", async (script, timeoutMs, result) => {
  expect(await runProbeProcess(process.execPath, ["-e", script], timeoutMs)).toMatchObject(result);
});

it("tells that another program can't be started", async () => {
  expect(await runProbeProcess("/no/such/program", [], 1000)).toMatchObject({
    ok: false,
    summary: expect.stringMatching(/^spawn error: .*ENOENT/),
  });
});
