import { getPlatformShell } from "../../../core/platform/platform-shell.ts";
import type { collectRuntimeArchitecture } from "../architecture/collect-runtime-architecture.ts";

/** On what the self-test runs. */
export async function collectSelfTestEnvironment(collectArchitecture: typeof collectRuntimeArchitecture) {
  return {
    platform: process.platform,
    ...(await collectArchitecture()),
    ...describeApplication(),
    nodeVersion: process.versions.node ?? "unknown",
    nativeModuleVersion: process.versions.modules ?? "unknown",
  };
}

function describeApplication() {
  try {
    const { isPackaged, version, shellVersion = "unknown" } = getPlatformShell().application;
    return { isPackaged, appVersion: version, shellVersion };
  } catch {
    return { isPackaged: false, appVersion: "unknown", shellVersion: "unknown" };
  }
}
