import { afterEach, expect, it, vi } from "vitest";
import type { Shell } from "../../../shell/api/shell.ts";
import { providePlatformShell } from "../../core/platform/platform-shell.ts";
import { configureDevelopmentDockIcon } from "./configure-development-dock-icon.ts";

afterEach(() => {
  providePlatformShell(undefined);
  vi.unstubAllGlobals();
});

// Rows with process.cwd() look for the real icon file, so the tests must run from the project's
// root. "/none" stands for a folder without it.
it.each([
  { platform: "darwin", isPackaged: false, appPath: process.cwd(), isEmpty: false, isSet: true },
  { platform: "darwin", isPackaged: false, appPath: process.cwd(), isEmpty: true, isSet: false },
  { platform: "darwin", isPackaged: false, appPath: "/none", isEmpty: false, isSet: false },
  { platform: "darwin", isPackaged: true, appPath: process.cwd(), isEmpty: false, isSet: false },
  { platform: "linux", isPackaged: false, appPath: process.cwd(), isEmpty: false, isSet: false },
])("gives the dock our icon only where that is needed and possible: %o", (given) => {
  const setDockIcon = vi.fn();
  const application = { isPackaged: given.isPackaged, getAppPath: () => given.appPath, setDockIcon };
  providePlatformShell({ application, image: () => ({ isEmpty: () => given.isEmpty }) } as unknown as Shell);
  // The platform is replaced on a copy, so the real process object stays as it is.
  vi.stubGlobal("process", { ...process, platform: given.platform });
  configureDevelopmentDockIcon();
  expect(setDockIcon).toHaveBeenCalledTimes(given.isSet ? 1 : 0);
});
