import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ShellWindows } from "../../../../shell/api/window.ts";

export interface BrowserShell {
  readonly windows: ShellWindows;
  close(): Promise<void>;
}

/** Real windows in a browser without a display. */
export async function openBrowserShell(): Promise<BrowserShell> {
  // Only the application's entry may import these, and here we stand in for it.
  const [
    { BrowserProcess },
    { HelperExtension },
    { OriginServer },
    { Schemes },
    { BrowserWindows },
    { Requests },
  ] = await Promise.all([
    import("../../../../shell/browser/browser-process.ts"),
    import("../../../../shell/browser/helper-extension.ts"),
    import("../../../../shell/browser/origin-server.ts"),
    import("../../../../shell/browser/schemes.ts"),
    import("../../../../shell/windows/browser-windows.ts"),
    import("../../../../shell/windows/requests.ts"),
  ]);
  const folder = mkdtempSync(join(tmpdir(), "kestrune-oauth-"));
  const logger = { ...console, debug: () => {} };
  const server = new OriginServer({ schemes: new Schemes(), pageFolder: join(folder, "pages"), logger });
  await server.listen();
  const browser = await BrowserProcess.start({ userDataFolder: folder, origin: server, isPackaged: false });
  const helper = await HelperExtension.install(browser);
  const requests = new Requests(logger);
  const windows = await BrowserWindows.open({ process: browser, helper, server, requests, logger });
  return {
    windows,
    close: async () => {
      await browser.close();
      await server.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
