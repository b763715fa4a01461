/*
 * Checks how the options of the open dialog are translated for the desktop, using a fake shell
 * whose dialog is cancelled at once. The shell is module-wide state, so it is taken away again
 * after each test.
 */
import { afterEach, expect, it, vi } from "vitest";
import type { Shell } from "../../../shell/api/shell.ts";
import { providePlatformShell } from "../../core/platform/platform-shell.ts";
import { showOpenDialogWindow } from "./show-open-dialog-window.ts";

afterEach(() => providePlatformShell(undefined));

const filters = [{ name: "Images", extensions: ["png"] }];

// The second case shows what is dropped: the empty title, and the filters once folders are chosen.
it.each([
  [
    { filters, title: "Photo" },
    { filters, title: "Photo", properties: ["openFile"], buttonLabel: "Select File" },
  ],
  [
    { filters, title: "", files: false, multiple: true, showHidden: true, defaultPath: "/a/../b" },
    {
      defaultPath: "/b",
      properties: ["openDirectory", "multiSelections", "showHiddenFiles"],
      buttonLabel: "Select Folder(s)",
    },
  ],
])("the options %j reach the desktop", async (options, expected) => {
  const open = vi.fn(async () => ({ canceled: true, filePaths: [] }));
  providePlatformShell({ dialogs: { open } } as unknown as Shell);
  await showOpenDialogWindow(options);
  expect(open).toHaveBeenCalledExactlyOnceWith(expected);
});
