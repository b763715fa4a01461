/*
 * Works out which architecture the machine has and compares it with the one this process was built
 * for. Outside Windows the machine name from the operating system settles it. On Windows a
 * PowerShell probe is asked first, and the environment and the machine name step in when it gives
 * nothing. Names are normalized before they are compared, so that AMD64 and x64 count as equal.
 */
import { machine } from "node:os";
import { normalizeArch } from "./normalize-arch.ts";
import { type ProbeResult, runProbeProcess } from "./run-probe-process.ts";

export interface WindowsArchitecture {
  readonly processorArchitecture?: string;
  readonly processorArchitew6432?: string;
  readonly osArchitecture?: string;
  readonly processArchitecture?: string;
  readonly probeSource: "powershell-runtime-information" | "environment";
  readonly probeSummary: string;
}

export interface RuntimeArchitecture {
  /** The machine's, as far as known. */
  readonly arch: string;
  /** What this process was built for. */
  readonly processArch: string;
  readonly nativeArch?: string;
  readonly osMachine: string;
  /**
   * Undefined means that the machine's architecture couldn't be found out, which is not the same
   * as false.
   */
  readonly isEmulated?: boolean;
  readonly windows?: WindowsArchitecture;
}

export interface RuntimeArchitectureOptions {
  readonly platform?: NodeJS.Platform;
  readonly processArch?: string;
  readonly osMachine?: string;
  readonly env?: NodeJS.ProcessEnv;
  readonly runWindowsArchitectureProbe?: () => Promise<ProbeResult>;
}

const PROBE_TIMEOUT_MS = 5000;
const PROBE = [
  "$runtime = [System.Runtime.InteropServices.RuntimeInformation]",
  'Write-Output "os=$($runtime::OSArchitecture)"',
  'Write-Output "process=$($runtime::ProcessArchitecture)"',
].join("; ");

/** Whether the process runs on the kind of machine that it was built for. */
export async function collectRuntimeArchitecture({
  platform = process.platform,
  processArch: builtFor = process.arch,
  osMachine = machine(),
  env = process.env,
  runWindowsArchitectureProbe = probeWindows,
}: RuntimeArchitectureOptions = {}): Promise<RuntimeArchitecture> {
  const processArch = normalizeArch(builtFor) ?? "unknown";
  if (platform !== "win32") {
    // Without a machine name this takes the process's own, so isEmulated is then false. An
    // osMachine of "x86_64" becomes x64.
    const arch = normalizeArch(osMachine) ?? processArch;
    return { arch, processArch, nativeArch: arch, osMachine, isEmulated: arch !== processArch };
  }
  const { ok, stdout, summary } = await runWindowsArchitectureProbe();
  const osArchitecture = ok ? readProbe(stdout, "os") : undefined;
  const processArchitecture = ok ? readProbe(stdout, "process") : undefined;
  const { PROCESSOR_ARCHITECTURE, PROCESSOR_ARCHITEW6432 } = env;
  // The first name that isn't empty wins, so the order matters. Windows sets
  // PROCESSOR_ARCHITEW6432 for a 32-bit process on a 64-bit system, where PROCESSOR_ARCHITECTURE
  // names only the 32-bit side. An ia32 process that finds AMD64 and x86 there gets x64 and counts
  // as emulated.
  const nativeArch = [osArchitecture, PROCESSOR_ARCHITEW6432, osMachine, PROCESSOR_ARCHITECTURE]
    .map(normalizeArch)
    .find(Boolean);
  return {
    arch: nativeArch ?? processArch,
    processArch,
    nativeArch,
    osMachine,
    isEmulated: nativeArch === undefined ? undefined : nativeArch !== processArch,
    windows: {
      processorArchitecture: PROCESSOR_ARCHITECTURE,
      processorArchitew6432: PROCESSOR_ARCHITEW6432,
      osArchitecture,
      processArchitecture,
      probeSource: osArchitecture ? "powershell-runtime-information" : "environment",
      probeSummary: summary,
    },
  };
}

function probeWindows(): Promise<ProbeResult> {
  const options = ["-NoProfile", "-NonInteractive", "-Command", PROBE];
  return runProbeProcess("powershell.exe", options, PROBE_TIMEOUT_MS);
}

/**
 * Finds the line of one name: "os=Arm64\r\nprocess=X64\r\n" gives Arm64 for os. The m flag lets ^
 * match at each line, and \s* takes up the \r. A line without a value gives undefined, so the next
 * source is used.
 */
function readProbe(output: string, name: "os" | "process"): string | undefined {
  return new RegExp(`^${name}=(\\w+)\\s*$`, "m").exec(output)?.[1];
}
