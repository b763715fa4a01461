import {
  type MigrationErrorNotice,
  type MigrationProgressUpdate,
  MigrationRendererChannel,
} from "../../../../shared/channels/migration.ts";
import type { WindowBridge } from "../../../../shared/window-bridge.ts";

/** The script of the progress window's page. All that it lets in are the three signals. */
export const MIGRATION_PROGRESS_BRIDGE = `(${showSignals})(on, ${JSON.stringify(MigrationRendererChannel)});`;

/** Runs in the page, so it may use nothing from outside. */
function showSignals(on: WindowBridge["on"], channel: typeof MigrationRendererChannel): void {
  const write = (id: string, text: string) => {
    document.getElementById(id)!.textContent = text;
  };
  const moveBar = (percent: number) => {
    // Without a value the bar shows that work is going on.
    if (percent > 0) document.querySelector("progress")!.value = percent;
  };
  on<MigrationProgressUpdate>(channel.PROGRESS, ({ percent, message }) => {
    write("message", message);
    moveBar(percent);
  });
  on(channel.COMPLETE, () => {
    write("title", "Your vaults are up to date");
    write("message", "Kestrune is starting.");
    moveBar(100);
  });
  on<MigrationErrorNotice>(channel.ERROR, ({ message, backupPath }) => {
    document.body.className = "failed";
    write("title", "The upgrade did not succeed");
    write("message", message);
    if (backupPath) write("backup", `Your data from before the upgrade: ${backupPath}`);
    moveBar(100);
  });
}
