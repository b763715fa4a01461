import { release, type } from "node:os";
import { getPlatformShell } from "../../../core/platform/platform-shell.ts";
import { collectRuntimeArchitecture } from "../architecture/collect-runtime-architecture.ts";

export type SystemInfo = Awaited<ReturnType<typeof describeSystem>>;

/** What the application runs on. */
export async function describeSystem() {
  const { version, isPackaged, shellVersion = "unknown" } = getPlatformShell().application;
  const { arch, processArch, nativeArch, osMachine, isEmulated, windows } =
    await collectRuntimeArchitecture();
  return {
    app: { version, isPackaged },
    system: {
      platform: process.platform,
      arch,
      processArch,
      nativeArch,
      osMachine,
      isEmulated,
      windows,
      osRelease: release(),
      osType: type(),
    },
    runtime: {
      node: process.versions.node,
      shell: shellVersion,
      browserEngine: process.versions.chrome ?? "unknown",
      scriptEngine: process.versions.v8 ?? "unknown",
    },
    resources: { memoryUsage: process.memoryUsage(), uptime: process.uptime() },
    timestamp: new Date().toISOString(),
  };
}
