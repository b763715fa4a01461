import type { ShellApplication } from "../../shell/api/application.ts";
import { logEarly } from "../core/logging/log-early.ts";

/** Lets end-to-end tests of unpackaged builds keep their data in a folder of their own. */
export function applyE2EUserDataOverride(application: ShellApplication): void {
  const userDataDir = process.env.KESTRUNE_E2E_USER_DATA_DIR?.trim();
  if (!userDataDir) return;
  const { isPackaged } = application;
  const hasE2EFlag = process.env.KESTRUNE_E2E === "1";
  if (isPackaged || !hasE2EFlag) {
    logEarly("warn", "Ignoring E2E userData path override", { isPackaged, hasE2EFlag });
    return;
  }
  application.setPath("userData", userDataDir);
  logEarly("info", "Configured E2E userData path override", { userDataDir });
}
